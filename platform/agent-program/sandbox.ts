import { execFile } from 'node:child_process'
import { realpathSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { ApprovedWrite, Room, SandboxSettings } from '../agent-sdk/types'
import { openForWriting } from './approved-writes'
import { findProgram } from './find-program'
import { isInside } from './is-inside'
import { keptOfRun, listSockets, SOCKET_FOLDERS, standInFor, TEMPORARY_PLACES } from './room'

/** A program that the system runs for us. */
export interface CommandLine {
  command: string
  args: string[]
  /** Where it starts; absent means here. */
  cwd?: string
}

export type SandboxBackend = { kind: 'bubblewrap' | 'seatbelt'; program: string }

export type SandboxAvailability =
  | { state: 'ready'; backend: SandboxBackend }
  /** The system has no sandbox tool. */
  | { state: 'missing' }
  /** The tool is there and cannot start, as in many containers. */
  | { state: 'broken'; reason: string }

/** What a sandboxed command may reach. */
export interface SandboxLimits {
  filesystem: NonNullable<SandboxSettings['filesystem']>
  /** Files and folders that the user lets this command write. */
  approvedWrites?: readonly ApprovedWrite[]
  /** Without it the machine's temporary folders and sockets are there. */
  room?: Room
  /** Without it the network is open. */
  network?: SandboxNetwork | 'closed'
}

/** The proxy that is the only way out: behind a socket in a folder, or at a port of this machine. */
export type SandboxNetwork = { socketFolder: string } | { port: number }

const EVERYTHING_WRITABLE = { allowWrite: ['/'], denyWrite: [], denyRead: [], allowRead: [] }

/** Whether a `Bash` call is to run inside the sandbox. */
export function wantsSandbox(
  options: Pick<ProgramOptions, 'sandbox' | 'managedSettings'>,
  input: { dangerouslyDisableSandbox?: unknown },
): boolean {
  // A network that the organisation has locked stays locked, whatever the model asks for.
  if (options.managedSettings?.sandbox.enabled) return true
  const { sandbox } = options
  if (!sandbox?.enabled) return false
  return !(sandbox.allowUnsandboxedCommands && input.dangerouslyDisableSandbox === true)
}

export function sandboxFilesystem(sandbox: SandboxSettings | undefined): SandboxLimits['filesystem'] {
  return (sandbox?.enabled && sandbox.filesystem) || EVERYTHING_WRITABLE
}

let availability: Promise<SandboxAvailability> | undefined

/** Tried once per program, with a command that does nothing. */
export function sandboxAvailability(env: NodeJS.ProcessEnv): Promise<SandboxAvailability> {
  availability ??= probeSandbox(env)
  return availability
}

export async function probeSandbox(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): Promise<SandboxAvailability> {
  const kind: SandboxBackend['kind'] | undefined =
    platform === 'linux' ? 'bubblewrap' : platform === 'darwin' ? 'seatbelt' : undefined
  const program = kind && findProgram(kind === 'bubblewrap' ? 'bwrap' : 'sandbox-exec', env)
  if (!kind || !program) return { state: 'missing' }
  const backend: SandboxBackend = { kind, program }
  const trial = sandboxCommand({ command: '/bin/sh', args: ['-c', ':'] }, { filesystem: EVERYTHING_WRITABLE }, backend)
  return new Promise(done => {
    execFile(trial.command, trial.args, { env, timeout: 5_000 }, (error, _output, errorOutput) => {
      if (!error) done({ state: 'ready', backend })
      else done({ state: 'broken', reason: errorOutput.trim() || error.message })
    })
  })
}

/** The command line that runs a command inside the sandbox. The paths of the limits that don't exist are skipped. */
export function sandboxCommand(inner: CommandLine, limits: SandboxLimits, backend: SandboxBackend): CommandLine {
  const args = backend.kind === 'bubblewrap' ? bubblewrapArguments(limits) : ['-p', seatbeltProfile(limits)]
  // Bubblewrap would fall back to another folder when this one is hidden.
  if (backend.kind === 'bubblewrap') args.push(...(inner.cwd ? ['--chdir', inner.cwd] : []), '--')
  return { ...inner, command: backend.program, args: [...args, inner.command, ...inner.args] }
}

interface Mount {
  path: string
  access: 'read-only' | 'writable' | 'hidden'
  /** The folder that stands in for it. */
  source?: string
}

/** The mounts in order; a later one covers what lies below it. */
export function sandboxMounts({ filesystem, approvedWrites = [], room }: SandboxLimits): Mount[] {
  const allowWrite = existing(filesystem.allowWrite)
  const denyRead = existing(filesystem.denyRead)
  const everythingWritable = allowWrite.includes('/')
  const mounts: Mount[] = [{ path: '/', access: everythingWritable ? 'writable' : 'read-only' }]
  const ofRoom = room ? roomMounts(room) : []
  const opened = everythingWritable ? [] : openForWriting(approvedWrites)
  mounts.push(...ofRoom, ...opened)
  // A folder around the room's own places has brought the machine's back.
  if (opened.some(({ path }) => path === '/' || path === '/var')) mounts.push(...ofRoom)
  const isHidden = (path: string) => mounts.findLast(mount => isInside(path, mount.path))?.access === 'hidden'
  /** A mount brings back the whole folder, so what was decided for places inside it is said again. */
  const reveal = (path: string, access: 'read-only' | 'writable') => {
    const inside = mounts.filter(mount => mount.path !== path && isInside(mount.path, path))
    mounts.push({ path, access }, ...inside)
  }

  for (const path of allowWrite) if (path !== '/') mounts.push({ path, access: 'writable' })
  // Where the user lets a command write, it gets what it asked for.
  const socketFolders = existing(room ? SOCKET_FOLDERS : []).filter(
    folder => !opened.some(({ path }) => isInside(path, folder)),
  )
  for (const path of [...socketFolders, ...denyRead]) mounts.push({ path, access: 'hidden' })
  for (const path of existing(filesystem.allowRead).filter(isHidden)) {
    reveal(path, allowWrite.some(writable => isInside(path, writable)) ? 'writable' : 'read-only')
  }
  for (const path of existing(filesystem.denyWrite)) {
    if (isHidden(path)) continue
    reveal(path, 'read-only')
    for (const [index, mount] of mounts.entries()) {
      if (mount.access === 'writable' && isInside(mount.path, path)) mounts[index] = { ...mount, access: 'read-only' }
    }
  }
  return mounts
}

function roomMounts(room: Room): Mount[] {
  const standIns = TEMPORARY_PLACES.filter(place => existing([place])[0] === place).map(
    (path): Mount => ({ path, access: 'writable', source: standInFor(path, room.folder) }),
  )
  const replaced = [...existing(['/run']), ...standIns.map(({ path }) => path)]
  const kept = existing([...room.keeps, ...keptOfRun()]).filter(path => replaced.some(place => isInside(path, place)))
  return [
    ...existing(['/run']).map((path): Mount => ({ path, access: 'hidden' })),
    ...standIns,
    ...kept.map((path): Mount => ({ path, access: 'read-only' })),
    { path: room.folder, access: 'writable' },
  ]
}

/** The sockets of other programs that the mounts leave in sight. */
function visibleSockets(mounts: readonly Mount[]): string[] {
  return existing(listSockets()).filter(path => {
    const mount = mounts.findLast(mount => isInside(path, mount.path))
    return mount?.access !== 'hidden' && !mount?.source
  })
}

/** Real paths, outer folders first. */
function existing(paths: string[]): string[] {
  const found = new Set<string>()
  for (const path of paths) {
    try {
      found.add(realpathSync(resolve(path)))
    } catch {
      // Missing, or not reachable for this user and so for the command neither.
    }
  }
  return [...found].sort((one, other) => one.length - other.length)
}

// What root needs to install packages and to write to other people's files, but nothing that could change mounts.
const ROOT_CAPABILITIES = ['CHOWN', 'DAC_OVERRIDE', 'FOWNER', 'FSETID', 'KILL', 'SETGID', 'SETUID']

function bubblewrapArguments(limits: SandboxLimits): string[] {
  const mounts = sandboxMounts(limits)
  const args: string[] = []
  const hiddenFolders = new Set<string>()
  const sockets = limits.room ? visibleSockets(mounts) : []
  for (const { path, access, source = path } of mounts) {
    if (access === 'writable') args.push('--bind', source, path)
    // Somebody else may have removed it meanwhile.
    else if (access === 'read-only') args.push('--ro-bind-try', path, path)
    else if (statSync(path).isDirectory()) {
      args.push('--tmpfs', path)
      hiddenFolders.add(path)
    }
    // A device on a mount without devices cannot be opened.
    else args.push('--ro-bind', '/dev/null', path)
    if (path === '/') args.push('--dev', '/dev', '--proc', '/proc')
  }
  for (const path of sockets) args.push('--ro-bind', '/dev/null', path)
  // Last, because the folders that come back need their mount points. What is written here would vanish unnoticed.
  for (const path of hiddenFolders) {
    if (mounts.findLast(mount => mount.path === path)?.access === 'hidden') args.push('--remount-ro', path)
  }
  // Through the files of another process in /proc, or memory that it shares, a command could leave the sandbox.
  args.push('--unshare-pid', '--unshare-ipc')
  if (process.getuid?.() === 0) {
    args.push('--cap-drop', 'ALL', ...ROOT_CAPABILITIES.flatMap(name => ['--cap-add', `CAP_${name}`]))
    // Root would change the whole machine there, such as the program that takes care of crashes.
    const settings = limits.room ? existing(['/proc/sys', '/proc/sysrq-trigger']) : []
    args.push(...settings.flatMap(path => ['--ro-bind', path, path]))
  }
  if (limits.network) {
    args.push('--unshare-net')
    if (limits.network !== 'closed' && 'socketFolder' in limits.network) {
      args.push('--ro-bind', limits.network.socketFolder, limits.network.socketFolder)
    }
  }
  return args
}

/** The last rule that matches an access decides. */
function seatbeltProfile(limits: SandboxLimits): string {
  const rules = ['(version 1)', '(allow default)']
  for (const { path, access } of sandboxMounts(limits)) {
    const where = `(subpath ${quoted(path)})`
    if (access === 'hidden') {
      // The names on the way to a folder that comes back must resolve.
      rules.push(`(deny file-read* file-write* ${where})`, `(allow file-read-metadata ${where})`)
    } else {
      rules.push(`(allow file-read* ${where})`, `(${access === 'writable' ? 'allow' : 'deny'} file-write* ${where})`)
    }
    if (path === '/') rules.push('(allow file-write* (subpath "/dev"))')
  }
  if (limits.room) {
    // Sockets of other programs, and what a program tells another one to do.
    const own = [limits.room.folder, ...existing(limits.filesystem.allowWrite)]
    rules.push(
      '(deny network-outbound (subpath "/"))',
      '(allow network-outbound (literal "/private/var/run/mDNSResponder"))',
      ...own.map(path => `(allow network-outbound (subpath ${quoted(path)}))`),
      '(deny appleevent-send)',
    )
  }
  if (limits.network) {
    rules.push('(deny network*)')
    if (limits.network !== 'closed' && 'port' in limits.network) {
      rules.push(`(allow network-outbound (remote ip "localhost:${limits.network.port}"))`)
    }
  }
  return rules.join('\n')
}

function quoted(path: string): string {
  return `"${path.replace(/[\\"]/g, '\\$&')}"`
}
