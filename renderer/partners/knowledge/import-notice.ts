/*
 * Sorts freshly imported files into four counts and words a toast from them. Each file lands in
 * exactly one count, so the four add up to the number of files.
 */
import type { KnowledgeExtraction } from '../../../common/knowledge/records'

export interface KnowledgeImportCounts {
  processing: number
  queryable: number
  /** Known by name only: their text cannot be searched. */
  refOnly: number
  failed: number
}

export interface KnowledgeImportToast {
  kind: 'success' | 'warning'
  text: string
  counts: KnowledgeImportCounts
}

const LABELS = { processing: '个解析中', queryable: '个可查询', refOnly: '个仅登记', failed: '个提取失败' }

export function summarizeWorkspaceKnowledgeImport(files: readonly KnowledgeExtraction[]): KnowledgeImportCounts {
  const counts: KnowledgeImportCounts = { processing: 0, queryable: 0, refOnly: 0, failed: 0 }
  for (const { extractionStatus: status, queryable } of files) {
    // These two statuses win over `queryable`. Otherwise a file is searchable unless it says
    // `queryable: false` or has the status 'ref'; a missing status or flag counts as searchable.
    if (status === 'processing' || status === 'failed') counts[status] += 1
    else counts[queryable !== false && status !== 'ref' ? 'queryable' : 'refOnly'] += 1
  }
  return counts
}

/** What became of the files that somebody has just handed to a partner. */
export function buildWorkspaceKnowledgeImportToast(
  files: readonly KnowledgeExtraction[],
): KnowledgeImportToast | undefined {
  if (files.length === 0) return undefined
  const counts = summarizeWorkspaceKnowledgeImport(files)
  // Fixes the order in the text; kinds with a count of 0 are dropped.
  const details = (['processing', 'queryable', 'refOnly', 'failed'] as const)
    .filter(kind => counts[kind] > 0)
    .map(kind => `${counts[kind]} ${LABELS[kind]}`)
  // One failed file is enough for a warning, even if the others went well.
  return {
    kind: counts.failed > 0 ? 'warning' : 'success',
    text: `已加入 ${files.length} 个本地知识文件：${details.join('，')}`,
    counts,
  }
}
