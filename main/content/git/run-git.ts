/*
 * Starts git as a child process and turns its end into a result. createGit fixes settings and
 * environment once and returns a function that adds the repository, work tree and index of each
 * command. The command runs inside RunningWork, whose signal can stop it. runProcess hands back
 * any exit status, and it is the function from createGit that makes an error of one other than 0.
 */
import { spawn } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RunningWork } from '../running-work'

/**
 * Counts standard output and standard error together, and holds for commands that give no
 * maxBytes.
 */
export const MAX_GIT_OUTPUT_BYTES = 2 * 1024 * 1024
const COMMAND_TIMEOUT_MS = 60_000

const AUTHOR = 'Korvane Workspace Content'
const ADDRESS = 'workspace-content@korvane.invalid'
/**
 * Passed with -c, these outrank the configuration files, the repository's own included. The empty
 * credential.helper clears the list of helpers, and the two core settings keep line endings as
 * they are.
 */
const SETTINGS = [
  'commit.gpgSign=false',
  'tag.gpgSign=false',
  'core.autocrlf=false',
  'core.safecrlf=false',
  'credential.helper=',
  'protocol.allow=never',
]

export interface GitCommand {
  repository?: string
  workTree?: string
  indexFile?: string
  input?: string
  maxBytes?: number
}

/** Runs one command and gives its output. */
export type Git = (args: string[], command?: GitCommand) => Promise<Buffer>

export interface GitInstallation {
  executablePath: string
  execPath: string
  privateHomeRoot: string
}

/** Nothing of the user's environment reaches git. */
export const bareEnvironment = (execPath: string) => ({
  HOME: '',
  XDG_CONFIG_HOME: '',
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '',
  GIT_EXEC_PATH: execPath,
  GIT_TERMINAL_PROMPT: '0',
  PATH: '',
  LANG: 'C',
  LC_ALL: 'C',
})

/**
 * Can be repeated at any time: existing folders are kept, and the flag "a" creates the file if
 * needed without emptying it. The folders come first because they also create the home that the
 * file goes into.
 */
export async function ensurePrivateEnvironment(home: string): Promise<void> {
  await Promise.all(['xdg', 'hooks-disabled'].map(name => mkdir(join(home, name), { recursive: true })))
  await writeFile(join(home, 'gitconfig'), '', { flag: 'a' })
}

/** A git without configuration, hooks, credentials or network. */
export function createGit(
  { executablePath, execPath, privateHomeRoot: home }: GitInstallation,
  work: RunningWork,
): Git {
  // Gives "-c", "core.hooksPath=…", "-c", "commit.gpgSign=false" and so on. Git accepts these only
  // before the name of the command, which is why args come last below.
  const settings = [`core.hooksPath=${join(home, 'hooks-disabled')}`, ...SETTINGS].flatMap(setting => ['-c', setting])
  // The order matters: HOME, XDG_CONFIG_HOME and GIT_CONFIG_GLOBAL replace the blank values spread
  // in before them.
  const environment = {
    ...bareEnvironment(execPath),
    HOME: home,
    XDG_CONFIG_HOME: join(home, 'xdg'),
    GIT_CONFIG_GLOBAL: join(home, 'gitconfig'),
    GCM_INTERACTIVE: 'never',
    GIT_AUTHOR_NAME: AUTHOR,
    GIT_COMMITTER_NAME: AUTHOR,
    GIT_AUTHOR_EMAIL: ADDRESS,
    GIT_COMMITTER_EMAIL: ADDRESS,
  }
  return async (args, { repository, workTree, indexFile, input, maxBytes } = {}) => {
    // Else git takes a path for a pattern, and "a[1].txt" also means "a1.txt".
    const options = [...settings, '--literal-pathspecs']
    if (repository) options.push(`--git-dir=${repository}`)
    if (workTree) options.push(`--work-tree=${workTree}`)
    const env = { ...environment, GIT_INDEX_FILE: indexFile }
    const run = { env, cwd: workTree, input, maxBytes, timeout: COMMAND_TIMEOUT_MS }
    const { status, output, errors } = await work.run(signal =>
      runProcess(executablePath, [...options, ...args], { ...run, signal }),
    )
    // A process ended by a signal has the signal's name as its status, so it fails here too.
    if (status !== 0) throw new Error(`Managed Git command failed (${status}): ${errors}`)
    return output
  }
}

interface ProcessOptions extends Pick<GitCommand, 'input' | 'maxBytes'> {
  env: NodeJS.ProcessEnv
  timeout: number
  cwd?: string
  signal?: AbortSignal
}

/** The status is the exit code or the signal's name. A process that says too much or takes too long is killed. */
export function runProcess(
  executable: string,
  args: string[],
  { env, cwd, input, timeout, signal, maxBytes = MAX_GIT_OUTPUT_BYTES }: ProcessOptions,
): Promise<{ status: number | string | null; output: Buffer; errors: string }> {
  return new Promise((resolve, reject) => {
    const child = spawn(executable, args, { env, cwd, windowsHide: true })
    // Keeps the first reason only. Killing the process leads to further events, and the caller
    // should hear of the timeout or the flood, not of the SIGKILL that followed. The promise is
    // rejected later, on close.
    let failure: unknown
    const fail = (reason: unknown) => {
      failure ??= reason
      child.kill('SIGKILL')
      // A child of the child would keep the pipes open.
      child.stdout.destroy()
      child.stderr.destroy()
    }
    const timer = setTimeout(() => fail(new Error(`Managed Git gave no answer within ${timeout / 1000} s`)), timeout)
    signal?.addEventListener('abort', () => fail(signal.reason))
    child.on('error', fail)

    let size = 0
    const collectInto = (chunks: Buffer[]) => (chunk: Buffer) => {
      size += chunk.length
      if (size > maxBytes) fail(new Error('Managed Git output exceeded its bounded buffer'))
      else chunks.push(chunk)
    }
    const output: Buffer[] = []
    const errors: Buffer[] = []
    child.stdout.on('data', collectInto(output))
    child.stderr.on('data', collectInto(errors))
    // A git that refuses its input stops reading, and its status says why.
    child.stdin.on('error', () => {}).end(input)

    // Unlike "exit", "close" comes after both pipes have ended, so no output is missing. The code
    // is null if a signal ended the process.
    child.once('close', (code, signalName) => {
      clearTimeout(timer)
      if (failure) return reject(failure)
      const status = code ?? signalName
      resolve({ status, output: Buffer.concat(output), errors: Buffer.concat(errors).toString().trim() })
    })
  })
}
