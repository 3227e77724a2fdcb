/*
 * Keeps the folders and documents of one workspace: rows in SQLite, and each document's content as
 * a JSON file that its row names by asset id. A save writes a new content file, points the row at
 * it and only then deletes the earlier file. Methods that change something read the result back
 * from the database, so callers get what was really stored. A document starts as a draft, becomes
 * synced once its publication is recorded here, and turns dirty when a later save differs from
 * what was published.
 */
import { randomUUID } from 'node:crypto'
import { isRecord } from '../../common/is-record'
import type {
  KnowledgeDocument,
  KnowledgeDocumentInput,
  KnowledgeDocumentPatch,
  KnowledgeFolder,
  KnowledgeFolderInput,
  KnowledgeFolderPatch,
  KnowledgeLibraryView,
} from '../../common/knowledge/records'
import type { DatabaseRuntime } from '../store/database-runtime'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import { hasPublishedAuthoredKnowledgeDocument } from './authored-names'
import type { KnowledgePublication } from './authored-publication'
import {
  AUTHORED_LIMITS,
  type DocumentRow,
  documentSummaryFromRow,
  type FolderRow,
  folderFromRow,
  isoTime,
  labellingColumns,
  parseStoredJson,
} from './authored-rows'
import { contentHash } from './base/identifiers'
import { givenLabelling, normalizeLabelling, normalizeTagValue } from './base/metadata'

const FOLDERS = 'workspace_knowledge_folders'
const DOCUMENTS = 'workspace_knowledge_documents'
/**
 * Part of the condition of each statement that reads, changes or deletes rows, so an id from
 * another workspace is simply not found.
 */
const OWN = 'workspace_id = @workspaceId'

type Content = Pick<KnowledgeDocument, 'contentJson' | 'contentMarkdown'>

const EMPTY_TEXT = { type: 'doc', content: [] }

/**
 * The fallback is used when normalizing yields `null` or `undefined`: a fixed name for something
 * new, the present name in an update.
 */
const normalizeText = (value: unknown, fallback: string): string => normalizeTagValue(value, Infinity) ?? fallback

/**
 * `NaN` and infinite numbers count as not given, just like `undefined`, while 0 and negative
 * numbers are taken.
 */
const orderOr = (order: number | undefined, fallback: number) => (Number.isFinite(order) ? order : fallback)

/** The folders and documents that a user writes for one partner. The id must be safe as a folder's name. */
export class WorkspaceKnowledgeAuthoredStore {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly workspaceId: string,
  ) {}

  list(): Pick<KnowledgeLibraryView, 'folders' | 'documents' | 'updatedAt'> {
    // SQLite sorts NULL first, so the top level leads. The id settles the order of rows with equal
    // positions.
    const folders = this.rows<FolderRow>(`SELECT * FROM ${FOLDERS} WHERE ${OWN} ORDER BY parent_id, position, id`)
    const documents = this.rows<DocumentRow>(`SELECT * FROM ${DOCUMENTS} WHERE ${OWN} ORDER BY folder_id, position, id`)
    // Stays 0 when there are no rows at all, and `updatedAt` is then left out instead of naming
    // the year 1970.
    const newest = [...folders, ...documents].reduce((time, row) => Math.max(time, row.updated_at), 0)
    return {
      folders: folders.map(folderFromRow),
      documents: documents.map(documentSummaryFromRow),
      ...(newest > 0 && { updatedAt: isoTime(newest) }),
    }
  }

  createFolder({ name, parentId }: KnowledgeFolderInput): KnowledgeFolder {
    const [id, parent, now] = [`kbf_${randomUUID()}`, this.placeFor(parentId), Date.now()]
    this.run(
      `INSERT INTO ${FOLDERS} (workspace_id, id, name, parent_id, position, created_at, updated_at)
       VALUES (@workspaceId, ?, ?, ?, ?, ?, ?)`,
      [id, normalizeText(name, '未命名文件夹'), parent, this.nextPosition(FOLDERS, 'parent_id', parent), now, now],
    )
    return this.requireFolder(id)
  }

  updateFolder(folderId: string, { name, parentId, order }: KnowledgeFolderPatch): KnowledgeFolder {
    const folder = this.requireFolder(folderId)
    // `undefined` keeps the parent, while `null` moves the folder to the top. A move without an
    // order keeps the old position number, even among new siblings.
    const parent = parentId === undefined ? folder.parentId : this.placeFor(parentId)
    if (parent === folderId) throw new Error('文件夹不能移动到自身下面')
    // Walks from the new parent up to the top. With A over B over C, moving A below C visits C,
    // then B, then meets A and is refused. Without this check the three would form a ring cut off
    // from the top, and a later walk through it might never end.
    for (let above = parent; above !== null; above = this.requireFolder(above).parentId) {
      if (above === folderId) throw new Error('文件夹不能移动到自己的子文件夹下面')
    }
    // `updated_at` grows with every update, even within one millisecond or after the clock was set
    // back: a stored 1000 and a present time of 1000 give 1001.
    this.run(
      `UPDATE ${FOLDERS} SET name = ?, parent_id = ?, position = ?, updated_at = MAX(?, updated_at + 1)
       WHERE ${OWN} AND id = ?`,
      [normalizeText(name, folder.name), parent, orderOr(order, folder.order), Date.now(), folderId],
    )
    return this.requireFolder(folderId)
  }

  deleteFolder(folderId: string): KnowledgeFolder {
    const folder = this.requireFolder(folderId)
    // One row is enough to refuse. Only an empty folder is deleted, so no row is left pointing to
    // a parent that is gone.
    const holds = (table: string, column: string) =>
      this.rows(`SELECT 1 FROM ${table} WHERE ${OWN} AND ${column} = ? LIMIT 1`, folderId).length > 0
    if (holds(FOLDERS, 'parent_id')) throw new Error('请先移动或删除子文件夹')
    if (holds(DOCUMENTS, 'folder_id')) throw new Error('请先移动或删除文件夹内的文档')
    this.run(`DELETE FROM ${FOLDERS} WHERE ${OWN} AND id = ?`, [folderId])
    return folder
  }

  /** The editor makes its own form from the Markdown when the document is opened. */
  createDocument(
    input: KnowledgeDocumentInput,
    { id = `kbd_${randomUUID()}`, contentMarkdown = '' } = {},
  ): KnowledgeDocument {
    const [folder, now] = [this.placeFor(input.folderId), Date.now()]
    const place = [folder, this.nextPosition(DOCUMENTS, 'folder_id', folder)]
    const labelling = labellingColumns(normalizeLabelling(input, AUTHORED_LIMITS))
    // The row is inserted from within the callback because it needs the asset id, which exists
    // only once the content file is written.
    this.withContent(id, { contentJson: EMPTY_TEXT, contentMarkdown }, assetId =>
      this.run(
        `INSERT INTO ${DOCUMENTS} (workspace_id, status, id, title, folder_id, position, labels_json, tags_json,
           keywords_json, permission_tags_json, content_asset_id, created_at, updated_at)
         VALUES (@workspaceId, 'draft', ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [id, normalizeText(input.title, '未命名文档'), ...place, ...labelling, assetId, now, now],
      ),
    )
    return this.getDocument(id)
  }

  getDocument(docId: string): KnowledgeDocument {
    const row = this.requireDocumentRow(docId)
    const text = Buffer.from(this.files.read(row.content_asset_id)).toString()
    const content = parseStoredJson(`authored knowledge content:${docId}`, text)
    // `contentJson` is not checked and goes out as stored. Anything but schema version 1 with a
    // Markdown string is refused, so a save, which reads the document first, can't overwrite
    // content it didn't understand.
    if (!isRecord(content) || content.schemaVersion !== 1 || typeof content.contentMarkdown !== 'string') {
      throw new Error(`Invalid authored knowledge content: ${docId}`)
    }
    return {
      ...documentSummaryFromRow(row),
      contentJson: content.contentJson,
      contentMarkdown: content.contentMarkdown,
    }
  }

  /** What the patch leaves out stays as it is. */
  saveDocument(docId: string, patch: KnowledgeDocumentPatch): KnowledgeDocument {
    const current = this.getDocument(docId)
    // Compares the exact ISO string the caller last saw, which works because each update raises
    // `updated_at`. Without a `baseUpdatedAt` the save goes ahead unchecked.
    if (patch.baseUpdatedAt && patch.baseUpdatedAt !== current.updatedAt) throw new Error('文档已在别处修改')
    // An empty Markdown string replaces the text, since only the type is tested, whereas a
    // `contentJson` of `null` keeps the present one.
    const next = {
      ...current,
      title: normalizeText(patch.title, current.title),
      ...normalizeLabelling({ ...current, ...givenLabelling(patch) }, AUTHORED_LIMITS),
      contentJson: patch.contentJson ?? current.contentJson,
      contentMarkdown: typeof patch.contentMarkdown === 'string' ? patch.contentMarkdown : current.contentMarkdown,
    }
    const folder = patch.folderId === undefined ? current.folderId : this.placeFor(patch.folderId)
    const place = [folder, orderOr(patch.order, current.order)]
    // Has to be read before the update, after which the row names the new file.
    const earlierContent = this.requireDocumentRow(docId).content_asset_id
    this.withContent(docId, next, assetId =>
      this.run(
        `UPDATE ${DOCUMENTS} SET title = ?, folder_id = ?, position = ?, status = ?, labels_json = ?, tags_json = ?,
           keywords_json = ?, permission_tags_json = ?, content_asset_id = ?, updated_at = MAX(?, updated_at + 1)
         WHERE ${OWN} AND id = ?`,
        [next.title, ...place, nextSavedStatus(current, next), ...labellingColumns(next), assetId, Date.now(), docId],
      ),
    )
    // Comes last, so a failed update leaves the row with its earlier content still in place.
    this.files.delete(earlierContent)
    return this.getDocument(docId)
  }

  markDocumentSynced(docId: string, publication: KnowledgePublication): KnowledgeDocument {
    const { publishedSourceId, publishedPageId, publishedWikiPath, contentHash: hash, syncedAt } = publication
    // `Date.parse` gives `NaN` for text it can't read, and that must not reach the time columns.
    const time = Date.parse(syncedAt)
    if (Number.isNaN(time)) throw new Error('无效的知识同步时间')
    // This raises `updated_at` as well, so a `baseUpdatedAt` from before the publication no longer
    // matches. For an unknown id the update changes nothing, and the read below throws.
    this.run(
      `UPDATE ${DOCUMENTS} SET status = 'synced', published_source_id = ?, published_page_id = ?,
         published_wiki_path = ?, content_hash = ?, last_synced_at = ?, updated_at = MAX(?, updated_at + 1)
       WHERE ${OWN} AND id = ?`,
      [publishedSourceId, publishedPageId, publishedWikiPath, hash, time, time, docId],
    )
    return this.getDocument(docId)
  }

  /** Also of a document whose content can't be read any more, so that it can be deleted. */
  getDocumentSummary = (docId: string) => documentSummaryFromRow(this.requireDocumentRow(docId))

  deleteDocument(docId: string): void {
    const row = this.requireDocumentRow(docId)
    // The row goes first: if that fails, its content is still there. A published page is not
    // touched here.
    this.run(`DELETE FROM ${DOCUMENTS} WHERE ${OWN} AND id = ?`, [docId])
    this.files.delete(row.content_asset_id)
  }

  /** The file comes first and under a new name: a row never names content that isn't there. */
  private withContent(docId: string, { contentJson, contentMarkdown }: Content, saveRow: (assetId: string) => void) {
    const { id } = this.files.write({
      storageArea: 'content',
      relativePath: `workspaces/${this.workspaceId}/knowledge/authored/${docId}/${randomUUID()}.json`,
      mimeType: 'application/json',
      data: JSON.stringify({ schemaVersion: 1, contentJson, contentMarkdown }, null, 2),
    })
    // Only an error thrown directly by `saveRow` is caught, so it has to do its work
    // synchronously. The new file is then removed, as no row names it.
    try {
      saveRow(id)
    } catch (error) {
      this.files.delete(id)
      throw error
    }
  }

  private findFolder(folderId: string | null): FolderRow | undefined {
    // For a `null` id the comparison `id = NULL` holds for no row, so the result is `undefined`.
    return this.rows<FolderRow>(`SELECT * FROM ${FOLDERS} WHERE ${OWN} AND id = ?`, folderId)[0]
  }

  private requireFolder(folderId: string): KnowledgeFolder {
    const row = this.findFolder(folderId)
    if (!row) throw new Error('未找到知识库文件夹')
    return folderFromRow(row)
  }

  private requireDocumentRow(docId: string): DocumentRow {
    const [row] = this.rows<DocumentRow>(`SELECT * FROM ${DOCUMENTS} WHERE ${OWN} AND id = ?`, docId)
    if (!row) throw new Error('未找到知识库文档')
    return row
  }

  /** What is put into a folder that doesn't exist goes to the top. */
  private placeFor(folderId: string | null = null): string | null {
    return this.findFolder(folderId)?.id ?? null
  }

  private nextPosition(table: string, column: string, folderId: string | null): number {
    // `IS` also matches NULL, which `=` would not, so the top level gets positions of its own.
    // Positions 0, 1 and 4 give 5; gaps are not filled. Table and column become part of the SQL
    // text and must be constants from this code.
    const sql = `SELECT MAX(position) + 1 AS next FROM ${table} WHERE ${OWN} AND ${column} IS ?`
    // `MAX` over no rows is NULL, so the first entry of a folder gets position 0.
    return this.rows<{ next: number | null }>(sql, folderId)[0]?.next ?? 0
  }

  private rows<Row>(sql: string, ...values: unknown[]): Row[] {
    const { workspaceId } = this
    return this.database.read(connection => connection.prepare<unknown[], Row>(sql).all(values, { workspaceId }))
  }

  private run(sql: string, values: readonly unknown[]): void {
    const { workspaceId } = this
    this.database.transaction(connection => connection.prepare(sql).run(values, { workspaceId }))
  }
}

/** A document that was changed and changed back stays dirty until it is published again. */
function nextSavedStatus(current: KnowledgeDocument, next: KnowledgeDocument): KnowledgeDocument['status'] {
  if (!hasPublishedAuthoredKnowledgeDocument(current)) return 'draft'
  // Folder, order and `contentJson` are not compared, so merely moving a synced document leaves it
  // synced. The hash is the one recorded at publication, taken from the Markdown without an added
  // title line.
  const isAsPublished =
    current.status !== 'dirty' &&
    current.contentHash === contentHash(next.contentMarkdown) &&
    current.title === next.title &&
    labellingColumns(current).join() === labellingColumns(next).join()
  return isAsPublished ? 'synced' : 'dirty'
}
