import { errorText } from '../../common/error-text'

/** A connection that never stood, and one that broke off. */
const NETWORK_WORDS = ['fetch failed', 'terminated']

/** Errors of the engine, the database and the schemas. They speak of the inside of the program. */
const PROGRAM_FAULTS = ['RangeError', 'ReferenceError', 'SqliteError', 'TypeError', 'ZodError']

/** What a page is told of a failure, in words that mean something to a user. */
export function pageErrorText(error: unknown): string {
  const text = errorText(error)
  if (NETWORK_WORDS.includes(text)) return '无法连接服务，请检查网络后重试'
  if (text === 'Invalid URL') return '网址无效，请检查后重试'
  // Of some, such as those of a full disk, it has made a text for users already.
  const isAsThrown = error instanceof Error && text === error.message
  return isAsThrown && PROGRAM_FAULTS.includes(error.name) ? '程序出错，操作没有完成，请重试' : text
}
