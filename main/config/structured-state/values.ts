/*
 * Checks and converts loosely typed values before they reach the database. A missing workspace or
 * a value that is no list throws, while an unreadable time or number is replaced by a default.
 */
import type { Connection } from '../../store/database-runtime'
import { requireText } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'

export function requireWorkspaceId(connection: Connection, workspaceRootPath: string): string {
  const rootPath = requireText('workspaceRootPath', workspaceRootPath)
  const workspace = findLiveWorkspace(connection, rootPath, ['rootPath'])
  if (!workspace) throw new Error(`Workspace is not registered in SQLite: ${rootPath}`)
  return workspace.id
}

export function requireList(label: string, value: unknown): unknown[] {
  if (!Array.isArray(value)) throw new Error(`${label} must be an array`)
  return value
}

/** Documents carry their times as milliseconds or as text; one without a readable time counts as of now. */
export function timestampOrNow(value: unknown): number {
  // Date.parse gives NaN for unreadable text, which the check for a finite number then turns into
  // the current time.
  const time = typeof value === 'string' ? Date.parse(value) : value
  return typeof time === 'number' && Number.isFinite(time) ? Math.trunc(time) : Date.now()
}

/**
 * Cuts off fractions and raises negative values to 0: 1.7 gives 1 and -3 gives 0, as do NaN and
 * infinity.
 */
export function wholeNumberOrZero(value: unknown): number {
  const number = Math.trunc(Number(value))
  return Number.isFinite(number) ? Math.max(0, number) : 0
}
