import type { ConversationTimelineView } from '../../conversation/model/timeline-types'

/** What the agent is doing now, in a few words. */
export function getRunBarLabel(items: readonly ConversationTimelineView[]): string {
  const step = items.findLast(
    ({ kind, isPending, status }) => (kind === 'thought' && isPending) || (kind === 'tool' && status === 'loading'),
  )
  if (!step) return '正在处理…'
  return step.kind === 'thought' ? '正在深度思考…' : `正在执行：${step.title || step.toolName || '工具'}`
}
