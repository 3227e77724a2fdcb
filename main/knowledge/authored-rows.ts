/*
 * Translates the SQLite rows of authored folders and documents into the records used elsewhere,
 * and labelling back into columns. Times are stored as milliseconds and handed out as ISO strings,
 * and labelling lists are stored as JSON text.
 */
import { errorText } from '../../common/error-text'
import type { KnowledgeDocumentSummary, KnowledgeFolder, KnowledgeLabelling } from '../../common/knowledge/records'
import { type LabellingLimits, normalizeLabelling } from './base/metadata'

/**
 * Used when rows are read as well as when the store writes them, so both sides hold labelling to
 * the same bounds.
 */
export const AUTHORED_LIMITS: LabellingLimits = { labels: 24, keywords: 40, permissionTags: 32, tags: 24, length: 64 }

export interface FolderRow {
  id: string
  name: string
  parent_id: string | null
  position: number
  created_at: number
  updated_at: number
}

export interface DocumentRow {
  id: string
  title: string
  folder_id: string | null
  position: number
  status: KnowledgeDocumentSummary['status']
  labels_json: string
  tags_json: string
  keywords_json: string
  permission_tags_json: string
  published_source_id: string | null
  published_page_id: string | null
  published_wiki_path: string | null
  content_hash: string | null
  last_synced_at: number | null
  content_asset_id: string
  created_at: number
  updated_at: number
}

export const isoTime = (time: number): string => new Date(time).toISOString()

/**
 * The label says which stored value is broken, and the parse error is kept as the cause.
 */
export function parseStoredJson(label: string, text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`Corrupt SQLite JSON for ${label}: ${errorText(cause)}`, { cause })
  }
}

export const folderFromRow = (row: FolderRow): KnowledgeFolder => ({
  id: row.id,
  name: row.name,
  parentId: row.parent_id,
  order: row.position,
  createdAt: isoTime(row.created_at),
  updatedAt: isoTime(row.updated_at),
})

/**
 * Spreading `null` adds no key, so a document that was never published lacks these fields and
 * callers can rely on `??` or a default. The sync time is compared with `null` because a truth
 * test would also drop the time 0.
 */
export const documentSummaryFromRow = (row: DocumentRow): KnowledgeDocumentSummary => ({
  id: row.id,
  title: row.title,
  folderId: row.folder_id,
  order: row.position,
  status: row.status,
  ...normalizeLabelling(
    {
      labels: parseStoredJson(`knowledge labels:${row.id}`, row.labels_json),
      tags: parseStoredJson(`knowledge tags:${row.id}`, row.tags_json),
      keywords: parseStoredJson(`knowledge keywords:${row.id}`, row.keywords_json),
      permissionTags: parseStoredJson(`knowledge permissions:${row.id}`, row.permission_tags_json),
    },
    AUTHORED_LIMITS,
  ),
  ...(row.published_source_id && { publishedSourceId: row.published_source_id }),
  ...(row.published_page_id && { publishedPageId: row.published_page_id }),
  ...(row.published_wiki_path && { publishedWikiPath: row.published_wiki_path }),
  ...(row.content_hash && { contentHash: row.content_hash }),
  ...(row.last_synced_at !== null && { lastSyncedAt: isoTime(row.last_synced_at) }),
  createdAt: isoTime(row.created_at),
  updatedAt: isoTime(row.updated_at),
})

/**
 * The order must match the columns in the store's INSERT and UPDATE statements, which bind these
 * four by position. The store also compares the strings to notice changed labelling.
 */
export const labellingColumns = ({ labels, tags, keywords, permissionTags }: KnowledgeLabelling): string[] =>
  [labels, tags, keywords, permissionTags].map(value => JSON.stringify(value))
