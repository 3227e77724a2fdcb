/*
 * Checks that failures kept in older conversations still turn into helpful words, from their
 * stored code, title and details or from the bare content.
 */
import { expect, it } from 'vitest'
import { storedFailure } from './stored-texts'

/**
 * Builds the content as title, colon and message, with the same parts in fields of their own.
 */
const stored = (errorCode: string, errorTitle: string, message: string, ...errorDetails: string[]) => ({
  content: `${errorTitle}: ${message}`,
  errorCode,
  errorTitle,
  errorDetails,
})
const refused = (status: string, reply: string) =>
  stored(
    'invalid_request',
    'Invalid Request',
    'The API rejected this request.',
    `Status: ${status}`,
    `API message: ${reply}`,
  )

// Patterns closed at both ends show that nothing is added around the text, as for a message
// already in Chinese. "[\s\S]*" also spans line breaks between an explanation and the quoted
// reply. A code without an explanation keeps its title and message, joined by a full-width colon.
it.each([
  [refused('400 Bad Request', 'Your credit balance is too low'), /请充值[\s\S]*原话：Your credit balance is too low/],
  [refused('404', 'model: shop-2'), /没有这个模型/],
  [refused('400', 'messages.3: too many images'), /拒绝了这次请求[\s\S]*too many images/],
  [refused('400', '连接不上模型服务，请检查地址。'), /^连接不上模型服务，请检查地址。$/],
  [stored('provider_error', 'AI provider returned no answer', 'Only markup.'), /^模型没有给出回答/],
  [stored('rate_limited', 'Rate Limit Exceeded', 'Too many requests.'), /^模型服务的请求太多/],
  [stored('invalid_request', '当前权限模式不可用', '请换一个。'), /^请换一个。$/],
  [stored('retired_error', 'Broken', 'It broke.'), /^Broken：It broke\.$/],
  [{ content: 'Unknown error' }, /^出了点问题/],
])('an older conversation with %o is still understood', (entry, text) => {
  expect(storedFailure(entry)).toMatch(text)
})
