/*
 * Makes temporary folders that outlive the call that fills them, and removes one later when its
 * path comes back. Creation gives the folder's name one of two prefixes, and cleanup accepts a
 * path only with such a prefix and below the system's temporary folder.
 */
import { lstatSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, resolve } from 'node:path'
import { resolveRealPath } from '../../platform/real-path'
import { isPathWithinDirectoryForCreation } from '../store/path-containment'
import { makeTemporaryFolder, removeFolder } from './folders'
import { toText } from './naming'

// Temporary folders that are handed to a page, which has them removed when it is done with their archive.

const PREFIXES = { publish: 'digital-human-template-publish-', store: 'digital-human-template-store-' }

/** The folder stays only when the work succeeds. */
export async function inHandedFolder<T extends object>(
  purpose: keyof typeof PREFIXES,
  work: (tempDir: string) => Promise<T>,
): Promise<T & { tempDir: string }> {
  const tempDir = await makeTemporaryFolder(PREFIXES[purpose])
  try {
    // tempDir stands after the spread, so a field of that name in the result can't replace the
    // real folder.
    return { ...(await work(tempDir)), tempDir }
  } catch (error) {
    await removeFolder(tempDir)
    throw error
  }
}

export async function cleanupTempTemplate({ tempDir }: { tempDir: string }): Promise<void> {
  const given = resolve(toText(tempDir))
  const folder = resolveRealPath(given)
  const temporaryRoot = resolveRealPath(tmpdir())
  // The link test needs the path as given, because resolving has already followed any link.
  const isHanded =
    Object.values(PREFIXES).some(prefix => basename(folder).startsWith(prefix)) &&
    !lstatSync(given, { throwIfNoEntry: false })?.isSymbolicLink() &&
    folder !== temporaryRoot &&
    isPathWithinDirectoryForCreation(folder, temporaryRoot)
  if (!isHanded) throw new Error('临时模板目录不在允许清理范围内')
  await removeFolder(folder)
}
