import type { Word } from '../../../platform/commands/shell/parser'
import { splitShellCommandSegments, tokenizeShellSegment } from '../../../platform/commands/shell/segments'
import { readLiteralCommand } from './literal-command'

interface RequestOptions {
  /** Options that stand for themselves. */
  plain: RegExp
  /** Options with a value. */
  withValue: RegExp
}

/** Options that neither write a file nor name another host, proxy or program. */
const REQUEST_OPTIONS: Readonly<Record<string, RequestOptions>> = {
  curl: {
    plain: /^(?:-[sSfLiIvgG#]+|-X[A-Z]+|--(?:silent|show-error|fail|location|include|head|verbose|get|compressed))$/,
    withValue:
      /^(?:-[HXdAem]|--(?:header|request|data|data-raw|data-binary|data-urlencode|json|user-agent|referer|max-time))$/,
  },
  wget: {
    plain: /^(?:-[qSv]+|-[qSv]*O-|--(?:quiet|spider|server-response|no-verbose))$/,
    withValue: /^(?:-[TtU]|--(?:header|timeout|tries|user-agent|post-data))$/,
  },
}

/** The program would send the named file, as "@path" or "name@path". */
const NAMES_FILE = /^[^=:\s{]*@/

/**
 * The hosts that a command gets something from. Undefined when it is anything else than one plain curl or wget request,
 * since only such a command is covered by the user's word for its hosts.
 */
export function readRequestHosts(command: string): string[] | undefined {
  const [name, ...words] = readLiteralCommand(command) ?? []
  const options = name && Object.hasOwn(REQUEST_OPTIONS, name.text) ? REQUEST_OPTIONS[name.text] : undefined
  if (!options) return undefined
  const hosts: string[] = []
  for (let index = 0; index < words.length; index++) {
    const word = words[index]
    if (!word) break
    const host = readUrlHost(word.text)
    if (host) {
      hosts.push(host)
      continue
    }
    const [option = '', value] = splitOption(word)
    if (options.withValue.test(option)) {
      const given = value ?? plainText(words[++index])
      if (given === undefined || NAMES_FILE.test(given)) return undefined
    } else if (!options.plain.test(word.text)) {
      return undefined
    }
  }
  return hosts.length > 0 ? hosts : undefined
}

const plainText = (word: Word | undefined): string | undefined => (word?.hasWildcard ? undefined : word?.text)

function splitOption(word: Word): [string, string?] {
  const end = word.text.startsWith('--') ? word.text.indexOf('=') : -1
  return end === -1 ? [word.text] : [word.text.slice(0, end), word.text.slice(end + 1)]
}

/**
 * Programs disagree about which host an odd address names, such as one with a user name or a backslash. Such an address
 * has no host here.
 */
function readUrlHost(text: string): string | undefined {
  const written = /^https?:\/\/([\w.-]+)(?::\d+)?(?:[/?#]|$)/i.exec(text)?.[1]?.toLowerCase()
  return written !== undefined && written === parseHost(text) ? written : undefined
}

function parseHost(url: string): string | undefined {
  try {
    return new URL(url).hostname
  } catch {
    return undefined
  }
}

/** The host of a command's first web address; for other programs than curl and wget also that of "user@host". */
export function getNetworkCommandHost(command: string): string | undefined {
  const words = splitShellCommandSegments(command).flatMap(tokenizeShellSegment)
  const url = words.find(word => /^https?:\/\//.test(word)) ?? /https?:\/\/[^\s'"|;<>()]+/.exec(command)?.[0]
  if (url) return parseHost(url)
  if (words.some(word => Object.hasOwn(REQUEST_OPTIONS, word))) return undefined
  return /@([^\s:]+)/.exec(command)?.[1]
}
