import { cutText } from '../../../common/cut-text'
import { errorText } from '../../../common/error-text'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import { findCommandCredentials } from '../../../platform/journal/command-credentials'
import { blankOut } from '../blank-out'
import { isRejection } from './is-rejection'
import { LocalServerError } from './local-server-error'

const LONGEST_QUOTE = 200
const OUT_OF_REACH_FAULT = '连不上服务器，请检查地址和网络'

const OUT_OF_REACH = /ECONNREFUSED|ECONNRESET|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|fetch failed/

/** As the server or the library says it, without what the server was given to sign in with. */
export const sourceErrorText = (error: unknown, entry?: McpServerConfig): string =>
  blankOut(errorText(error), secretsOf(entry))

function secretsOf(entry?: McpServerConfig): string[] {
  if (!entry || entry.type === 'sdk') return []
  if (entry.type !== 'stdio') {
    const queried = URL.canParse(entry.url) ? [...new URL(entry.url).searchParams.values()] : []
    return [...Object.values(entry.headers ?? {}), ...queried, ...findCommandCredentials(entry.url)]
  }
  return [...Object.values(entry.env ?? {}), ...findCommandCredentials(entry.args?.join(' ') ?? '')]
}

/** Why a source could not be connected, for the user who has set it up. */
export function connectionFault(error: unknown, entry: McpServerConfig): string {
  const quote = (text: string) => cutText(blankOut(text.trim(), secretsOf(entry)), LONGEST_QUOTE)
  const chain = chainOf(error)
  const says = (pattern: RegExp) => chain.some(each => pattern.test(`${codeOf(each)} ${errorText(each)}`))

  if (entry.type === 'stdio') {
    if (codeOf(error) === 'ENOENT') return `找不到程序“${entry.command}”，请检查命令，或先安装它`
    if (codeOf(error) === 'EACCES') return `没有权限运行“${entry.command}”`
    const ended = chain.find(each => each instanceof LocalServerError)
    if (ended) return `程序已退出：${quote(tellingLine(ended.output)) || '没有说明原因'}`
  } else {
    if (isRejection(error)) return '服务器不接受当前的访问凭据'
    if (says(OUT_OF_REACH)) return OUT_OF_REACH_FAULT
  }
  if (says(/in time|timed? ?out/i)) return '没有及时回应'
  // The library tells of an answer of another form in JSON.
  const reason = errorText(error)
  return /^\s*[[{]/.test(reason) ? '回应不合协议' : `回应无法使用：${quote(reason)}`
}

/** Stack traces and package runners surround the reason with much that nobody needs. */
function tellingLine(output: string): string {
  const lines = output.split('\n').filter(line => line.trim())
  const saying = (pattern: RegExp) => lines.find(line => pattern.test(line))
  return saying(/error:\s*\S/i) ?? saying(/\berr(or)?\b/i) ?? lines.at(-1) ?? ''
}

const chainOf = (error: unknown): unknown[] =>
  error instanceof Error && error.cause !== undefined ? [error, ...chainOf(error.cause)] : [error]

const codeOf = (error: unknown): string => (error instanceof Error && 'code' in error ? String(error.code) : '')
