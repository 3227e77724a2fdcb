/*
 * Makes a refused request visible when a turn ended without a final answer. The last asked message
 * is compared with the last answer or error in the session. If none followed, the last captured
 * API error is looked up, and one with status 400 becomes an error message in the transcript and a
 * typed error event with the same timestamp.
 */
import type { TypedError } from '../../../common/sessions/typed-error'
import { parseError } from '../../../platform/agent-sdk/errors/parse-error'
import { type CapturedApiError, getLastApiError } from '../../../platform/agent-sdk/side-files/session-side-files'
import { getSessionPath } from '../../config/sessions/session-folders'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { SessionServices } from '../session-services'

type Services = Pick<SessionServices, 'transcript' | 'publisher'>

/** Some refusals of the provider end a turn without a word. The agent program keeps them for us. */
export function reportMissingAnswer(session: ManagedSession, { transcript, publisher }: Services): void {
  const isAnswer = ({ role, isIntermediate }: ManagedSession['messages'][number]) =>
    role === 'error' || (role === 'assistant' && !isIntermediate)
  const asked = session.messages.findLastIndex(({ role, isQueued }) => role === 'user' && !isQueued)
  // A negative index means that nothing was asked. Otherwise the positions decide: with the
  // question at index 4, an answer or error at 5 ends the check, while one at 3 belongs to an
  // earlier turn. Queued messages do not count as asked, because they still wait for their turn.
  if (asked < 0 || session.messages.findLastIndex(isAnswer) > asked) return
  sessionLog.warn(`Session ${session.id} completed without assistant response - possible context overflow or API issue`)
  const captured = getLastApiError(getSessionPath(session.workspace.rootPath, session.id))
  if (captured?.status !== 400) return

  const { code, title, message, actions, canRetry, details, originalError } = explain(captured)
  const { timestamp } = transcript.append(session, {
    role: 'error',
    content: [title, message].filter(Boolean).join(': '),
    errorCode: code,
    errorTitle: title,
    errorDetails: details,
    errorOriginal: originalError,
    errorCanRetry: canRetry,
  })
  const error = { code, title, message, actions, canRetry, details, originalError }
  publisher.send(session, { type: 'typed_error', error, timestamp })
}

function explain({ status, message }: CapturedApiError): TypedError {
  // Status and text go to the parser as one string, and its own finding wins. The two cases below
  // cover what it leaves as unknown_error.
  const known = parseError(new Error(`${status} ${message}`))
  if (known.code !== 'unknown_error') return known
  const fields = { message, actions: [], canRetry: false, originalError: message }
  if (!message.includes('image exceeds')) {
    return { ...fields, code: 'invalid_request', title: 'Invalid Request', details: [message] }
  }
  const details = [
    'An image in the conversation exceeds the 5 MB API limit.',
    'This session cannot recover — the image is embedded in the history.',
    'Please start a new session to continue.',
  ]
  return { ...fields, code: 'image_too_large', title: 'Image Too Large', details }
}
