/*
 * Turns stored sessions and transcript entries into the task and message records the page works
 * with. A session's entries are mapped one by one: role, lane and mark give the type, stored
 * failures and notices are put into words for the page, and makeMessage assembles the result. The
 * task then takes its prompt, summary and source from the mapped messages and the session's own
 * fields. The open credential request is looked up in the raw entries. The small exported helpers
 * also serve the mapping of live events, which keeps both ways alike.
 */
import { getOfficialMcpToolDisplayName } from '../../../common/sessions/official-tool-names'
import type { CredentialAuthRequest } from '../../../common/sessions/session-requests'
import type { Session, SessionHeader, SessionMessage, TokenUsage } from '../../../common/sessions/session-types'
import { storedFailure, storedNotice } from './stored-texts'
import type { AITask, AITaskMessage, AITaskMessageType } from './task-records'

/** A session, or its entry in a list, which has no messages. */
export type ReadSession = SessionHeader &
  Partial<Pick<Session, 'workspaceId' | 'messages' | 'isProcessing' | 'preview' | 'tokenUsage'>>

const NEW_CONVERSATION = '新对话'

/** Now, when there is no time. */
export const toIso = (value?: string | number): string =>
  typeof value === 'string' && value ? value : new Date(value || Date.now()).toISOString()

/** Only with the fields that have a value, so that one message can be laid over another. */
export function makeMessage(
  id: string,
  type: AITaskMessageType,
  content: string,
  extra: Partial<AITaskMessage> = {},
): AITaskMessage {
  // Drops undefined but keeps null, false, 0 and empty strings, which are real values. The rest is
  // spread last, so a given timestamp replaces the present time, and an undefined one can't erase
  // it.
  const given = Object.fromEntries(Object.entries(extra).filter(([, value]) => value !== undefined))
  return { id, type, content, timestamp: toIso(), ...given }
}

/**
 * The official name comes first, even before a display name: "mcp__official-web-search__search"
 * shows as "web_search". An empty display name falls through to the raw one.
 */
export const resolveVisibleToolName = (toolName: string, displayName?: string): string =>
  getOfficialMcpToolDisplayName(toolName) ?? (displayName || toolName)

/**
 * The order is the rule: role first, then lane, then mark. An assistant entry with lane "thinking"
 * and isIntermediate true is a "thought", since the mark counts just where no lane matched. Roles
 * not named here, such as "auth-request", go by lane and mark too.
 */
export function messageType({ role, lane, isIntermediate }: SessionMessage): AITaskMessageType {
  if (role === 'user' || role === 'tool' || role === 'error' || role === 'plan') return role
  if (role === 'status' || role === 'info' || role === 'warning') return 'system'
  if (lane === 'thinking') return 'thought'
  if (lane === 'narration') return 'reasoning'
  if (lane === 'response') return 'assistant'
  return isIntermediate ? 'reasoning' : 'assistant'
}

export function mapDrellisMessage(entry: SessionMessage): AITaskMessage {
  const { role, toolName, isIntermediate, isPending, isQueued, isStreaming } = entry
  const type = messageType(entry)
  // A tool shows its result once there is one, also an empty one; until then its content stands
  // in.
  const text = (role === 'tool' ? entry.toolResult : undefined) ?? entry.content ?? ''
  // Failures are explained from the whole entry, system lines from their text alone; everything
  // else stays as written.
  const content = role === 'error' ? storedFailure(entry) : type === 'system' ? storedNotice(text) : text
  // The last three spreads add their keys just where they apply: a thought gets no streamState,
  // and a message that isn't a tool's gets no status. A queued entry counts as pending.
  return makeMessage(entry.id, type, content, {
    timestamp: toIso(entry.timestamp),
    planPath: entry.planPath,
    toolName: toolName && resolveVisibleToolName(toolName, entry.toolDisplayName),
    canonicalToolName: toolName,
    toolUseId: entry.toolUseId,
    toolInput: entry.toolInput,
    toolIntent: entry.toolIntent,
    toolDisplayMeta: entry.toolDisplayMeta,
    turnId: entry.turnId,
    parentToolUseId: entry.parentToolUseId,
    isIntermediate: Boolean(isIntermediate),
    redactedThinking: entry.redactedThinking,
    isPending: Boolean(isPending || isQueued),
    attachments: entry.attachments,
    ...(role === 'assistant' && type !== 'thought' && { streamState: isIntermediate ? 'intermediate' : 'final' }),
    ...(role === 'tool' && { status: toolStatus(entry) }),
    ...(type === 'reasoning' && { reasoningLoading: Boolean(isStreaming || isPending) }),
  })
}

/**
 * The error mark wins over the status, so "completed" with isError gives "error". Any other
 * status, or none, reads as still loading.
 */
function toolStatus({ toolStatus: status, isError }: SessionMessage): AITaskMessage['status'] {
  if (status === 'error' || isError) return 'error'
  return status === 'completed' ? 'success' : 'loading'
}

/** The partner's code is the one that the caller asked with; the session may know better. */
export function mapDrellisSession(session: ReadSession, askedCode: string): AITask {
  // An entry of a list has no messages; the task then has an empty list and takes its prompt from
  // the preview or the name.
  const entries = session.messages ?? []
  const messages = entries.map(mapDrellisMessage)
  const wkpCode = session.businessWorkspaceCode || askedCode
  const labels = session.labels ?? []
  const firstRequest = messages.find(({ type }) => type === 'user')?.content
  // Empty strings are skipped as well as missing values. A session named "Report" whose first
  // request is "Write it" gets that request as prompt and "Report" as summary; with nothing at all
  // both read "新对话".
  const prompt = firstRequest || session.preview || session.name || NEW_CONVERSATION
  // The status can be just "running" or "completed" here; a failure shows in the messages, not in
  // the status. The times fall back to the present when the session has none.
  return {
    id: session.id,
    sessionId: session.id,
    workspaceId: session.workspaceId ?? '',
    wkpCode,
    agentId: wkpCode,
    prompt,
    summary: session.name || session.preview || prompt,
    status: session.isProcessing ? 'running' : 'completed',
    createdAt: toIso(session.createdAt || session.lastMessageAt),
    updatedAt: toIso(session.lastMessageAt),
    messages,
    browserSessionEnabled: false,
    thinkingLevel: session.thinkingLevel,
    model: session.model,
    permissionMode: session.permissionMode,
    workingDirectory: session.workingDirectory,
    systemPromptAppend: session.systemPromptAppend,
    systemPromptPreset: session.systemPromptPreset,
    labels,
    source: session.source === 'dingtalk' || labels.includes('source::dingtalk') ? 'dingtalk' : 'local',
    triggeredBy: session.triggeredBy,
    tokenUsage: session.tokenUsage && copyTokenUsage(session.tokenUsage),
    authRequest: findOpenCredentialRequest(session.id, entries),
  }
}

/**
 * Copies field by field, so the record shares no object with its source and takes over nothing
 * beyond these fields.
 */
export const copyTokenUsage = (usage: TokenUsage): TokenUsage => ({
  inputTokens: usage.inputTokens,
  outputTokens: usage.outputTokens,
  totalTokens: usage.totalTokens,
  contextTokens: usage.contextTokens,
  contextWindow: usage.contextWindow,
  cacheReadTokens: usage.cacheReadTokens,
  cacheCreationTokens: usage.cacheCreationTokens,
  costUsd: usage.costUsd,
})

/** The conversation waits for it, also after the page was left and opened again. */
function findOpenCredentialRequest(
  sessionId: string,
  entries: readonly SessionMessage[],
): CredentialAuthRequest | undefined {
  // Searches the raw entries, because the mapped messages don't carry the auth fields. The latest
  // pending one counts, even if settled requests follow it.
  const entry = entries.findLast(
    ({ authStatus, authRequestType }) => authStatus === 'pending' && authRequestType === 'credential',
  )
  // Without an id or a source there is nothing an answer could refer to. No earlier request is
  // tried in its place.
  if (!entry?.authRequestId || !entry.authSourceSlug) return undefined
  return {
    type: 'credential',
    requestId: entry.authRequestId,
    sessionId,
    sourceSlug: entry.authSourceSlug,
    sourceName: entry.authSourceName || entry.authSourceSlug,
    mode: entry.authCredentialMode ?? 'bearer',
    labels: entry.authLabels,
    description: entry.authDescription,
    hint: entry.authHint,
    headerName: entry.authHeaderName,
    headerNames: entry.authHeaderNames,
    sourceUrl: entry.authSourceUrl,
    passwordRequired: entry.authPasswordRequired,
  }
}
