import { resolve } from 'node:path'
import type { TrustedDirectory } from '../../../common/config/permissions'
import { isRecord } from '../../../common/is-record'
import { expandPath } from '../../store/paths'
import { normalizeSessionPathForCompare } from '../records/legacy-root'

/** Reads the folders that a page or a configuration opens to the agent. Of two entries for one folder the first counts. */
export function normalizeTrustedDirectories(value: unknown): TrustedDirectory[] {
  const directories = new Map<string, TrustedDirectory>()
  for (const entry of Array.isArray(value) ? value : []) {
    if (!isRecord(entry) || typeof entry.path !== 'string' || !entry.path.trim()) continue
    const path = resolve(expandPath(entry.path.trim()))
    const key = normalizeSessionPathForCompare(path)
    const access = entry.access === 'read-write' ? 'read-write' : 'read'
    if (!directories.has(key)) directories.set(key, { path, access })
  }
  return [...directories.values()]
}
