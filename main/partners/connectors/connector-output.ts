/*
 * Turns the printed text of the programs into answers: a JSON object, a login state, the addresses
 * in a line, or a short error for the user. Colour codes are stripped before JSON is looked for,
 * and a login state that can't be recognised throws, so it is never taken for signed out.
 */
import { cutText } from '../../../common/cut-text'
import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import { connectorSettings } from '../../config/endpoints'

// What the vendors' programs print.

const ANSI_ESCAPE_PATTERN = /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g
/**
 * In order of preference: the first member that holds an https address wins.
 */
const URL_MEMBERS = ['verification_uri_complete', 'verification_url', 'authorization_url', 'verification_uri']
const SENTENCE_ENDS = '.,;:!?，。；：！？'

export interface ProgramOutput {
  /** Null after a signal. */
  status: number | null
  stdout: string
  stderr: string
}

export const stripAnsi = (text: string): string => text.replace(ANSI_ESCAPE_PATTERN, '')

function parseObject(text: string): Record<string, unknown> | undefined {
  // A cheap test that spares JSON.parse most ordinary lines; arrays and bare values count as no
  // answer.
  if (!text.startsWith('{') || !text.endsWith('}')) return undefined
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** The answer among a program's notices: from the first brace to the last, or else the last line that is an object. */
export function parseLastJsonObject(output: string): Record<string, unknown> | undefined {
  const text = stripAnsi(output)
  // Without braces this is slice(-1, 0), an empty text, which parseObject turns down. Two objects
  // on separate lines fail to parse as one, and the search by line takes the last.
  const whole = parseObject(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1))
  return (
    whole ??
    parseObject(
      text
        .split('\n')
        .findLast(line => parseObject(line.trim()))
        ?.trim() ?? '',
    )
  )
}

export function extractStructuredAuthorizationUrl(line: string): string | undefined {
  const answer = parseObject(line.trim())
  return URL_MEMBERS.map(name => answer?.[name]).find(
    (url): url is string => typeof url === 'string' && url.startsWith('https://'),
  )
}

export function extractUrls(line: string): string[] {
  const named = extractStructuredAuthorizationUrl(line)
  // One answer may name the same page in several members; returning a single address keeps it from
  // being opened twice.
  if (named) return [named]
  return (line.match(/https:\/\/[^\s<>"'()[\]{}]+/g) ?? []).map(url => {
    let end = url.length
    // Stops at the slashes of the scheme at the latest, so charAt never yields the empty string,
    // which includes would accept for ever.
    while (SENTENCE_ENDS.includes(url.charAt(end - 1))) end--
    return url.slice(0, end)
  })
}

export function isTrustedAuthorizationUrl(url: string): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, hostname } = new URL(url)
  const { trustedDomains } = connectorSettings()
  // The leading dots make the match end at a label: for the domain b.test, b.test and a.b.test
  // pass, while ab.test doesn't.
  return protocol === 'https:' && trustedDomains.some(domain => `.${hostname}`.endsWith(`.${domain}`))
}

/** For the log: the query may hold a one-time code. */
export function describeUrl(url: string): { urlHost: string; urlPath: string } {
  if (!URL.canParse(url)) return { urlHost: 'invalid', urlPath: '' }
  const { host, pathname } = new URL(url)
  return { urlHost: host, urlPath: pathname }
}

const UNKNOWN_LOGIN_STATE = '连接器返回了无法识别的登录状态'

export function parseDingtalkAuthenticated(text: string): boolean {
  const { authenticated } = parseLastJsonObject(text) ?? {}
  if (typeof authenticated !== 'boolean') throw new Error(UNKNOWN_LOGIN_STATE)
  return authenticated
}

export function parseFeishuAuthenticated(text: string): boolean {
  const { identity, verified } = parseLastJsonObject(text) ?? {}
  if (typeof identity !== 'string') throw new Error(UNKNOWN_LOGIN_STATE)
  // An identity other than 'user', or a user whose login isn't verified, counts as signed out;
  // only a missing identity throws.
  return identity === 'user' && verified === true
}

const oneLine = (text: string, length: number): string => cutText(text.replace(/\s+/g, ' ').trim(), length)

/** A failed command fails in its own words, but without its addresses. */
export function assertSuccessful({ status, stdout, stderr }: ProgramOutput, fallback: string): void {
  // Null, the status after a signal, counts as a failure too.
  if (status === 0) return
  throw new Error(oneLine(`${stderr}\n${stdout}`.replace(/https?:\/\/\S*/gi, '授权页面'), 400) || fallback)
}

export const toUserError = (cause: unknown): string => oneLine(errorText(cause ?? ''), 500) || '连接器处理失败，请重试'
