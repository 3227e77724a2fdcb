import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { textOf } from '../../../common/apps/flow-steps'
import { commandEnvironment } from '../../child-environment'
import { within } from './interruptions'
import { FIELD_VARIABLE, findProgramRunningValues } from './program-texts'

const LONGEST_OUTPUT = 10_000_000

const REFERENCE = /Field\["([^"]*)"\]/g

/**
 * Web pages fill the fields, so their values never become part of a command: each `Field["name"]` turns into an
 * environment variable. Where a program would run one as a part of its own code, the command is refused.
 */
export function withFieldVariables(
  code: string,
  values: ReadonlyMap<string, unknown>,
  platform: NodeJS.Platform,
): { command: string; variables: Record<string, string> } {
  const variables: Record<string, string> = {}
  const nameVariable = (field: string) => {
    const name = `${FIELD_VARIABLE}${Object.keys(variables).length + 1}`
    variables[name] = textOf(values.get(field)).replaceAll('\0', '')
    return name
  }
  const onWindows = platform === 'win32'
  const command = onWindows
    ? // cmd reads a line again after it has put in %name%, but not after !name!.
      code.replace(REFERENCE, (_, field) => `!${nameVariable(field)}!`)
    : writeVariables(code, nameVariable)
  // There a backslash is a part of a path, and cmd leaves no variable to a shell inside the command.
  const readable = onWindows ? writeVariables(code.replace(/\\(?!")/g, '\\\\'), () => FIELD_VARIABLE, false) : command
  const program = findProgramRunningValues(readable)
  if (!program) return { command, variables }
  throw new Error(
    `Field 的内容来自网页，不能写进 ${program} 要执行的代码，否则网页上的文字会变成命令。请改用参数、环境变量或标准输入把它交给程序`,
  )
}

/** What stands in front of a text that another shell reads, as in "bash -c". */
const BEFORE_SHELL_TEXT = /(?:^|[\s;&|(/])(?:(?:ba|da|k|z)?sh\s+(?:-\w+\s+){0,3}-\w*c|eval)\s*$/

/** Writes each variable as the quotes around it require. A shell inside the command can read it by itself. */
function writeVariables(code: string, nameVariable: (field: string) => string, isReadInside = true): string {
  let quote = ''
  /** The quotes hold a command. Its own shell must find the variable's name there, and not the value. */
  let isShellText = false
  let isQuotedThere = false
  return code.replace(/Field\["([^"]*)"\]|\\[\\"]|\\?'|"/g, (token, field: string | undefined, at: number) => {
    if (field === undefined) {
      const mark = token === "\\'" && quote === "'" ? "'" : token
      if (mark === quote) quote = ''
      else if (!quote && mark.length === 1) {
        quote = mark
        isShellText = isReadInside && BEFORE_SHELL_TEXT.test(code.slice(Math.max(0, at - 50), at))
        isQuotedThere = false
      } else if (mark === "'") isQuotedThere = !isQuotedThere
      return token
    }
    const name = nameVariable(field)
    if (quote && isShellText) {
      if (quote === "'") return `\${${name}}`
      return isQuotedThere ? `'\\"\\\${${name}}\\"'` : `\\\${${name}}`
    }
    return quote === '"' ? `\${${name}}` : `${quote}"\${${name}}"${quote}`
  })
}

/**
 * Windows looks for a program in the working folder first, and that one receives downloads: a web site could put a
 * "cmd.exe" or "curl.exe" there.
 */
const WINDOWS_SHELL = process.env.ComSpec || String.raw`C:\Windows\System32\cmd.exe`
const PROGRAMS_FROM_PATH_ALONE = { NoDefaultCurrentDirectoryInExePath: '1' }

/** Its name and its options. */
const PYTHON = String.raw`\bpython[\d.]*(?:\.exe)?["']?(?:\s+-(?:[WX]\s+[^\s-]\S*|\w[\w:.=]*))*?`
/**
 * A Python without a file looks for its modules in the working folder, where a web site could put a "json.py". Its program
 * stands behind "-c" or "-m", or comes from the input.
 */
const PYTHON_WITHOUT_FILE = new RegExp(
  String.raw`${PYTHON}(?:\s+-\w*[cm]|\s+-(?![\w-])|\s*\d?[<>])|[|<]\s*[^|;&\n]*${PYTHON}["']?\s*(?:$|[|;&)\n])`,
)
const MODULES_FROM_PATH_ALONE = { PYTHONSAFEPATH: '1' }

/** What a command needs of its run. */
interface Surroundings {
  values: ReadonlyMap<string, unknown>
  folder: { path: string }
  signal: AbortSignal
}

/** Runs in the result folder and answers what it printed. An exit code other than 0 is a failure. */
export async function runCommand(run: Surroundings, code: string, seconds: number): Promise<string> {
  const { command, variables } = withFieldVariables(code, run.values, process.platform)
  const onWindows = process.platform === 'win32'
  const delayed = Object.keys(variables).length > 0 ? '/v:on' : '/v:off'
  const child = spawn(
    onWindows ? WINDOWS_SHELL : '/bin/sh',
    onWindows ? ['/d', delayed, '/s', '/c', `"${command}"`] : ['-c', command],
    {
      cwd: run.folder.path,
      env: {
        ...commandEnvironment(process.env),
        ...(onWindows && PROGRAMS_FROM_PATH_ALONE),
        ...(PYTHON_WITHOUT_FILE.test(code) && MODULES_FROM_PATH_ALONE),
        ...variables,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: !onWindows,
      windowsHide: true,
      windowsVerbatimArguments: true,
    },
  )
  const printed = { stdout: '', stderr: '' }
  for (const name of ['stdout', 'stderr'] as const) {
    child[name].setEncoding('utf8').on('data', text => {
      if (printed[name].length < LONGEST_OUTPUT) printed[name] += text
    })
  }
  const kill = () => child.pid && killWithChildren(child.pid)
  run.signal.addEventListener('abort', kill)
  try {
    const [exitCode] = await within(seconds, once(child, 'close')).catch(error => {
      kill()
      throw error
    })
    if (exitCode === 0) return printed.stdout.trim()
    throw new Error(`命令以退出码 ${exitCode} 结束 ${printed.stderr.trim().split('\n').at(-1)}`.trim())
  } finally {
    run.signal.removeEventListener('abort', kill)
  }
}

function killWithChildren(pid: number): void {
  if (process.platform === 'win32') {
    execFile('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true }, () => {})
    return
  }
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // Gone already.
  }
}
