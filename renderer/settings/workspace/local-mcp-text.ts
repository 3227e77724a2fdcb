import type { LoadedSource } from '../../../common/sources/source-types'

export const isLocalMcpSource = ({ config }: LoadedSource): boolean =>
  config.type === 'mcp' && config.mcp?.transport === 'stdio'

/** An escaped character, or any other. Other backslashes stay, as Windows paths need them. */
const PIECES = /\\(["'\\\s])|./gsu

/** Parts a line at white space, but not inside quotes. */
export function parseLocalMcpArgs(text: string): { args: string[]; error?: string } {
  const args: string[] = []
  let current = ''
  let quote: string | undefined
  for (const [character, escaped] of text.trim().matchAll(PIECES)) {
    if (escaped) current += escaped
    else if (character === quote) quote = undefined
    else if (quote) current += character
    else if (character === '"' || character === "'") quote = character
    else if (/\s/.test(character)) {
      args.push(current)
      current = ''
    } else current += character
  }
  return quote ? { args: [], error: '参数中有未闭合的引号' } : { args: [...args, current].filter(Boolean) }
}

/** One KEY=VALUE a line. No error quotes a value: it may be a key. */
export function parseLocalMcpEnv(text: string): { env?: Record<string, string>; error?: string } {
  const entries: [string, string][] = []
  for (const line of text.split('\n').map(each => each.trim())) {
    if (!line) continue
    const sign = line.indexOf('=')
    if (sign < 1) return { error: '环境变量需要使用 KEY=VALUE 格式' }
    const name = line.slice(0, sign).trim()
    if (!/^[A-Za-z_]\w*$/.test(name)) return { error: `环境变量名无效：${name}` }
    entries.push([name, line.slice(sign + 1)])
  }
  return entries.length > 0 ? { env: Object.fromEntries(entries) } : {}
}
