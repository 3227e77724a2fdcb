import { lstatSync } from 'node:fs'
import { judgedPlaceOf } from '../judged-paths'

/** How a conversation has last seen its files, by their real paths. It outlives the turn. */
export interface KnownFiles {
  stateOfFile(realPath: string): string | undefined
  noteFile(realPath: string, state: string, isWritten?: boolean): void
}

/** Another value means that somebody has changed the file; nothing that there is none. */
export function fileState(realPath: string): string | undefined {
  const info = lstatSync(realPath, { bigint: true, throwIfNoEntry: false })
  return info && [info.ino, info.size, info.mtimeNs].join('-')
}

/**
 * The state of a file that is going to be replaced. What stands there may be the user's own work, so only a
 * conversation that has seen it as it is may do so.
 */
export function knownState(path: string, files: KnownFiles): string | undefined {
  const place = judgedPlaceOf(path)
  const state = fileState(place)
  const known = files.stateOfFile(place)
  if (state === undefined || state === known) return state
  if (lstatSync(place).size === 0) {
    // There is nothing in it to be seen first.
    files.noteFile(place, state, true)
    return state
  }
  const reason = known ? 'has changed since you last read or wrote it' : 'exists already, and you have not read it'
  throw new Error(
    `Nothing was written: ${path} ${reason}. If it is meant to be replaced, read it first, and write once you have seen its text; otherwise take another name.`,
  )
}
