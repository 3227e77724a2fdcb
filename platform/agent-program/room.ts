import { lstatSync, readdirSync, readFileSync, readlinkSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import type { Room } from '../agent-sdk/types'
import { isInside } from './is-inside'

/** The machine's folders for temporary files, where other programs have sockets and files. */
export const TEMPORARY_PLACES = ['/tmp', '/var/tmp']

/** What a command finds in the place of one of them; the folder is the room's. */
export const standInFor = (temporaryPlace: string, folder: string): string =>
  join(folder, temporaryPlace.slice(1).replace('/', '-'))

/** Where the file of that path lies for a command in the room. Other tools open it there. */
export function placeInRoom(path: string, room: Room | undefined): string {
  if (!room || [room.folder, ...room.keeps].some(kept => isInside(path, kept))) return path
  const place = TEMPORARY_PLACES.find(place => isInside(path, place))
  return place ? join(standInFor(place, room.folder), relative(place, path)) : path
}

let entered: Room | undefined

/** From here on this program's own tools find the files that its commands do. */
export function enterRoom(room: Room | undefined): void {
  entered = room
}

export const placeForTools = (path: string): string => placeInRoom(path, entered)

/** The value of `$TMPDIR`. */
export const temporaryFolderIn = (room: Room): string => (placeInRoom('/tmp', room) === '/tmp' ? room.folder : '/tmp')

/** What programs need of `/run` beside its sockets: the name servers, disks that the user has plugged in, and NixOS. */
export function keptOfRun(): string[] {
  const places = ['/run/media', '/run/current-system']
  try {
    places.push(realpathSync('/etc/resolv.conf'))
  } catch {
    // A system without name servers.
  }
  return places.filter(path => isInside(path, '/run'))
}

/**
 * Folders of the home folder where other programs open sockets at any time. They are closed as a whole: a socket that
 * is made after a command has started can't be.
 */
export const SOCKET_FOLDERS = [
  '.gnupg',
  '.1password',
  '.colima',
  '.lima',
  '.rd',
  '.cache/ibus',
  '.cache/keyring',
  '.emacs.d/server',
].map(name => join(homedir(), name))

const OWN_TABLE = '/proc/self/net/unix'

/**
 * The sockets of the programs on this machine; some are named from their program's working folder. Whoever reaches one
 * has that program do things outside the room, and a mount that is read-only doesn't keep anybody from connecting.
 */
export function listSockets(): string[] {
  try {
    const processes = readdirSync('/proc').filter(name => /^\d+$/.test(name))
    const lines = socketTables(processes).flatMap(table => table.split('\n'))
    const names = new Set(lines.flatMap(line => /^(?:\S+ +){7}([^@].*)$/.exec(line)?.[1] ?? []))
    const inWorkingFolders = [...names].filter(name => !name.startsWith('/'))
    const folders = inWorkingFolders.length > 0 ? workingFolders(processes) : []
    const found = folders.flatMap(folder => inWorkingFolders.map(name => join(folder, name))).filter(isSocket)
    return [...[...names].filter(name => name.startsWith('/')), ...found]
  } catch {
    return []
  }
}

/** Each network has its own, and a socket in a folder answers all of them: a container may share one with the user. */
function socketTables(processes: readonly string[]): string[] {
  const tables = new Map([[statSync(OWN_TABLE).ino, readFileSync(OWN_TABLE, 'utf8')]])
  for (const name of processes) {
    const path = `/proc/${name}/net/unix`
    const table = statSync(path, { throwIfNoEntry: false })?.ino
    if (table === undefined || tables.has(table)) continue
    try {
      tables.set(table, readFileSync(path, 'utf8'))
    } catch {
      // This process has just ended; another one may be in the same network.
    }
  }
  return [...tables.values()]
}

/** Those of all processes that this user may look at. */
function workingFolders(processes: readonly string[]): string[] {
  const folders = processes.flatMap(name => {
    try {
      return readlinkSync(`/proc/${name}/cwd`)
    } catch {
      return []
    }
  })
  return [...new Set(folders)]
}

function isSocket(path: string): boolean {
  try {
    return lstatSync(path).isSocket()
  } catch {
    return false
  }
}
