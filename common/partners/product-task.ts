import type { PermissionMode } from '../config/permission-modes'
import type { ThinkingLevel } from '../config/thinking-levels'
import type { SendMessageOptions, StoredAttachment } from '../sessions/session-types'

/** A conversation with a partner, as its chat page starts it. */
export interface LocalProductTaskInput {
  wkpCode: string
  sessionName?: string
  model?: string
  permissionMode?: PermissionMode
  /** Added to the prompt of this one conversation. */
  systemPromptAppendOverride?: string | null
}

/** A further message of a conversation. Level and model stay for the messages after it. */
export interface ProductTaskFollowUpInput {
  sessionId: string
  prompt: string
  thinkingLevel?: ThinkingLevel
  model?: string
  storedAttachments?: StoredAttachment[]
  options?: SendMessageOptions
}
