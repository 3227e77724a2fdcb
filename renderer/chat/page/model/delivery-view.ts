/*
 * Builds the view under which a delivered file is listed, and decides whether a change event is
 * recent enough to open it. The view takes its file size, times and state from the delivery's
 * summary, and its metadata keeps the reference and session by which the file is found again. The
 * two exports share no state.
 */
import type { DeliveryStatus, DeliverySummary } from '../../../../common/content/delivery'
import type { WorkspaceContentChangedEvent } from '../../../../common/content/views'
import { formatBytes } from '../../../../common/format-bytes'
import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'

const DELIVERY_STATUS_LABELS: Record<DeliveryStatus, string> = {
  pending: '生成中',
  available: '可用',
  failed: '生成失败',
  missing: '文件缺失',
}

/**
 * The limit is inclusive and holds in both directions, so a clock that runs slightly behind does
 * no harm: 30 000 ms passes, 30 001 ms does not.
 */
const RECENT_MS = 30_000

/**
 * Date.parse gives NaN for text it cannot read; undefined leaves the view without a time instead.
 */
const toTime = (text: string) => (Number.isNaN(Date.parse(text)) ? undefined : Date.parse(text))

/** It has no path: the file is reached by its reference, through the session. */
export function workspaceContentDeliveryToArtifactView(delivery: DeliverySummary, sessionId: string): ArtifactView {
  const { artifactId, displayName, size, status, worksetId, revisionId, outputKey } = delivery
  const sizeLabel = formatBytes(size)
  const subtitle = `${DELIVERY_STATUS_LABELS[status]} · ${sizeLabel}`
  return {
    id: artifactId,
    artifactId,
    kind: delivery.previewKind,
    title: displayName,
    relativePath: displayName,
    subtitle,
    summary: subtitle,
    source: 'workspace-artifact',
    sizeLabel,
    sizeBytes: size,
    createdMs: toTime(delivery.createdAt),
    mtimeMs: toTime(delivery.availableAt ?? delivery.publishedAt),
    metadata: {
      artifactKind: 'delivery',
      contentReference: { kind: 'delivery', artifactId },
      sessionId,
      worksetId,
      revisionId,
      outputKey,
      status,
      directory: 'outputs',
    },
  }
}

/** Whether a file has just been delivered. Old news, which a start may still bring, opens nothing. */
export const shouldRevealWorkspaceContentChange = (
  { aggregateType, occurredAt }: Pick<WorkspaceContentChangedEvent, 'aggregateType' | 'occurredAt'>,
  now = Date.now(),
): boolean => aggregateType === 'artifact' && Math.abs(now - Date.parse(occurredAt)) <= RECENT_MS
