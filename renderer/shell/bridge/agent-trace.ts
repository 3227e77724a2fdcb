import { isRecord } from '../../../common/is-record'

const SWITCH = 'Korvane.traceRunnableAgent'

/** Tells in the console what the pages ask about a partner's agents, while the user has switched that on. */
export function traceRunnableAgent(message: string, payload?: unknown, source = 'runnable-agent') {
  if (localStorage.getItem(SWITCH) !== '1' && !window.location.href.includes('traceRunnableAgent=1')) return
  console.info(`[${source}] ${message}`, sanitizeRunnableAgentTracePayload(payload) ?? '')
}

/** A folder tells much about its user, so a hash stands for it. */
export function sanitizeRunnableAgentTracePayload(payload: unknown): unknown {
  if (!isRecord(payload)) return payload
  return Object.fromEntries(
    Object.entries(payload).map(([name, value]) =>
      name === 'workspaceRootPath' && typeof value === 'string'
        ? ['workspaceRootHash', shortTraceHash(value)]
        : [name, value],
    ),
  )
}

/** FNV-1a in 32 bits, as 8 hexadecimal digits. */
export function shortTraceHash(text: string): string | undefined {
  if (!text) return undefined
  let hash = 2166136261
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  return (hash >>> 0).toString(16).padStart(8, '0')
}
