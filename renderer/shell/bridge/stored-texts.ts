import { ERROR_DEFINITIONS, type ErrorCode } from '../../../common/sessions/error-definitions'
import { codeOfReply } from '../../../common/sessions/parse-error'
import type { SessionMessage } from '../../../common/sessions/session-types'
import { explainFailure, failureOf, isChinese } from '../../../common/sessions/typed-error'

// Failures and notices are stored as people read them. Older conversations hold English ones.

const ENGLISH_NOTICES: ReadonlyMap<string, string> = new Map([
  ['Compacted Conversation', '已整理前面的对话'],
  ['Authentication failed. Please check your credentials.', '登录没有通过。请退出登录后重新登录，然后再发一次。'],
  [
    'One or more uploaded files could not be registered as File Resources',
    '有的文件无法读取。请重新添加文件，然后再发一次。',
  ],
  ['Unknown error', '出了点问题。请再发一次。'],
])

export const storedNotice = (text: string): string => ENGLISH_NOTICES.get(text) ?? text

/** Where one code stood for several causes. */
const CODE_OF_ENGLISH_TITLE: ReadonlyMap<string, ErrorCode> = new Map([
  ['Image Could Not Be Read', 'unreadable_image'],
  ['Output Too Large', 'answer_too_long'],
  ['Context Window Full', 'context_full'],
  ['AI provider returned no answer', 'empty_answer'],
])

type Entry = Pick<SessionMessage, 'content' | 'errorCode' | 'errorTitle' | 'errorDetails'>

export function storedFailure({ content, errorCode = '', errorTitle: title, errorDetails = [] }: Entry): string {
  // Only failures that were recognised have a title.
  if (!title) return storedNotice(content)
  const message = content.replace(`${title}: `, '')
  if (isChinese(message)) return message

  const read = (pattern: RegExp) => errorDetails.map(detail => pattern.exec(detail)?.[1]).find(Boolean)
  const reason = read(/^(?:API message|Error): (.+)/s)
  const status = Number(read(/^Status: (\d+)/)) || undefined
  const known =
    CODE_OF_ENGLISH_TITLE.get(title) ?? (Object.hasOwn(ERROR_DEFINITIONS, errorCode) && (errorCode as ErrorCode))
  if (!known) return `${title}：${message}`
  const code = known === 'invalid_request' && reason ? codeOfReply(status ?? 400, reason) : known
  return explainFailure(failureOf(code, { status, reason })).message
}
