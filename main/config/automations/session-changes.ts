import type { PermissionMode } from '../../../common/config/permission-modes'
import type { AppEvent } from './vocabulary'

/** What automations know of a session. */
export interface SessionMetadataSnapshot {
  permissionMode?: PermissionMode
  labels?: string[]
  isFlagged?: boolean
  sessionStatus?: string
  sessionName?: string
}

export interface SessionChange {
  event: AppEvent
  fields: Record<string, unknown>
}

/** The events that lead from one snapshot to the next, in the order in which they are raised. */
export function describeChanges(previous: SessionMetadataSnapshot, next: SessionMetadataSnapshot): SessionChange[] {
  const labels = next.labels ?? []
  const labelsBefore = new Set(previous.labels)
  const labelsAfter = new Set(labels)
  const changes: SessionChange[] = []
  if (previous.permissionMode !== next.permissionMode) {
    const fields = { labels, oldMode: previous.permissionMode ?? '', newMode: next.permissionMode ?? '' }
    changes.push({ event: 'PermissionModeChange', fields })
  }
  for (const label of labelsAfter) {
    if (!labelsBefore.has(label)) changes.push({ event: 'LabelAdd', fields: { labels: [...labelsAfter], label } })
  }
  for (const label of labelsBefore) {
    if (!labelsAfter.has(label)) changes.push({ event: 'LabelRemove', fields: { labels: [...labelsAfter], label } })
  }
  if ((previous.isFlagged ?? false) !== (next.isFlagged ?? false)) {
    changes.push({ event: 'FlagChange', fields: { labels, isFlagged: next.isFlagged ?? false } })
  }
  if (previous.sessionStatus !== next.sessionStatus) {
    const fields = { labels, oldState: previous.sessionStatus ?? '', newState: next.sessionStatus ?? '' }
    changes.push({ event: 'SessionStatusChange', fields })
  }
  return changes
}
