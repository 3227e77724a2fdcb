import { isRecord } from '../../common/is-record'

/** What the agent library asks of a partner's chat page. It waits in session storage until that page has acted. */
export type AgentHandOff =
  { kind: 'edit-agent'; slug: string } | { kind: 'run-agent'; slug: string; input: Record<string, unknown> }

const KEYS = { 'run-agent': 'ai-session:auto-run-agent', 'edit-agent': 'ai-session:auto-edit-agent' }

/** Call it before navigating. An older request goes, or it would be acted on at some later visit. */
export function writeAgentHandOff({ kind, ...request }: AgentHandOff, wkpCode: string | undefined) {
  for (const key of Object.values(KEYS)) sessionStorage.removeItem(key)
  sessionStorage.setItem(KEYS[kind], JSON.stringify({ wkpCode, ...request }))
}

/** The request that is meant for this partner. One for another partner waits for its page. */
export function readAgentHandOff(wkpCode: string): AgentHandOff | undefined {
  const run = readStored('run-agent')
  if (run?.wkpCode === wkpCode && isRecord(run.input)) return { kind: 'run-agent', slug: run.slug, input: run.input }
  const edit = readStored('edit-agent')
  return edit?.wkpCode === wkpCode ? { kind: 'edit-agent', slug: edit.slug } : undefined
}

export const forgetAgentHandOff = (kind: AgentHandOff['kind']) => sessionStorage.removeItem(KEYS[kind])

/** The user has picked the partner in which the agent is to be edited. */
export function addressEditRequest(wkpCode: string) {
  const request = readStored('edit-agent')
  if (request) writeAgentHandOff({ kind: 'edit-agent', slug: request.slug }, wkpCode)
  else forgetAgentHandOff('edit-agent')
}

function readStored(kind: AgentHandOff['kind']) {
  try {
    const request: unknown = JSON.parse(sessionStorage.getItem(KEYS[kind]) ?? '')
    if (!isRecord(request)) return undefined
    const { wkpCode, slug, input } = request
    return typeof slug === 'string' && slug ? { wkpCode, slug, input } : undefined
  } catch {
    return undefined
  }
}
