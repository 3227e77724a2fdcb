import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { constants, tmpdir } from 'node:os'
import { basename } from 'node:path'
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { ApprovedWrite } from '../agent-sdk/types'
import { commandEnvironment } from '../child-environment'
import { localeVariables } from './command-locale'
import { temporaryFolderIn } from './room'
import { type CommandLine, sandboxAvailability, sandboxCommand, sandboxFilesystem, wantsSandbox } from './sandbox'
import { DomainProxy } from './sandbox-network'
import { startApart } from './start-apart'

/** What a shell command finds around it. */
export interface ShellSurroundings {
  cwd: string
  env: NodeJS.ProcessEnv
  options: Pick<ProgramOptions, 'sandbox' | 'managedSettings'>
  /** Outside the folders that are open to all commands. */
  approvedWrites?: readonly ApprovedWrite[]
}

export interface ShellProcess {
  pid: number
  /** The exit code, 128 and the signal's number when a signal ended it. Never rejects. */
  ended: Promise<number>
}

export interface ShellStart {
  /** Arguments of the shell itself. */
  shellArguments: string[]
  dangerouslyDisableSandbox?: boolean
  /** Open files for the output and, where the command reports there, for channel 3. */
  output: number
  report?: number
  /** A process group of its own, which a stop of this program does not reach. */
  ownGroup: boolean
}

export async function startShell(start: ShellStart, surroundings: ShellSurroundings): Promise<ShellProcess> {
  const { cwd } = surroundings
  if (!existsSync(cwd)) throw new Error(`The working folder ${cwd} does not exist any more.`)
  const inner = { command: findShell(surroundings.env), args: start.shellArguments, cwd }
  const { line, env } = await confine(inner, start, surroundings)
  // Files instead of pipes: what a command leaves running can go on writing after this program has ended.
  const child = spawn(line.command, line.args, {
    cwd,
    env,
    stdio: ['ignore', start.output, start.output, start.report ?? 'ignore'],
    detached: start.ownGroup && process.platform !== 'win32',
    windowsHide: true,
  })
  return new Promise((resolve, reject) => {
    child.once('error', error => reject(new Error(`The shell ${inner.command} could not be started: ${error.message}`)))
    child.once('spawn', () => {
      const ended = new Promise<number>(done => {
        child.once('exit', (code, signal) => done(code ?? 128 + (signal ? constants.signals[signal] : 0)))
      })
      if (start.ownGroup) child.unref()
      resolve({ pid: child.pid ?? 0, ended })
    })
  })
}

function findShell(env: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return env.CLAUDE_CODE_GIT_BASH_PATH || 'bash.exe'
  const shell = env.SHELL ?? ''
  // Commands are written for Bash; fish and others read them differently.
  if (/^(bash|zsh|sh)$/.test(basename(shell)) && existsSync(shell)) return shell
  return existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh'
}

async function confine(
  inner: CommandLine,
  start: ShellStart,
  { env, options, approvedWrites }: ShellSurroundings,
): Promise<{ line: CommandLine; env: NodeJS.ProcessEnv }> {
  const { room, privateVariables = [], commandVariables } = options.sandbox ?? {}
  const commandEnv = { ...(room ? commandEnvironment(env) : env) }
  for (const name of privateVariables) delete commandEnv[name]
  Object.assign(commandEnv, commandVariables)
  // Never without a value: "rm -rf $TMPDIR/*" is harmless only then.
  commandEnv.TMPDIR = room ? temporaryFolderIn(room) : commandEnv.TMPDIR || tmpdir()
  const isSandboxed = wantsSandbox(options, start)
  const [locale, availability] = await Promise.all([
    localeVariables(env),
    isSandboxed ? sandboxAvailability(env) : undefined,
  ])
  Object.assign(commandEnv, locale)
  if (!availability) return { line: inner, env: commandEnv }
  const locked = options.managedSettings?.sandbox.network
  if (availability.state !== 'ready') {
    // The application asks nobody about commands that it believes to be in the sandbox.
    const isNeeded = options.sandbox?.autoAllowBashIfSandboxed || locked
    if (availability.state === 'missing' || !isNeeded) return { line: inner, env: commandEnv }
    throw new Error(
      `The command was not run: the sandbox for shell commands cannot start on this computer (${availability.reason}). ` +
        'Trying again will not help. Use the other tools, or tell the user about it.',
    )
  }
  const filesystem = sandboxFilesystem(options.sandbox)
  const proxy = locked && (await domainProxy(locked.allowedDomains, env))
  const limits = { filesystem, approvedWrites, room, network: proxy?.network }
  const program = proxy ? proxy.connect(inner) : inner
  const line = sandboxCommand(room ? startApart(program, env) : program, limits, availability.backend)
  return { line, env: commandEnv }
}

let proxyStart: Promise<DomainProxy> | undefined

function domainProxy(allowedDomains: string[], env: NodeJS.ProcessEnv): Promise<DomainProxy> {
  proxyStart ??= DomainProxy.start(allowedDomains, env)
  return proxyStart
}
