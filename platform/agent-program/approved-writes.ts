import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isInside } from './is-inside'

export interface OpenedPlace {
  path: string
  access: 'read-only' | 'writable'
}

/** Every mount makes the start of the sandbox slower. */
const MOST_NEIGHBOURS = 300
/** The sandbox has its own. */
const SYSTEM_VIEWS = ['/dev', '/proc', '/sys']

/**
 * What lets a command make, change, replace and remove the given files and folders, which need not exist. A name can
 * only be made or removed in a folder that is writable, so the other entries of that folder are closed one by one.
 */
export function openForWriting(paths: readonly string[]): OpenedPlace[] {
  const reachable = paths.filter(path => path !== '/' && !SYSTEM_VIEWS.some(view => isInside(path, view)))
  const targets = reachable.filter(path => !reachable.some(other => other !== path && isInside(path, other)))
  const folders = new Set(targets.map(existingFolderAround))
  return [...folders]
    .sort((one, other) => one.length - other.length)
    .flatMap(folder =>
      openFolder(
        folder,
        targets.filter(target => isInside(target, folder)),
      ),
    )
}

function existingFolderAround(path: string): string {
  const folder = dirname(path)
  try {
    if (lstatSync(folder).isDirectory()) return folder
  } catch {
    // The command may make it.
  }
  return folder === path ? folder : existingFolderAround(folder)
}

function openFolder(folder: string, targets: readonly string[]): OpenedPlace[] {
  const entries = readdirSync(folder, { withFileTypes: true })
  const open: OpenedPlace = { path: folder, access: 'writable' }
  if (entries.length > MOST_NEIGHBOURS) {
    // Full folders of the user's own, such as the downloads, are there to be tidied. Those of the system are not.
    const isTheirs = isInside(folder, homedir()) || !targets.every(existsSync)
    return isTheirs ? [open] : targets.map(path => ({ path, access: 'writable' }))
  }
  const others = entries
    // A mount would land on what the link leads to.
    .filter(entry => !entry.isSymbolicLink())
    .map(entry => join(folder, entry.name))
    .filter(path => !targets.includes(path))
  return [open, ...others.map((path): OpenedPlace => ({ path, access: 'read-only' }))]
}
