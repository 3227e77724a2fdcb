import { Gauge } from 'lucide-react'
import { EllipsisText, Tooltip } from '../../ui'
import type { ConversationHeaderView } from '../model/header-view'

export interface ConversationHeaderProps {
  header?: Pick<ConversationHeaderView, 'agentName' | 'tokenUsage'> | null
}

/** Who one talks with, and how much of what the model can keep in mind is used up. */
export function ConversationHeader({ header }: ConversationHeaderProps) {
  if (!header) return null
  const share = getContextShare(header.tokenUsage)
  return (
    <div className="flex min-w-0 flex-1 items-center gap-3">
      <h1 className="min-w-0 flex-1 font-medium text-base">
        <EllipsisText>{header.agentName}</EllipsisText>
      </h1>
      {share !== undefined && (
        <Tooltip content="当前对话内容占可用容量的比例">
          <span className="flex shrink-0 items-center gap-1.5 text-muted-foreground text-xs tabular-nums">
            <Gauge className="size-3.5" />
            上下文 {share}%
          </span>
        </Tooltip>
      )}
    </div>
  )
}

/** In percent; nothing while the size of the model's window isn't known. */
export function getContextShare(usage: ConversationHeaderView['tokenUsage']): number | undefined {
  if (!usage?.contextWindow || usage.contextWindow < 0) return undefined
  return Math.min(100, Math.max(0, Math.round((usage.inputTokens / usage.contextWindow) * 100)))
}
