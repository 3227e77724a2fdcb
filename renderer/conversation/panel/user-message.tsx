/*
 * Draws one message of the user: attachments above, then the text in a bubble, then a time that
 * shows on hover. `artifactActions` reaches both the attachments and the text. `memo` compares the
 * props by identity, so a caller that builds a new actions object or skill map for each render has
 * the message drawn again.
 */
import { memo } from 'react'
import type { ConversationTimelineView } from '../model/timeline-types'
import { formatConversationTimestamp } from '../model/timestamp'
import type { ArtifactActions } from './artifact-actions'
import { MessageAttachmentStrip } from './attachment-strip'
import { renderMessageContent } from './message-content'

export interface UserMessageProps {
  item: ConversationTimelineView
  artifactActions?: ArtifactActions
  skillNameBySlug?: ReadonlyMap<string, string>
}

/** The user's own words. */
export const UserMessage = memo(function UserMessage({ item, artifactActions, skillNameBySlug }: UserMessageProps) {
  const { content, attachments = [], timestamp } = item
  // With an empty result the `time` element is left out.
  const time = formatConversationTimestamp(timestamp)
  return (
    <div className="group/message relative flex flex-col items-end gap-1.5">
      <MessageAttachmentStrip attachments={attachments} {...artifactActions} />
      {content && (
        <div className="max-w-[85%] whitespace-pre-wrap rounded-xl bg-foreground-5 px-3.5 py-2 text-base [overflow-wrap:anywhere]">
          {renderMessageContent(content, artifactActions, skillNameBySlug)}
        </div>
      )}
      {time && (
        <time
          dateTime={timestamp}
          className="absolute top-full right-0 text-muted-foreground text-xs tabular-nums opacity-0 transition-opacity group-hover/message:opacity-100"
        >
          {time}
        </time>
      )}
    </div>
  )
})
