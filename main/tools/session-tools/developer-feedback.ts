import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { z } from 'zod'
import { CONFIG_DIR } from '../../config/config-dir'
import { createLogger } from '../../logging/debug-logger'
import { writeFileAtomic } from '../../store/atomic-write'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { SendDeveloperFeedbackSchema } from '../session-server/session-tool-schemas'
import { randomSuffix } from '../text-values'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'

const log = createLogger('developer-feedback')

/** Keeps what the agent has to say about its tools. The file stays on this computer. */
export async function handleSendDeveloperFeedback(
  { sessionId }: SessionToolContext,
  input: z.output<typeof SendDeveloperFeedbackSchema>,
): Promise<SessionToolResult> {
  const message = input.message.trim()
  if (!message) return errorResponse('Feedback message cannot be empty.')
  const now = new Date()
  const id = `fb_${now.getTime()}_${randomSuffix()}`
  const folder = join(CONFIG_DIR, 'feedback')
  const path = join(folder, `${id}.json`)
  try {
    await mkdir(folder, { recursive: true })
    await writeFileAtomic(path, JSON.stringify({ id, timestamp: now.toISOString(), sessionId, message }, null, 2))
    log.debug(`Developer feedback written to ${path}`)
    return successResponse('Feedback sent to the development team. Thanks for sharing!')
  } catch (error) {
    return errorResponse(`Failed to send feedback: ${failureReason(error)}`)
  }
}
