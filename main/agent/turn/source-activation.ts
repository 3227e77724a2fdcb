/*
 * Deals with calls to tools of a source that the session does not use, before and after such a
 * call fails. answerInactiveSource answers with a refusal in each branch, even after a successful
 * activation, and puts what the model should know into the reason. detectInactiveSourceToolError
 * takes a failed result instead, works out which tool was wanted, and returns the slug of its
 * source.
 */
import { isBuiltInMcpServer } from '../../../common/official-tools'
import type { HookAnswer } from '../../../platform/agent-sdk/types'
import type { SourceActivation } from '../backend/backend-types'
import type { AgentEventOf } from '../events/agent-event'
import { refuse } from './permission-request'
import type { TurnHost } from './turn-host'

/** Answers a call to a source that the session doesn't use. One that can be enabled has its tools in the next turn. */
export async function answerInactiveSource(
  host: TurnHost,
  sourceSlug: string,
  sourceExists: boolean,
): Promise<HookAnswer> {
  if (!sourceExists) return refuse(explainInactiveSource(sourceSlug, 'not-connected'))
  if (!host.onSourceActivationRequest) return refuse(explainInactiveSource(sourceSlug, 'left-to-user'))
  host.debug(`Source "${sourceSlug}" not active, attempting auto-enable...`)
  try {
    // The await has to stay inside the try: a rejected request then becomes a refusal that carries
    // its message, instead of an error thrown out of the hook.
    return refuse(explainInactiveSource(sourceSlug, await host.onSourceActivationRequest(sourceSlug)))
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'Unknown error'
    return refuse(`Failed to activate source "${sourceSlug}": ${message}`)
  }
}

/** What the model is told. */
export function explainInactiveSource(sourceSlug: string, activation: SourceActivation): string {
  const source = `Source "${sourceSlug}"`
  switch (activation) {
    case 'activated':
      return `STOP. ${source} has been activated successfully. The tools will be available on the next turn. Do NOT try other tool names or approaches. Respond to the user now: tell them the source is now active and ask them to send their request again.`
    case 'refused':
      return `${source} could not be activated. It may require authentication. Please check the source status and authenticate if needed.`
    case 'not-connected':
      return `${source} could not be connected. It may need re-authentication, or the server may be unreachable. Check the source in the sidebar for details.`
    case 'left-to-user':
      return `${source} is available but not enabled for this session. Please enable it in the sources panel. Only the user can do that.`
  }
}

/**
 * In both patterns the first group holds the tool name. The first one stops at a space or "<", so
 * "No such tool available: mcp__mail__send</b>" yields "mcp__mail__send".
 */
const MISSING_TOOL = [/No (?:such )?tool available:\s*([^\s<]+)/i, /Tool\s+['"`]([^'"`]+)['"`]\s+not found/i]

/** The source whose tool a failed call wanted, when the workspace has it and the session doesn't use it. */
export function detectInactiveSourceToolError(host: TurnHost, event: AgentEventOf<'tool_result'>): string | undefined {
  if (!event.isError) return undefined
  // The name in the error text goes first; the index by call id helps only when neither pattern
  // matches.
  const named = MISSING_TOOL.map(pattern => pattern.exec(event.result)?.[1]).find(Boolean)
  const toolName = named ?? host.eventAdapter.getToolIndex().getName(event.toolUseId)
  // "mcp__mail__send" gives the slug "mail" and the rest ["send"]. "Read" fails on the prefix, and
  // "mcp__mail" on the empty rest.
  const [prefix, sourceSlug, ...tool] = toolName?.split('__') ?? []
  if (prefix !== 'mcp' || !sourceSlug || tool.length === 0 || isBuiltInMcpServer(sourceSlug)) return undefined
  const exists = host.sourceManager.getAllSources().some(({ config }) => config.slug === sourceSlug)
  return exists && !host.sourceManager.isSourceActive(sourceSlug) ? sourceSlug : undefined
}
