/*
 * Keeps a partner's materials as database rows, each tied to a file held by the file service.
 * Adding brings the file in before the row is written, and deleting marks the row before the file
 * is given up, so an available row is not written ahead of its file. Single reads and lists share
 * one join that sees only available rows of this workspace. The metadata passes the same schema
 * when written and when read, so its defaults hold for old rows too.
 */
import { randomUUID } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import type {
  MaterialDetails,
  MaterialImportResult,
  MaterialType,
  NewMaterial,
  WorkspaceMaterialAsset,
  WorkspaceMaterialLibraryState,
  WorkspaceMaterialList,
  WorkspaceMaterialQuery,
} from '../../../common/partners/material'
import { materialSourceLabel } from '../../../common/partners/material-source'
import { uniqueStrings } from '../../../common/unique-strings'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { storageId } from '../profile/partner-secrets'
import {
  expandMaterialPath,
  extensionOf,
  inferMimeType,
  inferWorkspaceMaterialType,
  materialFileName,
} from './material-files'

const DEFAULT_LIMIT = 200
const MAX_LIMIT = 500

/**
 * An entry that is no text becomes an empty one instead of spoiling the whole list, and anything
 * but a list becomes an empty list. So ["a", 3] reaches uniqueStrings as ["a", ""].
 */
const textList = z
  .array(z.string().catch(''))
  .catch([])
  .transform(texts => uniqueStrings(texts))
/**
 * A value of the wrong kind is dropped, so it does not make the surrounding object fail.
 */
const optionalText = z.string().optional().catch(undefined)

/** Pages and old rows may hold anything. */
const metadataSchema = z.object({
  source: z.string().catch('unknown'),
  usage: z.string().catch('reference'),
  tags: textList,
  productRefs: textList,
  projectRefs: textList,
  licenseStatus: z.string().catch('unknown'),
  analysisStatus: z.string().catch('none'),
  originalFileName: optionalText,
  origin: z
    .looseObject({ sessionId: optionalText, artifactId: optionalText, path: optionalText, relativePath: optionalText })
    .optional()
    .catch(undefined),
})

/**
 * The last three fields come from the joined file record, the others from the material's own row.
 */
interface MaterialRow {
  id: string
  title: string
  material_type: MaterialType
  file_asset_id: string
  metadata_json: string
  created_at: number
  updated_at: number
  relative_path: string
  mime_type: string | null
  size: number | null
}

const READABLE = `
  SELECT material.*, file.relative_path, file.mime_type, file.size
  FROM workspace_material_assets AS material JOIN file_assets AS file ON file.id = material.file_asset_id
  WHERE material.workspace_id = @workspaceId AND material.status = 'available'`

/**
 * Repeats the schema's default, so that a filter for "unknown" also finds rows that name no
 * source.
 */
const SOURCE = `coalesce(metadata_json ->> '$.source', 'unknown')`
/**
 * Starts at FROM so that each use picks its own columns. In the search below a material must have
 * all wanted tags: with "a" and "b" wanted, one that has only "a" is left out, and an empty list
 * leaves out none.
 */
const TAGS = `FROM json_each(metadata_json, '$.tags') WHERE type = 'text'`
/** The words are looked for in everything that a person sees of a material. */
const MATCHING_IDS = `
  SELECT id FROM workspace_material_assets WHERE workspace_id = @workspaceId AND status = 'available'
    AND (@types IS NULL OR material_type IN (SELECT value FROM json_each(@types)))
    AND (@source IS NULL OR ${SOURCE} = @source)
    AND NOT EXISTS (
      SELECT 1 FROM json_each(@tags) AS wanted WHERE wanted.value NOT IN (SELECT trim(value) ${TAGS}))
    AND (@words = '' OR instr(seen_words(title,
      coalesce(metadata_json ->> '$.originalFileName', (SELECT relative_path FROM file_assets WHERE id = file_asset_id)),
      material_type, ${SOURCE}, coalesce(metadata_json ->> '$.usage', 'reference'),
      (SELECT group_concat(trim(value), ' ') ${TAGS})), @words))
  ORDER BY updated_at DESC, id`

/** SQLite's own lower() knows English letters only. */
const seenWords = (title: string, file: string, type: string, source: string, usage: string, tags: string | null) =>
  [title, file, type, source, materialSourceLabel(source), usage, tags ?? ''].join(' ').toLowerCase()

/** The materials of one partner: a row and a copy of its own for each. */
export class WorkspaceMaterialLibraryStore {
  /**
   * The workspace id limits the queries and places the files, while the code is only passed on
   * into the results.
   */
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly workspaceId: string,
    private readonly wkpCode: string,
  ) {}

  getState(): WorkspaceMaterialLibraryState {
    const summary = this.database.read(connection =>
      connection
        .prepare<[string], { count: number; newest: number | null }>(
          `SELECT COUNT(*) AS count, MAX(updated_at) AS newest FROM workspace_material_assets
           WHERE workspace_id = ? AND status = 'available'`,
        )
        .get(this.workspaceId),
    )
    // Over no rows MAX gives null, so an empty library has a count of 0 and no updatedAt.
    const { count = 0, newest = null } = summary ?? {}
    return { enabled: true, assetCount: count, ...(newest !== null && { updatedAt: isoTime(newest) }) }
  }

  /** The newest first. The count is that of all matches, whatever the limit. */
  list(query: WorkspaceMaterialQuery): WorkspaceMaterialList {
    // Null switches a filter off. An empty list of types is turned into null as well, since as a
    // list it would match nothing. The words are put in lower case because seen_words answers in
    // lower case: " Logo " looks for "logo".
    const wanted = {
      workspaceId: this.workspaceId,
      words: query.query?.trim().toLowerCase() ?? '',
      types: query.types?.length ? JSON.stringify(query.types) : null,
      source: query.source || null,
      tags: JSON.stringify(query.tags ?? []),
    }
    // One transaction for both steps, so that the rows belong to the same state as the ids.
    const { assetCount, rows } = this.database.readTransaction(connection => {
      // Has to come before the search is prepared, because SQLite looks up function names while
      // preparing.
      connection.function('seen_words', { deterministic: true }, seenWords)
      const ids = connection.prepare<object, string>(MATCHING_IDS).pluck().all(wanted)
      const read = connection.prepare<object, MaterialRow>(`${READABLE} AND material.id = @id`)
      const { workspaceId } = this
      // The count is taken before the cut: 700 matches with a limit of 500 give a count of 700 and
      // 500 rows. Reading id by id keeps the order of the search.
      return { assetCount: ids.length, rows: ids.slice(0, limitOf(query)).flatMap(id => read.all({ workspaceId, id })) }
    })
    const assets = rows.map(row => this.toMaterial(row))
    // The first asset is the newest, so its time stands for the list. Without a match the field is
    // missing.
    return { enabled: true, assetCount, ...(assets[0] && { updatedAt: assets[0].updatedAt }), assets }
  }

  get(id: string): WorkspaceMaterialAsset | null {
    const row = this.findRow(id)
    return row ? this.toMaterial(row) : null
  }

  async addFromPath({ sourcePath = '', title, ...details }: NewMaterial): Promise<WorkspaceMaterialAsset> {
    // An empty path resolves to the working directory, which is no file and is refused below.
    const path = resolve(sourcePath)
    const stats = await stat(path).catch(() => undefined)
    if (!stats?.isFile()) throw new Error('素材文件不存在或不是本地文件')
    // One moment serves the id and both times, so a new material has equal createdAt and
    // updatedAt.
    const now = Date.now()
    const id = `material-${now.toString(36)}-${randomUUID().slice(0, 8)}`
    const name = materialFileName(path)
    const type = inferWorkspaceMaterialType(path)
    // The source is filled in before parsing, as the schema would make a missing one "unknown".
    // The cleaned file name comes last and so wins over one given in the details.
    const metadata = metadataSchema.parse({ ...details, source: details.source ?? 'local', originalFileName: name })
    // The folder is named by the new id, so two files of the same name do not meet. Only the
    // ending of the name is kept: "Logo.SVG" is stored as original.svg. A link is resolved first,
    // so the service gets the path of the file behind it.
    const file = await this.files.importFileAsync({
      sourcePath: await realpath(path),
      storageArea: 'content',
      relativePath: `workspaces/${storageId(this.workspaceId)}/materials/assets/${id}/original${extensionOf(name)}`,
      mimeType: inferMimeType(path),
    })
    // Shaped like a row that has been read, so the same object serves the insert and, with the
    // file's fields added, the answer.
    const row = {
      id,
      title: title?.trim() || name,
      material_type: type,
      file_asset_id: file.id,
      metadata_json: JSON.stringify(metadata),
      created_at: now,
      updated_at: now,
    }
    // Comes after the import because the row needs the file's id. An image is its own thumbnail,
    // other types have none.
    this.database.transaction(connection =>
      connection
        .prepare(
          `INSERT INTO workspace_material_assets (id, workspace_id, title, material_type, status, file_asset_id,
             thumbnail_asset_id, metadata_json, created_at, updated_at)
           VALUES (@id, @workspaceId, @title, @material_type, 'available', @file_asset_id,
             @thumbnail, @metadata_json, @created_at, @updated_at)`,
        )
        .run({ ...row, workspaceId: this.workspaceId, thumbnail: type === 'image' ? file.id : null }),
    )
    return this.toMaterial({ ...row, relative_path: file.relativePath, mime_type: file.mimeType, size: file.size })
  }

  /** Files and folders. What fails is named, and the rest goes on. */
  async importFiles(chosenPaths: readonly string[], details: MaterialDetails): Promise<MaterialImportResult> {
    const result: MaterialImportResult = { imported: [], failed: [] }
    // Takes the path first and gives back a handler for catch. The handler answers undefined,
    // which is why a failed folder needs the empty list below and a failed file the check before
    // the push.
    const failed = (path: string) => (error: unknown) => void result.failed.push({ path, reason: errorText(error) })
    for (const chosenPath of chosenPaths) {
      for (const file of (await expandMaterialPath(chosenPath).catch(failed(chosenPath))) ?? []) {
        // A file found in a folder adds its place to the origin: from /a/shop, the file
        // /a/shop/x/1.png gets the relative path x/1.png. These two fields replace any that the
        // details brought.
        const origin = file.relativePath ? { ...details.origin, ...file } : details.origin
        const material = await this.addFromPath({ ...details, origin, sourcePath: file.path }).catch(failed(file.path))
        if (material) result.imported.push(material)
      }
    }
    return result
  }

  /** The material as it was, or null when there is none. */
  delete(id: string): WorkspaceMaterialAsset | null {
    // Read before the update, because the join no longer finds a row once it is marked as deleted.
    // A second deletion of the same id therefore gives null.
    const row = this.findRow(id)
    if (!row) return null
    this.database.transaction(connection =>
      connection
        .prepare(`UPDATE workspace_material_assets SET status = 'deleted', updated_at = ? WHERE id = ?`)
        .run(Date.now(), row.id),
    )
    // Only after the row is marked, so that no list still offers a material whose file is being
    // given up.
    this.files.delete(row.file_asset_id)
    return this.toMaterial(row)
  }

  /**
   * The workspace is part of the condition, so the id of another partner's material finds nothing.
   */
  private findRow(id: string): MaterialRow | undefined {
    return this.database.read(connection =>
      connection
        .prepare<object, MaterialRow>(`${READABLE} AND material.id = @id`)
        .get({ workspaceId: this.workspaceId, id: id.trim() }),
    )
  }

  /**
   * The stored metadata is parsed anew for each answer, so callers get complete fields whatever an
   * old row lacks. Without an original name, that of the stored file is used. An unknown MIME type
   * is left out, whereas an unknown size becomes 0.
   */
  private toMaterial(row: MaterialRow): WorkspaceMaterialAsset {
    const metadata = metadataSchema.parse(JSON.parse(row.metadata_json))
    const libraryPath = join(this.files.rootFor('content'), row.relative_path)
    return {
      id: row.id,
      wkpCode: this.wkpCode,
      title: row.title,
      type: row.material_type,
      ...metadata,
      originalFileName: metadata.originalFileName ?? basename(libraryPath),
      libraryPath,
      libraryRelativePath: row.relative_path,
      ...(row.material_type === 'image' && { thumbnailPath: libraryPath }),
      ...(row.mime_type !== null && { mimeType: row.mime_type }),
      sizeBytes: row.size ?? 0,
      createdAt: isoTime(row.created_at),
      updatedAt: isoTime(row.updated_at),
    }
  }
}

const isoTime = (milliseconds: number): string => new Date(milliseconds).toISOString()

/**
 * Fractions are cut and the result is held between 1 and 500: 12.9 gives 12, 0 gives 1 and 9000
 * gives 500. A missing limit, NaN or Infinity gives 200.
 */
const limitOf = ({ limit }: WorkspaceMaterialQuery): number =>
  limit !== undefined && Number.isFinite(limit) ? Math.min(MAX_LIMIT, Math.max(1, Math.floor(limit))) : DEFAULT_LIMIT
