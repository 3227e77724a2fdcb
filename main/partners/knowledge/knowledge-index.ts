/*
 * Keeps the rows of workspace_knowledge_assets in step with a partner's knowledge files, and
 * builds the lists from those rows. A refresh asks the knowledge thread what has changed,
 * registers changed files as assets, compares the records with the stored rows, then saves and
 * deletes. The listing and row count remembered at its end decide whether the next refresh can go
 * by changes or must compare everything. Writes go in slices with pauses between, so a failure can
 * leave some of them done; the next refresh catches up.
 */
import { typeAmong } from '../../../common/file-kinds'
import type { KnowledgeFileEntry, KnowledgeFilesView, KnowledgeSourceSummary } from '../../../common/knowledge/records'
import { isoTime } from '../../knowledge/authored-rows'
import { type Batches, FILE_CLOCK_TICK_MS, type KnowledgeIndexRecord } from '../../knowledge/index-records'
import { callKnowledgeThread, inKnowledgeLine } from '../../knowledge/knowledge-base'
import type { KnowledgeFile } from '../../knowledge/source-files'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { canBeManaged } from '../../store/file-assets/managed-paths'
import { timeSlices } from '../../store/time-slices'
import { parseColumn } from '../profile/profile-rows'
import type { KnowledgePartner } from './knowledge-partner'

const registeredType = typeAmong('csv json md pdf txt')
const ROWS_AT_ONCE = 100
/** Registering a file takes several statements. */
const ASSETS_AT_ONCE = 20
/**
 * Shared by the count and the id list, so that both cover the same rows. Rows of kind 'import'
 * stay outside, because a full comparison deletes each listed id that has no record.
 */
const ROWS_OF_LISTING = `FROM workspace_knowledge_assets
  WHERE workspace_id = ? AND asset_kind IN ('raw', 'wiki', 'source')`

/**
 * Fields carry the column names, since saveRows binds them as @ parameters and readRows takes them
 * straight from its SELECT.
 */
interface IndexRow {
  id: string
  asset_kind: string
  title: string
  status: string
  file_asset_id: string | null
  metadata_json: string
  updated_at: number
}

/** The database's mirror of a partner's knowledge files and sources. Lists read this, never the files. */
export class KnowledgeIndex {
  /** The listing that the rows of a workspace follow, and how many they are. */
  private readonly stored = new Map<string, { listing: string; rows: unknown }>()

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
  ) {}

  /** Runs after each change, so it looks only at what has changed since its last run, and writes rows that differ. */
  refresh({ root, workspaceId }: KnowledgePartner): Promise<void> {
    return inKnowledgeLine(root, async () => {
      const stored = this.stored.get(workspaceId)
      // The rows of a partner that was removed have gone with it.
      const isThere = stored?.rows === this.countRows(workspaceId)
      // Without a listing to start from, everything is compared. If 40 rows were remembered and
      // the table now holds 0, changes alone would not bring the lost rows back.
      const { listing, files, records, goneIds } = await callKnowledgeThread(
        'listKnowledgeIndexChanges',
        root,
        workspaceId,
        isThere ? stored?.listing : undefined,
      )
      const findAsset = await this.registerFiles(root, workspaceId, files)
      // Title, status and time all follow from the metadata.
      const findSame = this.database.read(connection =>
        connection
          .prepare('SELECT 1 FROM workspace_knowledge_assets WHERE id = ? AND metadata_json = ? AND file_asset_id IS ?')
          .pluck(),
      )
      // With no goneIds, every listed id is a suspect until its record arrives and clears it. What
      // is left at the end gets deleted.
      const gone = new Set(goneIds ?? this.listIds(workspaceId))
      const changed: IndexRow[] = []
      await forEachIn(records, record => {
        const row = toRow(record, findAsset)
        // IS in the query matches null with null, so an unchanged row without an asset is not
        // written again.
        if (!findSame.get(row.id, row.metadata_json, row.file_asset_id)) changed.push(row)
        gone.delete(row.id)
      })
      await inSlices(changed, rows => this.saveRows(workspaceId, rows))
      await inSlices([...gone], ids => this.deleteRows(ids))
      // Remembered last: if a step above throws, the old listing stays and the next run meets the
      // same changes again.
      this.stored.set(workspaceId, { listing, rows: this.countRows(workspaceId) })
    })
  }

  async readKnowledgeFiles(workspaceId: string): Promise<KnowledgeFilesView> {
    const rows = (await this.readRows(workspaceId)).filter(({ status }) => status !== 'deleted')
    // Newest first, with the id settling equal times. The three lists keep this order, and rows[0]
    // gives updatedAt.
    rows.sort((one, other) => other.updated_at - one.updated_at || (one.id < other.id ? -1 : 1))
    async function listOf<Entry>(kind: KnowledgeIndexRecord['kind'], label: string): Promise<Entry[]> {
      const entries: Entry[] = []
      await inSlices(
        rows.filter(({ asset_kind }) => asset_kind === kind),
        // Only the refresh writes these rows.
        slice => entries.push(...slice.map(row => parseColumn(label, row.metadata_json) as Entry)),
      )
      return entries
    }
    const rawFiles = await listOf<KnowledgeFileEntry>('raw', 'knowledge raw file')
    const wikiFiles = await listOf<KnowledgeFileEntry>('wiki', 'knowledge wiki file')
    const sources = await listOf<KnowledgeSourceSummary>('source', 'knowledge source')
    return {
      rawFiles,
      wikiFiles,
      sources,
      sourceCount: sources.length,
      rawFileCount: rawFiles.length,
      wikiPageCount: wikiFiles.length,
      ...(rows[0] && { updatedAt: isoTime(rows[0].updated_at) }),
    }
  }

  private countRows(workspaceId: string): unknown {
    return this.database.read(connection =>
      connection.prepare(`SELECT count(*) ${ROWS_OF_LISTING}`).pluck().get(workspaceId),
    )
  }

  private listIds(workspaceId: string): string[] {
    return this.database.read(connection =>
      connection.prepare<[string], string>(`SELECT id ${ROWS_OF_LISTING}`).pluck().all(workspaceId),
    )
  }

  /** Gives what finds the id of a file's asset by its path. */
  private async registerFiles(root: string, workspaceId: string, files: Batches<KnowledgeFile>) {
    // Lookup and registration must use the same place, such as workspaces/W1/knowledge/raw/a.txt,
    // or a file would not be found again.
    const placeOf = (path: string) => `workspaces/${workspaceId}/${path}`
    const assetIds = new Map<string, string>()
    const changed: string[] = []
    const find = this.database.read(connection =>
      connection.prepare<[string], { id: string; size: number | null; updated_at: number }>(
        `SELECT id, size, updated_at FROM file_assets
         WHERE storage_area = 'content' AND relative_path = ? AND status = 'available'`,
      ),
    )
    await forEachIn(files, ({ path, size, changedAt }) => {
      const asset = find.get(placeOf(path))
      // Equal size is not enough, as an edit can keep the length. The asset must also be newer
      // than the change by more than a clock tick: for a change at 5000 and a tick of T, an asset
      // time of exactly 5000 + T still means a new digest.
      if (asset?.size === size && changedAt + FILE_CLOCK_TICK_MS < asset.updated_at) assetIds.set(path, asset.id)
      // A file called "aux.md" is listed without an asset. Its name must not fail every refresh from then on.
      else if (canBeManaged(path)) changed.push(path)
    })
    await inSlices(
      await callKnowledgeThread('digestKnowledgeFiles', root, changed),
      slice =>
        this.database.transaction(() => {
          for (const { path, digest } of slice) {
            const place = { relativePath: placeOf(path), mimeType: registeredType(path) }
            assetIds.set(path, this.files.registerDigested({ storageArea: 'content', ...place }, digest))
          }
        }),
      ASSETS_AT_ONCE,
    )
    // A record can name files that were not among those handed over, so paths missing from the map
    // are looked up in the table.
    return (path: string) => assetIds.get(path) ?? find.get(placeOf(path))?.id
  }

  private async readRows(workspaceId: string): Promise<IndexRow[]> {
    const rows: IndexRow[] = []
    // Collects the rowids in one read, then the rows in slices. A row deleted in between is simply
    // missing from the result.
    const places = this.database.read(connection =>
      connection
        .prepare('SELECT rowid FROM workspace_knowledge_assets WHERE workspace_id = ?')
        .pluck()
        .all(workspaceId),
    )
    await inSlices(places, slice =>
      this.database.read(connection => {
        // CROSS JOIN makes SQLite start from the places and reach each row by its rowid. The
        // workspace is checked again because a freed rowid can pass to another row between slices.
        // The id needs its prefix, as json_each has an id column too.
        const select = connection.prepare<[string, string], IndexRow>(
          `SELECT row.id, asset_kind, title, status, file_asset_id, metadata_json, updated_at
           FROM json_each(?) AS place CROSS JOIN workspace_knowledge_assets AS row ON row.rowid = place.value
           WHERE workspace_id = ?`,
        )
        rows.push(...select.all(JSON.stringify(slice), workspaceId))
      }),
    )
    return rows
  }

  private saveRows(workspaceId: string, rows: readonly IndexRow[]): void {
    this.database.transaction(connection => {
      // On conflict, created_at, kind and workspace stay as first written. The plain ? take
      // workspaceId and Date.now(), in that order.
      const save = connection.prepare(
        `INSERT INTO workspace_knowledge_assets
           (id, workspace_id, asset_kind, title, status, file_asset_id, metadata_json, created_at, updated_at)
         VALUES (@id, ?, @asset_kind, @title, @status, @file_asset_id, @metadata_json, ?, @updated_at)
         ON CONFLICT (id) DO UPDATE SET title = excluded.title, status = excluded.status,
           file_asset_id = excluded.file_asset_id, metadata_json = excluded.metadata_json,
           updated_at = excluded.updated_at`,
      )
      for (const row of rows) save.run(workspaceId, Date.now(), row)
    })
  }

  private deleteRows(ids: readonly string[]): void {
    this.database.transaction(connection => {
      const remove = connection.prepare('DELETE FROM workspace_knowledge_assets WHERE id = ?')
      for (const id of ids) remove.run(id)
    })
  }
}

/**
 * The work must be synchronous: its result is not awaited, so a promise would not hold back the
 * next slice. 250 rows go as 100, 100 and 50.
 */
async function inSlices<Item>(
  items: readonly Item[],
  work: (slice: Item[]) => unknown,
  size = ROWS_AT_ONCE,
): Promise<void> {
  const pause = timeSlices()
  for (let start = 0; start < items.length; start += size) {
    work(items.slice(start, start + size))
    await pause()
  }
}

/**
 * Each batch has to be a complete JSON array in UTF-8, since it is decoded and parsed by itself.
 */
async function forEachIn<Entry>(batches: Batches<Entry>, work: (entry: Entry) => void): Promise<void> {
  const pause = timeSlices()
  const decoder = new TextDecoder()
  for (const batch of batches) {
    for (const entry of JSON.parse(decoder.decode(batch)) as Entry[]) work(entry)
    await pause()
  }
}

/**
 * The first path with an asset gives file_asset_id: with paths A and B and an asset for B alone,
 * it is B's. Null means that none has one.
 */
const toRow = (record: KnowledgeIndexRecord, findAsset: (path: string) => string | undefined): IndexRow => ({
  id: record.id,
  asset_kind: record.kind,
  title: record.title,
  status: record.status,
  file_asset_id: record.paths.map(findAsset).find(Boolean) ?? null,
  metadata_json: record.metadata,
  updated_at: record.updatedAt,
})
