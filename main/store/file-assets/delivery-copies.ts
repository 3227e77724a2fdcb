import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { FileAsset } from './asset-rows'
import {
  type ContentDigest,
  copyFileDurably,
  flushFolder,
  removeTemporaryFiles,
  streamDigestOfFile,
} from './durable-files'
import { ensureSafeExistingPath, ensureSafeParent, type ManagedPlace, pendingPath } from './managed-paths'

export interface CopyResult extends ContentDigest {
  absolutePath: string
}

const hasContent = (digest: ContentDigest, asset: ContentDigest) =>
  digest.size === asset.size && digest.sha256 === asset.sha256

export const isReadable = (asset: FileAsset) => asset.status === 'available' || asset.status === 'external'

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

/** Copies an asset to a place of the user's own, over whatever file is there. */
export async function projectToPath(asset: FileAsset, destinationPath: string): Promise<CopyResult> {
  if (!isReadable(asset)) throw new Error(`File asset is not available for projection: ${asset.id}`)
  const destination = resolve(destinationPath)
  mkdirSync(dirname(destination), { recursive: true })
  // Not named after the file, whose name may be as long as a name can be.
  const temporary = join(dirname(destination), `.${randomUUID()}.tmp`)
  try {
    const copied = await copyFileDurably(asset.absolutePath, temporary)
    if (!hasContent(copied, asset)) throw new Error(`File asset changed while being projected: ${asset.id}`)
    // Renamed over the old file: the user is never without one.
    renameSync(temporary, destination)
    return { ...copied, absolutePath: destination }
  } finally {
    rmSync(temporary, { force: true })
  }
}
