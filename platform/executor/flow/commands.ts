import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { textOf } from '../../../common/apps/flow-steps'
import { commandEnvironment } from '../../child-environment'
import { within } from './interruptions'
import type { RunContext } from './run-context'

const LONGEST_OUTPUT = 10_000_000

/**
 * Web pages fill the fields, so their values never become part of a command: each `Field["name"]` turns into an
 * environment variable, written as the quotes around it require.
 */
export function withFieldVariables(
  code: string,
  values: ReadonlyMap<string, unknown>,
  platform: NodeJS.Platform,
): { command: string; variables: Record<string, string> } {
  const variables: Record<string, string> = {}
  let quote = ''
  const command = code.replace(/Field\["([^"]*)"\]|\\[\\"]|\\?'|"/g, (token, field?: string) => {
    if (field === undefined) {
      const mark = token === "\\'" && quote === "'" ? "'" : token
      if (mark === quote) quote = ''
      else if (!quote && mark.length === 1) quote = mark
      return token
    }
    const name = `KORVANE_FIELD_${Object.keys(variables).length + 1}`
    variables[name] = textOf(values.get(field)).replaceAll('\0', '')
    // cmd reads a line again after it has put in %name%, but not after !name!.
    if (platform === 'win32') return `!${name}!`
    return quote === '"' ? `\${${name}}` : `${quote}"\${${name}}"${quote}`
  })
  return { command, variables }
}

/** Runs in the result folder and answers what it printed. An exit code other than 0 is a failure. */
export async function runCommand(run: RunContext, code: string, seconds: number): Promise<string> {
  const { command, variables } = withFieldVariables(code, run.values, process.platform)
  const onWindows = process.platform === 'win32'
  const delayed = Object.keys(variables).length > 0 ? '/v:on' : '/v:off'
  const child = spawn(
    onWindows ? 'cmd.exe' : '/bin/sh',
    onWindows ? ['/d', delayed, '/s', '/c', `"${command}"`] : ['-c', command],
    {
      cwd: run.folder.path,
      env: { ...commandEnvironment(process.env), ...variables },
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
