/*
 * Checks the target and the text, wraps the message with the sender's id and reply instructions,
 * and passes it to the session's callback. Refusals and failures come back as error responses.
 */
import type { z } from 'zod'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { SendAgentMessageSchema } from '../session-server/session-tool-schemas'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'

/** Hands a message to another session, in an envelope that lets its agent answer. */
export async function handleSendAgentMessage(
  { sessionId: senderId, callbacks }: SessionToolContext,
  { sessionId: targetId, message, attachments }: z.output<typeof SendAgentMessageSchema>,
): Promise<SessionToolResult> {
  const { sendAgentMessageFn, getSessionInfoFn } = callbacks
  if (!sendAgentMessageFn) return errorResponse('send_agent_message is not available in this context.')
  // The schema accepts empty strings, so blank ids and messages are refused here, before anything
  // is sent.
  if (!targetId.trim()) return errorResponse('sessionId is required.')
  if (!message.trim()) return errorResponse('message is required.')
  if (targetId === senderId) {
    return errorResponse('Cannot send a message to your own session. Use a different sessionId.')
  }
  try {
    // The name is a courtesy: without the lookup function, or without a name, the id stands in,
    // giving [Message from session "s1" (s1)]. A lookup that throws, however, ends in the catch,
    // and nothing is sent.
    const senderName = (await getSessionInfoFn?.(senderId))?.name ?? senderId
    const envelope = [
      `[Message from session "${senderId}" (${senderName})]`,
      `Use send_agent_message with sessionId "${senderId}" to reply.`,
      '',
      '---',
      '',
      message,
    ]
    await sendAgentMessageFn(targetId, envelope.join('\n'), attachments)
    return successResponse(`Message sent to session ${targetId}. The session will process it independently.`)
  } catch (error) {
    return errorResponse(`Failed to send message: ${failureReason(error)}`)
  }
}
