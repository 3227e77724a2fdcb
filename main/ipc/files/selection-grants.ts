import { realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import { comparablePath } from '../../config/files/path-access'
import { traceOperation } from '../../logging/operation-trace'
import { expandPath } from '../../store/paths'

/** A file that the user picked in the native dialog may be looked at once, wherever it lies. */
export interface FileSelectionGrant {
  allowedDirs: string[]
  /** The forms in which the file may be named; each leads to the same grant. */
  keys: string[]
}

const dialogSelectedAttachmentPathGrants = new Map<string, FileSelectionGrant>()

export async function addDialogSelectionGrant(path: string): Promise<void> {
  const grant = {
    allowedDirs: await getExplicitFileSelectionAllowedDirs(path),
    keys: await getExplicitFileSelectionGrantKeys(path),
  }
  for (const key of grant.keys) dialogSelectedAttachmentPathGrants.set(key, grant)
  traceOperation('file', 'dialogGrant.add', { path, ...grant })
}

/** By the path as it is written; the disk isn't asked. */
export const hasDialogSelectionGrant = (path: string): boolean =>
  dialogSelectedAttachmentPathGrants.has(comparablePath(path))

export async function getDialogSelectionGrant(path: string): Promise<FileSelectionGrant | null> {
  const keys = await getExplicitFileSelectionGrantKeys(path)
  const key = keys.find(candidate => dialogSelectedAttachmentPathGrants.has(candidate))
  traceOperation('file', key ? 'dialogGrant.hit' : 'dialogGrant.miss', { path, keys })
  return (key && dialogSelectedAttachmentPathGrants.get(key)) || null
}

export function consumeDialogSelectionGrant(grant: FileSelectionGrant): void {
  for (const key of grant.keys) {
    // The user may have picked the file anew in the meantime.
    if (dialogSelectedAttachmentPathGrants.get(key) === grant) dialogSelectedAttachmentPathGrants.delete(key)
  }
  traceOperation('file', 'dialogGrant.consume', { ...grant })
}

export const getExplicitFileSelectionGrantKeys = async (path: string): Promise<string[]> =>
  distinct((await asNamedAndReal(path)).map(comparablePath))

/** The folders in which the file lies, as it was named and in truth. */
export const getExplicitFileSelectionAllowedDirs = async (path: string): Promise<string[]> =>
  distinct((await asNamedAndReal(path)).map(dirname))

async function asNamedAndReal(path: string): Promise<string[]> {
  const absolutePath = expandPath(path)
  return [absolutePath, await realpath(absolutePath).catch(() => absolutePath)]
}

const distinct = (texts: string[]): string[] => [...new Set(texts)]
