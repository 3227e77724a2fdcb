import { type AgentHandOff, forgetAgentHandOff, readAgentHandOff } from '../../../shell/agent-hand-off'

/** What another page sent the user here for. */
export type EntryRequest = { kind: 'continue-task'; taskId: string } | { kind: 'create-agent' } | AgentHandOff

/** The first request that is meant for this partner. One for another partner waits for its page. */
export function readEntryRequest(wkpCode: string, query: URLSearchParams): EntryRequest | undefined {
  const taskId = query.get('continueTaskId')
  if (taskId) return { kind: 'continue-task', taskId }
  if (query.get('createAgent') === '1') return { kind: 'create-agent' }
  return readAgentHandOff(wkpCode)
}

/** Answers the query without the request, so that it is not acted on again. */
export function forgetEntryRequest({ kind }: EntryRequest, query: URLSearchParams): URLSearchParams {
  if (kind === 'run-agent' || kind === 'edit-agent') forgetAgentHandOff(kind)
  const rest = new URLSearchParams(query)
  rest.delete('createAgent')
  rest.delete('continueTaskId')
  return rest
}
