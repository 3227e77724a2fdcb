import { closeSync, existsSync, linkSync, lstatSync, mkdirSync, openSync, renameSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { FileAsset } from './asset-rows'
import {
  type ContentDigest,
  copyFileDurably,
  flushFolder,
  removeTemporaryFiles,
  streamDigestOfFile,
} from './durable-files'
import { ensureSafeExistingPath, ensureSafeParent, fileMode, type ManagedPlace, pendingPath } from './managed-paths'

export interface CopyResult extends ContentDigest {
  absolutePath: string
}

const hasContent = (digest: ContentDigest, asset: ContentDigest) =>
  digest.size === asset.size && digest.sha256 === asset.sha256

export const isReadable = (asset: FileAsset) => asset.status === 'available' || asset.status === 'external'

/** Whether the file is there with the bytes that were stored. */
export async function isIntact(asset: FileAsset): Promise<boolean> {
  if (!isReadable(asset) || !existsSync(asset.absolutePath)) return false
  return hasContent(await streamDigestOfFile(asset.absolutePath), asset)
}

/** Gives a managed file its bytes again that was lost or damaged, from a file that still has them. */
export async function restoreContent(asset: FileAsset, place: ManagedPlace, sourcePath: string): Promise<void> {
  ensureSafeParent(place)
  const temporary = pendingPath(place, asset.id)
  removeTemporaryFiles(temporary)
  try {
    const copied = await copyFileDurably(sourcePath, temporary, fileMode(place.storageArea))
    if (!hasContent(copied, asset)) throw new Error(`File changed while it was read: ${sourcePath}`)
    renameSync(temporary, place.path)
  } finally {
    removeTemporaryFiles(temporary)
  }
}

/**
 * Puts the bytes of a delivery in place that publication has already recorded. It may run again after a crash
 * and accepts what an earlier run finished.
 */
export async function materializeDelivery(
  asset: FileAsset,
  source: FileAsset,
  place: ManagedPlace,
  expectedSha256: string,
): Promise<CopyResult> {
  if (asset.storageArea !== 'delivery') {
    throw new Error(`Pending publication asset must use delivery storage: ${asset.id}`)
  }
  if (asset.status !== 'pending' && asset.status !== 'available') {
    throw new Error(`File asset cannot be materialized in status ${asset.status}: ${asset.id}`)
  }
  if (!isReadable(source) || source.sha256 !== expectedSha256 || !hasContent(source, asset)) {
    throw new Error(`Pending file asset intent does not match its source: ${asset.id}`)
  }
  ensureSafeParent(place)
  if (existsSync(place.path)) {
    ensureSafeExistingPath(place)
    const found = await streamDigestOfFile(place.path)
    if (!hasContent(found, source)) throw new Error(`Materialized file conflicts with pending intent: ${asset.id}`)
    return { ...found, absolutePath: place.path }
  }
  const temporary = pendingPath(place, asset.id)
  removeTemporaryFiles(temporary)
  try {
    const copied = await copyFileDurably(source.absolutePath, temporary)
    if (!hasContent(copied, source)) throw new Error(`File asset changed while being materialized: ${source.id}`)
    renameSync(temporary, place.path)
    flushFolder(dirname(place.path))
    ensureSafeExistingPath(place)
    return { ...copied, absolutePath: place.path }
  } finally {
    removeTemporaryFiles(temporary)
  }
}

/** The copy grows here, beside its target. Not named after that one, whose name may be as long as a name can be. */
const unfinishedCopy = (folder: string, asset: FileAsset) => join(folder, `.${asset.id}.tmp`)

/** What a stop of the program left of a copy into this folder. */
export const removeUnfinishedCopy = (folder: string, asset: FileAsset): void =>
  rmSync(unfinishedCopy(folder, asset), { force: true })

/**
 * Copies an asset to a place of the user's own. What lies there by the end of the copying stays, and then there is no
 * result; only a file that still has the hash `replacedSha256` makes room.
 */
export async function projectToPath(
  asset: FileAsset,
  destinationPath: string,
  replacedSha256?: string,
): Promise<CopyResult | undefined> {
  if (!isReadable(asset)) throw new Error(`File asset is not available for projection: ${asset.id}`)
  const destination = resolve(destinationPath)
  const folder = dirname(destination)
  mkdirSync(folder, { recursive: true })
  removeUnfinishedCopy(folder, asset)
  const temporary = unfinishedCopy(folder, asset)
  try {
    const copied = await copyFileDurably(asset.absolutePath, temporary)
    if (!hasContent(copied, asset)) throw new Error(`File asset changed while being projected: ${asset.id}`)
    const isPlaced = await moveUnlessTaken(temporary, destination, replacedSha256)
    return isPlaced ? { ...copied, absolutePath: destination } : undefined
  } finally {
    rmSync(temporary, { force: true })
  }
}

async function moveUnlessTaken(source: string, destination: string, replacedSha256?: string): Promise<boolean> {
  const found = lstatSync(destination, { throwIfNoEntry: false })
  if (!found) return linkUnlessTaken(source, destination)
  if (!replacedSha256 || !found.isFile() || (await streamDigestOfFile(destination)).sha256 !== replacedSha256) {
    return false
  }
  // Somebody may have saved the file while it was read.
  const now = lstatSync(destination, { throwIfNoEntry: false })
  if (now?.ino !== found.ino || now.ctimeMs !== found.ctimeMs) return false
  try {
    // Renamed over the old file: the user is never without one.
    renameSync(source, destination)
    return true
  } catch (error) {
    // Windows keeps a file for whoever has it open.
    if (['EACCES', 'EBUSY', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
}

/** A rename would replace a file that appeared this very moment; a link never does. */
function linkUnlessTaken(source: string, destination: string): boolean {
  const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EEXIST'
  try {
    linkSync(source, destination)
    return true
  } catch (error) {
    if (isTaken(error)) return false
  }
  // Memory sticks and some network disks know no links. There, an empty file takes the name first.
  try {
    closeSync(openSync(destination, 'wx'))
  } catch (error) {
    if (isTaken(error)) return false
    throw error
  }
  renameSync(source, destination)
  return true
}
