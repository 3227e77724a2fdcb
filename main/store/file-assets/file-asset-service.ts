import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { DatabaseRuntime } from '../database-runtime'
import { insertOutbox } from '../domain-events'
import type { AppStorageLayout } from '../storage-layout'
import {
  completeAssetRow,
  type FileAsset,
  type FileAssetRow,
  type FileAssetStatus,
  findAssetRow,
  findAssetRowAt,
  markAssetRow,
  restoreAssetRow,
  saveAssetRow,
  toFileAsset,
} from './asset-rows'
import {
  type CopyResult,
  isIntact,
  isReadable,
  materializeDelivery,
  projectToPath,
  removeUnfinishedCopy,
  restoreContent,
} from './delivery-copies'
import {
  type ContentDigest,
  completePartialFile,
  copyFileDurably,
  digestOf,
  digestOfFile,
  partialPath,
  removeTemporaryFiles,
  writeFileDurably,
} from './durable-files'
import {
  ensureSafeExistingPath,
  ensureSafeParent,
  fileMode,
  isSafelyInPlace,
  isStorageArea,
  type ManagedPlace,
  normalizeRelativePath,
  pendingPath,
  resolveManagedPath,
  type StorageArea,
  storageAreaRoot,
  validateIdentifier,
} from './managed-paths'
import { recoverPending } from './recover-pending'
import { findSessionContent, linkSessionContent, type SessionContentPlace, sessionContentPath } from './session-content'

export type { FileAsset, FileAssetStatus } from './asset-rows'
export type { CopyResult } from './delivery-copies'
export type { StorageArea } from './managed-paths'
export type { SessionContentKind, SessionContentPlace } from './session-content'

export interface AssetPlace {
  storageArea: StorageArea
  relativePath: string
  mimeType?: string
  /** The id of a new asset; a random one when absent. */
  id?: string
}

export interface NewAsset extends AssetPlace {
  /** Whether the file may take the place of one that is already registered there. */
  replace?: boolean
}

export interface FileContent {
  /** Text is written as UTF-8. */
  data: string | Uint8Array
}

/** A write that holds its asset's row as "pending". */
interface ClaimedWrite {
  id: string
  place: ManagedPlace
  pending: string
  previous: FileAssetRow | undefined
  isInPlace: boolean
}

/**
 * Keeps the system's own files: each lies below a storage area's folder and has a row with its size and digest.
 * A file grows beside its target and is renamed into place, so neither a crash nor a full disk leaves a part of one.
 */
export class FileAssetService {
  /** Assets whose file is being written across several turns of the event loop. */
  private readonly busy = new Set<string>()

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly layout: AppStorageLayout,
  ) {}

  write(asset: NewAsset & FileContent): FileAsset {
    const data = typeof asset.data === 'string' ? Buffer.from(asset.data) : asset.data
    const write = this.claim(asset)
    try {
      ensureSafeParent(write.place)
      writeFileDurably(partialPath(write.pending), data, fileMode(write.place.storageArea))
      return this.putInPlace(write, digestOf(data))
    } catch (error) {
      this.abandon(write)
      throw error
    }
  }

  /** Follows a link to its file and holds the file in memory; large ones go through `importFileAsync`. */
  importFile({ sourcePath, ...asset }: NewAsset & { sourcePath: string }): FileAsset {
    const source = resolve(sourcePath)
    if (!statSync(source, { throwIfNoEntry: false })?.isFile()) {
      throw new Error(`File asset source is not a file: ${sourcePath}`)
    }
    return this.write({ ...asset, data: readFileSync(source) })
  }

  async importFileAsync({ sourcePath, ...asset }: NewAsset & { sourcePath: string }): Promise<FileAsset> {
    const source = resolve(sourcePath)
    if (!lstatSync(source, { throwIfNoEntry: false })?.isFile()) {
      throw new Error(`File asset source is not a file: ${sourcePath}`)
    }
    const write = this.claim(asset)
    return this.whileBusy(write.id, async () => {
      try {
        ensureSafeParent(write.place)
        const mode = fileMode(write.place.storageArea)
        return this.putInPlace(write, await copyFileDurably(source, partialPath(write.pending), mode))
      } catch (error) {
        this.abandon(write)
        throw error
      }
    })
  }

  /** Takes a file that already lies in its storage area into the register. */
  registerExisting({ storageArea, relativePath, mimeType, id }: AssetPlace): FileAsset {
    const place = resolveManagedPath(this.layout, storageArea, relativePath)
    if (!statSync(place.path, { throwIfNoEntry: false })?.isFile()) {
      throw new Error(`Managed file does not exist: ${storageArea}/${place.relativePath}`)
    }
    ensureSafeExistingPath(place)
    return this.get(this.registerDigested({ storageArea, relativePath, mimeType, id }, digestOfFile(place.path)))
  }

  /** The same for a file that the caller has found and read itself. Touches no disk, and gives the asset's id. */
  registerDigested({ storageArea, relativePath, mimeType, id }: AssetPlace, digest: ContentDigest): string {
    const place = resolveManagedPath(this.layout, storageArea, relativePath)
    return this.database.transaction(connection => {
      const registered = findAssetRowAt(connection, place.storageArea, place.relativePath)
      const assetId = this.freeId(registered?.id ?? id)
      saveAssetRow(connection, assetId, place, { mimeType, status: 'available', digest })
      return assetId
    })
  }

  get(id: string): FileAsset {
    const row = this.database.read(connection => findAssetRow(connection, id))
    if (!row) throw new Error(`File asset not found: ${id}`)
    return toFileAsset(this.layout, row)
  }

  findByPath(storageArea: string, relativePath: string): FileAsset | undefined {
    if (!isStorageArea(storageArea)) return undefined
    const path = normalizeRelativePath(relativePath)
    const row = this.database.read(connection => findAssetRowAt(connection, storageArea, path))
    return row && toFileAsset(this.layout, row)
  }

  /** The whole file, once it is known to be the one that was stored. */
  read(id: string): Uint8Array {
    const asset = this.get(id)
    if (!isReadable(asset)) throw new Error(`File asset is not readable in status ${asset.status}: ${id}`)
    if (!existsSync(asset.absolutePath)) {
      this.markStatus(id, 'missing')
      throw new Error(`File asset is missing: ${id}`)
    }
    const data = readFileSync(asset.absolutePath)
    if (asset.sha256 && digestOf(data).sha256 !== asset.sha256) throw new Error(`File asset hash mismatch: ${id}`)
    return data
  }

  /** Removes the file; its row stays, since other records may still name it. */
  delete(id: string): void {
    const asset = this.get(this.freeId(id))
    const place = resolveManagedPath(this.layout, asset.storageArea, asset.relativePath)
    if (existsSync(place.path)) {
      ensureSafeExistingPath(place)
      rmSync(place.path)
    }
    this.markStatus(id, 'deleted')
  }

  resolve(storageArea: StorageArea, relativePath: string): string {
    return resolveManagedPath(this.layout, storageArea, relativePath).path
  }

  rootFor(storageArea: StorageArea): string {
    return storageAreaRoot(this.layout, storageArea)
  }

  markStatus(id: string, status: FileAssetStatus): void {
    this.database.transaction(connection => markAssetRow(connection, id, status))
  }

  writeSessionContent(content: SessionContentPlace & FileContent & Pick<NewAsset, 'mimeType' | 'replace'>): FileAsset {
    const { data, mimeType, replace } = content
    const asset = this.write({
      storageArea: 'content',
      relativePath: sessionContentPath(content),
      data,
      mimeType,
      replace,
    })
    this.database.transaction(connection => linkSessionContent(connection, content, asset.id))
    return asset
  }

  /** The same for a file of any size. */
  async importSessionContent(
    content: SessionContentPlace & { sourcePath: string; mimeType?: string },
  ): Promise<FileAsset> {
    const { sourcePath, mimeType } = content
    const relativePath = sessionContentPath(content)
    const asset = await this.importFileAsync({ storageArea: 'content', relativePath, sourcePath, mimeType })
    this.database.transaction(connection => linkSessionContent(connection, content, asset.id))
    return asset
  }

  readSessionContent(place: SessionContentPlace): Uint8Array | undefined {
    const id = this.database.read(connection => findSessionContent(connection, place))
    return id === undefined ? undefined : this.read(id)
  }

  /** Runs once at start-up, before anything else uses the files. */
  recoverPending(): FileAsset[] {
    return recoverPending(this.database, this.layout)
  }

  /** Puts the bytes of a delivery in place whose size and digest are already recorded; changes no row. */
  async materializePendingFromAsset(request: {
    assetId: string
    sourceAssetId: string
    expectedSha256: string
  }): Promise<CopyResult> {
    const asset = this.get(this.freeId(request.assetId))
    const source = this.get(request.sourceAssetId)
    return this.whileBusy(asset.id, () => {
      const place = resolveManagedPath(this.layout, asset.storageArea, asset.relativePath)
      return materializeDelivery(asset, source, place, request.expectedSha256)
    })
  }

  /** Gives nothing when something else has taken the place. */
  async projectToPath(request: {
    assetId: string
    destinationPath: string
    /** The hash of an earlier file there that may be replaced. */
    replacedSha256?: string
  }): Promise<CopyResult | undefined> {
    return projectToPath(this.get(request.assetId), request.destinationPath, request.replacedSha256)
  }

  removeUnfinishedCopy({ assetId, folder }: { assetId: string; folder: string }): void {
    removeUnfinishedCopy(folder, this.get(assetId))
  }

  isIntact(id: string): Promise<boolean> {
    return isIntact(this.get(id))
  }

  /** Takes the bytes of a lost or damaged file from one that has the same. */
  async restore(id: string, sourcePath: string): Promise<void> {
    const asset = this.get(this.freeId(id))
    await this.whileBusy(id, async () => {
      if (await isIntact(asset)) return
      await restoreContent(asset, resolveManagedPath(this.layout, asset.storageArea, asset.relativePath), sourcePath)
      if (!isReadable(asset)) this.markStatus(id, 'available')
    })
  }

  private claim({ storageArea, relativePath, mimeType, replace, id }: NewAsset): ClaimedWrite {
    const place = resolveManagedPath(this.layout, storageArea, relativePath)
    return this.database.transaction(connection => {
      const registered = findAssetRowAt(connection, place.storageArea, place.relativePath)
      if (registered && !replace) throw new Error(`File asset already exists: ${storageArea}/${place.relativePath}`)
      const assetId = this.freeId(registered?.id ?? id)
      const previous = registered ?? findAssetRow(connection, assetId)
      saveAssetRow(connection, assetId, place, { mimeType, status: 'pending' })
      return { id: assetId, place, pending: pendingPath(place, assetId), previous, isInPlace: false }
    })
  }

  private putInPlace(write: ClaimedWrite, digest: ContentDigest): FileAsset {
    const { id, place, pending } = write
    completePartialFile(pending)
    renameSync(pending, place.path)
    write.isInPlace = true
    this.database.transaction(connection => {
      const now = Date.now()
      if (!completeAssetRow(connection, id, digest, now)) throw new Error(`Pending file asset is missing: ${id}`)
      const { storageArea, relativePath } = place
      const payload = { fileAssetId: id, storageArea, relativePath, size: digest.size, sha256: digest.sha256 }
      insertOutbox(connection, 'file_asset.available', 'file_asset', id, payload, now)
    })
    return this.get(id)
  }

  /** Leaves everything as it was before the write, or says that there is no file. */
  private abandon({ id, pending, previous, isInPlace }: ClaimedWrite): void {
    // Once the file is in place the row stays pending, and the next start completes it.
    if (isInPlace) return
    try {
      removeTemporaryFiles(pending)
      this.database.transaction(connection => {
        if (previous && this.isInPlace(previous)) restoreAssetRow(connection, previous)
        else markAssetRow(connection, id, 'failed')
      })
    } catch {
      // The caller hears why the write failed; a disk too full even for this leaves the rest to the next start.
    }
  }

  private isInPlace({ storage_area, relative_path }: FileAssetRow): boolean {
    return isSafelyInPlace(resolveManagedPath(this.layout, storage_area, relative_path))
  }

  /** The given id or a new one, refused while that asset's file is being written. */
  private freeId(id: string = randomUUID()): string {
    const assetId = validateIdentifier('fileAssetId', id)
    if (this.busy.has(assetId)) throw new Error(`File asset is being written: ${assetId}`)
    return assetId
  }

  private async whileBusy<T>(id: string, work: () => Promise<T>): Promise<T> {
    this.busy.add(id)
    try {
      return await work()
    } finally {
      this.busy.delete(id)
    }
  }
}
