/*
 * Turns the state of written documents and of uploaded files into badges. For uploads,
 * uploadedQueryTag decides text and tone as plain data, which QueryBadge then draws.
 */
import type { KnowledgeDocumentSummary, KnowledgeExtraction } from '../../../common/knowledge/records'
import { Badge, Tooltip } from '../../ui'

const DOCUMENT_STATUS_LABELS = { synced: '已同步', dirty: '有未同步修改', draft: '草稿' }

export const DocumentStatusBadge = ({ status }: Pick<KnowledgeDocumentSummary, 'status'>) => (
  <Badge tone={status === 'synced' ? 'brand' : 'grey'}>{DOCUMENT_STATUS_LABELS[status]}</Badge>
)

/** Whether the partner finds a file, and if not, why. */
export function uploadedQueryTag({ extractionStatus: status, queryable, extractionReason }: KnowledgeExtraction) {
  if (status === 'processing') return { text: '准备中', destructive: false }
  // Only an explicit false in queryable counts against a file; a missing value passes.
  if (status !== 'failed' && status !== 'ref' && queryable !== false) return { text: '可查询', destructive: false }
  // A ref, or a file with queryable false, is not marked as destructive, since that is kept for
  // failed.
  return { text: '不可查询', destructive: status === 'failed', reason: extractionReason }
}

export function QueryBadge({ text, destructive, reason }: ReturnType<typeof uploadedQueryTag>) {
  const badge = <Badge tone={destructive ? 'danger' : 'outline'}>{text}</Badge>
  return reason ? <Tooltip content={reason}>{badge}</Tooltip> : badge
}
