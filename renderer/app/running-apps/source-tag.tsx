/*
 * Turns the origin of a run into a small badge.
 */
import type { RunTriggerType } from '../../../common/apps/run-queue'
import { Badge } from '../../ui'

const TEXTS: Partial<Record<string, string>> = { manual: '手动', agent: 'Agent', scheduled: '定时' }

/** Who started a run. */
export function SourceTag({ source }: { source?: RunTriggerType }) {
  // A missing or unlisted source gets no badge.
  const text = source && TEXTS[source]
  return text && <Badge tone="outline">{text}</Badge>
}
