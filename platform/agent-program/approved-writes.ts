import { readdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import type { ApprovedWrite } from '../agent-sdk/types'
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
 * What lets a command write the approved places. A name can only be made or removed in a folder that is writable, so
 * the other entries of such a folder are closed one by one, unless they are too many.
 */
export function openForWriting(writes: readonly ApprovedWrite[]): OpenedPlace[] {
  const reachable = writes.filter(({ path }) => path !== '/' && !SYSTEM_VIEWS.some(view => isInside(path, view)))
  const targets = reachable.map(({ path }) => path)
  const folders = [...new Set(reachable.flatMap(({ folder }) => folder ?? []))]
    .filter(isStillThere)
    .sort((one, other) => one.length - other.length)
  const alone = reachable
    .filter(({ path, folder }) => folder === undefined && isStillThere(path))
    .map(({ path }) => path)
  // What has a mount of its own can't be removed, so nothing gets one inside a folder that is open as a whole.
  const isInOpenFolder = (path: string) => alone.some(other => other !== path && isInside(path, other))
  return [
    ...folders
      .filter(folder => !alone.includes(folder) && !isInOpenFolder(folder))
      .flatMap(folder => openFolder(folder, targets)),
    ...alone.filter(path => !isInOpenFolder(path)).map((path): OpenedPlace => ({ path, access: 'writable' })),
  ]
}

/** A link that has taken its place since the approval would open something else. */
function isStillThere(realPath: string): boolean {
  try {
    return realpathSync(realPath) === realPath
  } catch {
    return false
  }
}

function openFolder(folder: string, targets: readonly string[]): OpenedPlace[] {
  const entries = readdirSync(folder, { withFileTypes: true })
  const open: OpenedPlace = { path: folder, access: 'writable' }
  if (entries.length > MOST_NEIGHBOURS) return [open]
  const others = entries
    // A mount would land on what the link leads to.
    .filter(entry => !entry.isSymbolicLink())
    .map(entry => join(folder, entry.name))
    .filter(path => !targets.includes(path))
  return [open, ...others.map((path): OpenedPlace => ({ path, access: 'read-only' }))]
}
