/*
 * Applies the start and the result of a tool call to the session's transcript, stores the session
 * and tells the pages. Both events find their message by toolUseId: a start appends it or
 * completes it, a result ends it or, when no start was seen, appends it already ended. Repeated
 * events are therefore expected, and what was known before the change decides whether they are
 * traced and published again. The result of a parent task also closes the calls still open beneath
 * it.
 */
import type { SessionMessage, ToolDisplayMeta } from '../../../common/sessions/session-types'
import type { AgentEventOf } from '../../agent/events/agent-event'
import { PARENT_TASK_TOOLS } from '../../agent/events/tool-calls'
import { formatPathsToRelative, formatToolInputPaths } from '../../config/files/tool-path-display'
import { resolveAgentSessionFolders, resolveRuntimeWorkspaceId } from '../../config/sessions/agent-session-folders'
import { canDeliverFiles } from '../../tools/workspace-server/workspace-tool-callbacks'
import { shouldActivateBrowserOverlay } from '../agents/browser-overlay'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { EventHandlers, EventServices } from './event-handlers'
import { describeGeneratedImages } from './image-results'
import { extractShellExecutionTraceDetails } from './shell-trace'
import { findToolCall, isTerminal } from './tool-calls'
import { officialToolDisplayMeta, resolveToolDisplayMeta } from './tool-display'
import { classifyToolResultError } from './tool-failure'
import { isShellExecutionToolName } from './tool-names'
import { shouldTraceAgentToolEvent, shouldTraceCompleteShellToolInput, traceAgentToolOperation } from './tool-trace'

const MAX_PERSISTED_RESULT_CHARS = 200_000

export const toolEvents: EventHandlers<'tool_start' | 'tool_result'> = {
  /** Comes twice when the tool's input was not known at first. */
  async tool_start(services, session, event) {
    const { deltas, publisher, persistence } = services
    const { toolName, toolUseId, turnId, parentToolUseId } = event
    // Runs before the first await and before the call is appended, so that text streamed so far is
    // dealt with ahead of the tool's message.
    deltas.markPendingDeltaAsIntermediate(session, turnId, parentToolUseId)
    deltas.flushDelta(session)
    // An agent without the tool for it could only be asked in vain about the files that it wrote.
    if (canDeliverFiles(session.systemPromptPreset)) {
      // The guard gets the event with its input as the agent sent it, not the version with
      // reformatted paths made below.
      session.finalFileDeliveryGuard.observeToolStart({ ...event, hiddenRoots: privateFolders(session) })
    }

    const toolInput = formatToolInputPaths(event.input)
    const hasInput = Object.keys(toolInput).length > 0
    // An official name needs no input. For other tools the lookup waits until there is input,
    // since a skill, for one, is named only there; until then the display data stays undefined and
    // a later start can fill it in.
    const official = officialToolDisplayMeta(toolName)
    const displayMeta =
      official ?? (hasInput ? await resolveToolDisplayMeta(toolName, toolInput, session.workspace.rootPath) : undefined)
    const description = {
      toolIntent: event.intent,
      toolDisplayName: official?.displayName ?? event.displayName,
      toolDisplayMeta: displayMeta,
    }
    // Looked up only after the await above, so that a message added in the meantime is found and
    // not appended a second time.
    const known = findToolCall(session, toolUseId)
    // Has to come before the call is completed, because it compares the new input with the input
    // known so far.
    traceStart(session, event, known)
    const call = known
      ? completeCall(services, session, known, {
          toolInput: hasInput ? toolInput : undefined,
          parentToolUseId,
          ...description,
        })
      : services.transcript.append(session, {
          role: 'tool',
          content: `Running ${toolName}...`,
          toolStatus: 'executing',
          toolName,
          toolUseId,
          toolInput,
          turnId,
          parentToolUseId,
          ...description,
        })
    // It may run for long, and change things outside. A kill must not hide that.
    persistence.persistSession(session)
    // Uses the display data of this event, not what the message already held.
    showBrowserControl(services, session, event, displayMeta)
    // A repeated start is published only if it brings the first input. A start with {} is sent, a
    // second one with {command: "ls"} is sent too, and a third is stored but not sent. This relies
    // on "known" still holding the input from before the change.
    if (known && !(hasInput && isEmpty(known.toolInput))) return
    const { toolIntent, toolDisplayName, toolDisplayMeta, timestamp } = call
    const shown = { toolIntent, toolDisplayName, toolDisplayMeta, timestamp }
    const fields = { toolName, toolUseId, toolInput, turnId, parentToolUseId }
    publisher.send(session, { type: 'tool_start', ...fields, ...shown })
  },

  tool_result: applyToolResult,
}

/** The new input counts; of everything else, what was known first. */
function completeCall(
  { transcript }: EventServices,
  session: ManagedSession,
  known: Readonly<SessionMessage>,
  news: Partial<SessionMessage>,
): Readonly<SessionMessage> {
  // With || an empty text counts as unknown and gives way to the news; with ?? only a missing
  // value does. A start without input passes undefined here and so can't wipe an input that is
  // already stored.
  const changed = transcript.change(session, known.id, {
    toolInput: news.toolInput ?? known.toolInput,
    parentToolUseId: known.parentToolUseId || news.parentToolUseId,
    toolIntent: known.toolIntent || news.toolIntent,
    toolDisplayName: known.toolDisplayName || news.toolDisplayName,
    toolDisplayMeta: known.toolDisplayMeta ?? news.toolDisplayMeta,
  })
  return changed ?? known
}

function traceStart(
  session: ManagedSession,
  event: AgentEventOf<'tool_start'>,
  known?: Readonly<SessionMessage>,
): void {
  // A call leaves at most two start records here. Bash with {} is traced as "initial", the
  // following start with a command as "complete", and further ones not at all, because the known
  // input is no longer empty.
  const isInitial = shouldTraceAgentToolEvent('start', known)
  if (!isInitial && !shouldTraceCompleteShellToolInput(event.toolName, known, event.input)) return
  const { input } = event
  traceAgentToolOperation('start', {
    ...originOf(session, event),
    input,
    inputPhase: isInitial ? 'initial' : 'complete',
  })
}

function showBrowserControl(
  { browserPanes }: EventServices,
  { id }: ManagedSession,
  { toolName, input, displayName, intent }: AgentEventOf<'tool_start'>,
  displayMeta: ToolDisplayMeta | undefined,
): void {
  const manager = browserPanes.getBrowserPaneManager()
  // Most tools end here; only a call that the overlay check accepts may open a pane.
  if (!manager || !shouldActivateBrowserOverlay(toolName, input)) return
  // The session's pane must exist before control over it is announced.
  manager.getOrCreateForSession(id)
  manager.setAgentControl(id, { displayName: displayMeta?.displayName ?? displayName ?? toolName, intent })
}

async function applyToolResult(
  services: EventServices,
  session: ManagedSession,
  event: AgentEventOf<'tool_result'>,
): Promise<void> {
  const { publisher, persistence } = services
  const { toolUseId, toolName = 'unknown', structuredContent, turnId } = event
  // A failed call is not searched for images. When there is no image description, the text itself
  // is stored, shortened if need be.
  const images = event.isError ? undefined : describeGeneratedImages(toolName, event.result)
  const result = images ?? storedResult(event.result)
  // Text can turn a reported success into an error: "Error: no such file" and "[ERROR] x" count
  // after leading whitespace, "2 errors: x" does not.
  const isError = event.isError || /^\s*(?:\[ERROR\]|[Ee]rror:)/.test(result)
  session.finalFileDeliveryGuard.observeToolResult({ toolUseId, toolName, isError })

  const known = findToolCall(session, toolUseId)
  // Must be read before the outcome is written, since that sets a final status. The tracing and
  // publishing below depend on the earlier state.
  const wasTerminal = known !== undefined && isTerminal(known)
  sessionLog.info(
    `RESULT MATCH: toolUseId=${toolUseId}, found=${known !== undefined}, toolName=${toolName}, wasTerminal=${wasTerminal}`,
  )
  const outcome = {
    toolResult: result,
    toolStructuredContent: structuredContent,
    toolStatus: isError ? ('error' as const) : ('completed' as const),
    isError,
  }
  // A repeated result still overwrites the stored outcome. The late path gets toolName with its
  // default filled in, so that the new message has a name.
  const call = known
    ? endCall(services, session, known, event, outcome)
    : await appendLateCall(services, session, { ...event, toolName }, outcome)

  // Only the first result of a call is traced; a repetition would count the same operation twice.
  if (!wasTerminal) {
    const isShell = isShellExecutionToolName(toolName)
    traceAgentToolOperation('result', {
      ...originOf(session, { ...event, toolName }),
      resultChars: result.length,
      isError,
      shellExecutionTrace: isShell ? extractShellExecutionTraceDetails(structuredContent) : undefined,
      failure: classifyToolResultError(result, isError, structuredContent),
    })
  }
  // After the end, only a new text that isn't empty is published. "done" twice is sent once;
  // "done, 3 files" after it is sent again.
  if (!wasTerminal || (result && result !== known?.toolResult)) {
    // The parent comes from the stored call, because one known from the start takes precedence
    // over the one in this event.
    const { parentToolUseId, timestamp } = call
    const origin = { turnId, parentToolUseId }
    const fields = { toolUseId, toolName, result, structuredContent, isError, timestamp }
    publisher.send(session, { type: 'tool_result', ...fields, ...origin })
  }
  if (PARENT_TASK_TOOLS.includes(toolName) || toolName === 'TaskOutput') endOpenChildren(services, session, event)
  persistence.persistSession(session)
}

/**
 * The fields that a result always sets together, whether its message existed or is made now.
 */
type Outcome = Pick<SessionMessage, 'toolResult' | 'toolStructuredContent' | 'toolStatus' | 'isError'>

function endCall(
  { transcript }: EventServices,
  session: ManagedSession,
  known: Readonly<SessionMessage>,
  { toolName = '', parentToolUseId }: AgentEventOf<'tool_result'>,
  outcome: Outcome,
): Readonly<SessionMessage> {
  const official = officialToolDisplayMeta(toolName)
  // The outcome replaces what was there, while parent and display data only fill gaps that the
  // start left.
  const changed = transcript.change(session, known.id, {
    ...outcome,
    parentToolUseId: known.parentToolUseId || parentToolUseId,
    toolDisplayName: known.toolDisplayName || official?.displayName,
    toolDisplayMeta: known.toolDisplayMeta ?? official,
  })
  return changed ?? known
}

async function appendLateCall(
  { transcript }: EventServices,
  session: ManagedSession,
  { toolUseId, toolName, parentToolUseId }: AgentEventOf<'tool_result'> & { toolName: string },
  outcome: Outcome,
): Promise<SessionMessage> {
  sessionLog.info(`RESULT WITHOUT START: toolUseId=${toolUseId}, toolName=${toolName} (creating message from result)`)
  // The input is unknown here, so a skill gets no display data, while a source or built-in tool
  // can still be recognised by its name.
  const toolDisplayMeta = await resolveToolDisplayMeta(toolName, undefined, session.workspace.rootPath)
  const call = { toolName, toolUseId, toolDisplayMeta, parentToolUseId }
  return transcript.append(session, { role: 'tool', content: '', ...call, ...outcome })
}

/** A subagent that has ended does nothing more, whatever its last calls reported. */
function endOpenChildren(
  { transcript, publisher }: EventServices,
  session: ManagedSession,
  { toolUseId: parentToolUseId, toolName: parentName }: AgentEventOf<'tool_result'>,
): void {
  for (const child of session.messages) {
    const { toolUseId, toolName = 'unknown', toolResult: result = '', turnId } = child
    // Takes only direct children that have an id and haven't ended; a finished child keeps its
    // status and result.
    if (child.parentToolUseId !== parentToolUseId || !toolUseId || isTerminal(child)) continue
    // A result that the child already had is kept; otherwise it becomes an empty text. The status
    // is "completed" even if nothing was reported.
    transcript.change(session, child.id, { toolStatus: 'completed', toolResult: result })
    sessionLog.info(
      `CHILD AUTO-COMPLETED: toolUseId=${toolUseId}, toolName=${toolName} (parent ${parentName} completed)`,
    )
    publisher.send(session, { type: 'tool_result', toolUseId, toolName, result, turnId, parentToolUseId })
  }
}

/**
 * Paths are shortened before the length is measured. A text of 250,000 characters keeps its first
 * 200,000 and gets a note naming the full 250,000, so the stored text is slightly longer than the
 * limit.
 */
function storedResult(text: string): string {
  const result = formatPathsToRelative(text)
  if (result.length <= MAX_PERSISTED_RESULT_CHARS) return result
  const note = `[Truncated for storage: ${result.length.toLocaleString()} chars total]`
  return `${result.slice(0, MAX_PERSISTED_RESULT_CHARS)}\n\n${note}`
}

/**
 * Picks its fields by name, so that the input and result text of an event don't slip into the
 * trace with the rest.
 */
const originOf = (
  { id, workspace }: ManagedSession,
  {
    toolName,
    toolUseId,
    turnId,
    parentToolUseId,
  }: AgentEventOf<'tool_start'> | (AgentEventOf<'tool_result'> & { toolName: string }),
) => ({ sessionId: id, workspaceId: workspace.id, toolName, toolUseId, turnId, parentToolUseId })

/** What the agent writes here, the user doesn't see. */
function privateFolders({ id: sessionId, workspace, businessWorkspaceCode, agentId }: ManagedSession): string[] {
  // The folders belong to the runtime workspace id, which is resolved from the session's
  // workspace, business code and agent and so must be worked out first.
  const workspaceId = resolveRuntimeWorkspaceId({ workspaceId: workspace.id, businessWorkspaceCode, agentId })
  const { dataFolderPath, outputsFolderPath } = resolveAgentSessionFolders({ workspaceId, sessionId })
  return [dataFolderPath, outputsFolderPath]
}

/**
 * A call without any input counts as empty, just like {}.
 */
const isEmpty = (input: Record<string, unknown> = {}): boolean => Object.keys(input).length === 0
