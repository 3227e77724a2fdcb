/*
 * Holds the SQL for the `file_assets` table and turns its rows into the assets the rest of the
 * program sees. Lookups hand back raw rows, and `toFileAsset` adds the absolute path and ISO
 * times. Saving a row comes first, completing or marking it follows, and a row read beforehand can
 * be put back when a replacement fails. No function here opens a transaction, so a caller whose
 * steps must hold together has to wrap them.
 */
import { join } from 'node:path'
import type { Connection } from '../database-runtime'
import type { AppStorageLayout } from '../storage-layout'
import type { ContentDigest } from './durable-files'
import { type ManagedPlace, type StorageArea, storageAreaRoot } from './managed-paths'

export type FileAssetStatus = 'pending' | 'available' | 'failed' | 'missing' | 'deleted' | 'staged' | 'external'

/** A file that the system keeps, as the rest of the program sees it. */
export interface FileAsset {
  id: string
  storageArea: StorageArea
  /** Below the area's folder, with forward slashes. */
  relativePath: string
  absolutePath: string
  mimeType: string | null
  /** 0 and an empty digest while the file is not complete. */
  size: number
  sha256: string
  status: FileAssetStatus
  createdAt: string
  updatedAt: string
}

/**
 * Property names equal the column names because `SELECT *` results are typed as this without
 * conversion. Times are milliseconds since 1970.
 */
export interface FileAssetRow {
  id: string
  storage_area: string
  relative_path: string
  mime_type: string | null
  size: number | null
  sha256: string | null
  status: FileAssetStatus
  created_at: number
  updated_at: number
}

/**
 * Splitting at the forward slashes lets `join` use the separator of the platform. An unknown size
 * turns into 0, so only the status tells an incomplete file from an empty one.
 */
export function toFileAsset(layout: AppStorageLayout, row: FileAssetRow): FileAsset {
  return {
    id: row.id,
    storageArea: row.storage_area as StorageArea,
    relativePath: row.relative_path,
    absolutePath: join(storageAreaRoot(layout, row.storage_area), ...row.relative_path.split('/')),
    mimeType: row.mime_type,
    size: row.size ?? 0,
    sha256: row.sha256 ?? '',
    status: row.status,
    createdAt: new Date(row.created_at).toISOString(),
    updatedAt: new Date(row.updated_at).toISOString(),
  }
}

export function findAssetRow(connection: Connection, id: string): FileAssetRow | undefined {
  return connection.prepare<[string], FileAssetRow>('SELECT * FROM file_assets WHERE id = ?').get(id)
}

/**
 * Compares the path exactly as stored, so it must come in already normalised. Rows of every status
 * match, deleted ones too.
 */
export function findAssetRowAt(connection: Connection, area: string, path: string): FileAssetRow | undefined {
  return connection
    .prepare<[string, string], FileAssetRow>('SELECT * FROM file_assets WHERE storage_area = ? AND relative_path = ?')
    .get(area, path)
}

/** Delivery rows are left out: publication completes them together with their artifact. */
export function interruptedAssetRows(connection: Connection): FileAssetRow[] {
  // The id settles the order of rows created in the same millisecond.
  return connection
    .prepare<[], FileAssetRow>(
      `SELECT * FROM file_assets WHERE status IN ('staged', 'pending') AND storage_area <> 'delivery'
       ORDER BY created_at, id`,
    )
    .all()
}

/** Registers the file, or gives the asset of this id its new place and state. */
export function saveAssetRow(
  connection: Connection,
  id: string,
  { storageArea, relativePath }: Pick<ManagedPlace, 'storageArea' | 'relativePath'>,
  state: { mimeType?: string; status: FileAssetStatus; digest?: ContentDigest },
): void {
  // One time serves both columns of a new row; on a conflict `created_at` is not in the update
  // list and keeps its value. Without a digest, size and hash become null even if the row had
  // them, so a replacement has to read the old row first.
  const now = Date.now()
  connection
    .prepare(
      `INSERT INTO file_assets
         (id, storage_area, relative_path, mime_type, size, sha256, status, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET
         storage_area = excluded.storage_area, relative_path = excluded.relative_path,
         mime_type = excluded.mime_type, size = excluded.size, sha256 = excluded.sha256,
         status = excluded.status, updated_at = excluded.updated_at`,
    )
    .run(
      id,
      storageArea,
      relativePath,
      state.mimeType?.trim() || null,
      state.digest?.size ?? null,
      state.digest?.sha256 ?? null,
      state.status,
      now,
      now,
    )
}

/** Puts back what stood in the row before a replacement that failed. */
export function restoreAssetRow(connection: Connection, row: FileAssetRow): void {
  // The named parameters come from the row's own properties. The old `updated_at` returns as well.
  connection
    .prepare(
      `UPDATE file_assets SET storage_area = @storage_area, relative_path = @relative_path, mime_type = @mime_type,
         size = @size, sha256 = @sha256, status = @status, updated_at = @updated_at WHERE id = @id`,
    )
    .run(row)
}

/** Whether the asset was still waiting for its file. */
export function completeAssetRow(connection: Connection, id: string, digest: ContentDigest, now: number): boolean {
  // Check and change are one statement: a second completion matches no row, leaves the digest
  // alone and gives false.
  const { changes } = connection
    .prepare(
      `UPDATE file_assets SET size = ?, sha256 = ?, status = 'available', updated_at = ?
       WHERE id = ? AND status IN ('staged', 'pending')`,
    )
    .run(digest.size, digest.sha256, now, id)
  return changes > 0
}

export function markAssetRow(connection: Connection, id: string, status: FileAssetStatus): void {
  // Size and digest stay, so a deleted row still tells what the file held.
  connection.prepare('UPDATE file_assets SET status = ?, updated_at = ? WHERE id = ?').run(status, Date.now(), id)
}
