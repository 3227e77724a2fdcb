/*
 * Takes the tool calls of one model response from check to result. The checks, first the
 * application's PreToolUse hook and then the permission decision, start for all calls at once; the
 * runs wait for those earlier calls that they must not overtake. Refusals, interruptions and
 * errors thrown by a tool become error results under the id of their call, so that the model can
 * read the reason. What hooks want to tell the model is gathered by call id on the way and
 * returned when the calls have ended.
 */
import { errorText } from '../../common/error-text'
import type { ToolUseBlock } from '../agent-sdk/messages-api'
import type { ApprovedWrite, HookAnswer, HookInput, SdkToolResultBlock } from '../agent-sdk/types'
import { atJudgedPaths, type JudgedPaths, realPathsOf } from './judged-paths'
import { splitInput } from './offered-tools'
import { decideToolCall } from './permission-flow'
import type { Conversation, OfferedTool, QueryScope } from './query-scope'
import type { ToolContext, ToolOutcome } from './tools/tool-types'

const PROGRESS_MS = 5_000
export const INTERRUPTED = 'The turn was interrupted before this call was run.'

/** A call that came through the checks, or the reason why not. */
type CheckedCall =
  | {
      tool: OfferedTool
      input: Record<string, unknown>
      /**
       * Leads from a path in the input to the real path found for it during the check; the tool
       * runs under this map.
       */
      judgedPaths: JudgedPaths
      approvedWrites?: readonly ApprovedWrite[]
    }
  | { refusal: string }

/** What a hook has to tell the model, and which of the user's messages that is. */
interface Note {
  text: string
  promptIds: string[]
}

/**
 * Runs all calls of one response, hands on each result as it comes, and answers what the hooks have to tell the model.
 * The checks run at the same time, so that several questions can wait for the user.
 */
export async function runToolCalls(
  scope: QueryScope,
  conversation: Conversation,
  calls: readonly ToolUseBlock[],
  onResult: (result: SdkToolResultBlock) => void,
): Promise<Note[]> {
  // Keyed by call id, because hooks answer in any order while the notes are returned in the order
  // of the calls.
  const notes = new Map<string, Note>()
  const earlier: { tool?: OfferedTool; ended: Promise<void> }[] = []
  for (const call of calls) {
    const tool = conversation.tools.get(call.name)
    // Looks only at calls before this one, so no two calls can wait for each other. For Read,
    // Edit, Read the Edit waits for the first Read, and the last Read waits for the Edit.
    const before = Promise.all(earlier.flatMap(other => (waitsFor(tool, other.tool) ? other.ended : [])))
    const tellModel = (note: Note) => notes.set(call.id, note)
    const result = checkCall(scope, conversation, call, tellModel).then(async checked => {
      // Comes after the check, so an earlier call that still runs doesn't delay the question to
      // the user. A refusal waits here as well.
      await before
      if ('refusal' in checked) return failed(call, checked.refusal)
      // Asked as late as possible, because the interruption may come while a question is open or
      // an earlier call is running.
      if (scope.parent.interrupted.aborted) return failed(call, INTERRUPTED)
      return runCall(scope, conversation, call, checked)
    })
    // The end includes handing on the result: a call that waits for this one starts after onResult
    // has been called for it.
    earlier.push({ tool, ended: result.then(onResult) })
  }
  await Promise.all(earlier.map(({ ended }) => ended))
  return calls.flatMap(call => notes.get(call.id) ?? [])
}

/** Reads run side by side, and so do the tools of servers. Nothing overtakes a change, and a change overtakes nothing. */
function waitsFor(tool: OfferedTool | undefined, earlier: OfferedTool | undefined): boolean {
  // A call of an unknown tool ends as a refusal and changes nothing, so it neither waits nor is
  // waited for.
  if (!tool || !earlier) return false
  // The last condition works in one direction: a plain read waits for an earlier server tool that
  // is no plain read, but that server tool wouldn't wait for an earlier plain read.
  return tool.runsInTurn || earlier.runsInTurn || (tool.isPlainRead && !earlier.isPlainRead)
}

export const failed = (call: ToolUseBlock, text: string): SdkToolResultBlock => ({
  type: 'tool_result',
  tool_use_id: call.id,
  content: text,
  is_error: true,
})

/** Asks the application's hooks; without one for the event everything goes on. */
export async function callHook({ options, parent }: QueryScope, input: HookInput): Promise<HookAnswer> {
  if (!options.hooks.includes(input.hook_event_name)) return { continue: true }
  try {
    return await parent.ask('hook', input)
  } catch (error) {
    // A hook that fails counts as a refusal with the error as its reason; otherwise a broken hook
    // would let through what it was there to stop.
    return { continue: false, decision: 'block', reason: errorText(error) }
  }
}

async function checkCall(
  scope: QueryScope,
  { tools, parentToolUseId }: Conversation,
  call: ToolUseBlock,
  tellModel: (note: Note) => void,
): Promise<CheckedCall> {
  const tool = tools.get(call.name)
  // ownPurpose is kept from both the hook and the permission decision. It is merged back before
  // the run, where a field of the same name in the decided input wins.
  const { input: given, ownPurpose } = splitInput(tool, call.input)
  const givenPaths = realPathsOf(call.name, given)
  const answer = await callHook(scope, {
    hook_event_name: 'PreToolUse',
    tool_name: call.name,
    tool_use_id: call.id,
    tool_input: given,
    ...(givenPaths.size > 0 && { real_paths: [...givenPaths].map(([path, realPath]) => ({ path, realPath })) }),
    parent_tool_use_id: parentToolUseId,
  })
  if (!answer.continue) return { refusal: answer.reason }
  const { additionalContext, promptIds = [], approvedWrites, updatedInput = given } = answer.hookSpecificOutput ?? {}
  // Noted before the remaining checks, so the text reaches the model even when the call is then
  // denied. When the hook itself refuses, its reason is the answer instead.
  if (additionalContext) tellModel({ text: additionalContext, promptIds })
  // Comes after the hook, which therefore hears of calls to unknown tools, too.
  if (!tool) return { refusal: `No such tool available: ${call.name}` }
  // Of two entries for one path the later wins: the real path found before the hook was asked,
  // since that is what the hook judged. Paths that the hook itself put into the input are resolved
  // now.
  const judgedPaths = new Map([...realPathsOf(call.name, updatedInput), ...givenPaths])

  // The decision is about the input as the hook left it, not as the model wrote it.
  const request = {
    name: call.name,
    input: updatedInput,
    isPlainRead: tool.isPlainRead,
    isSandboxed: call.name === 'Bash' && (await runsInSandbox(scope, updatedInput)),
  }
  try {
    const decision = await decideToolCall(request, scope.options, (toolName, input) =>
      scope.parent.ask('permission', { toolName, input }),
    )
    if (decision.behavior === 'deny') return { refusal: decision.message }
    return { tool, input: { ...ownPurpose, ...decision.updatedInput }, judgedPaths, approvedWrites }
  } catch (error) {
    return { refusal: errorText(error) }
  }
}

/** A sandbox that is there but cannot start fails the call later, so nobody has to be asked for it either. */
async function runsInSandbox({ options, env }: QueryScope, input: Record<string, unknown>): Promise<boolean> {
  const { sandboxAvailability, wantsSandbox } = await import('./sandbox')
  // Availability is looked up only if the options and the input want a sandbox at all.
  return wantsSandbox(options, input) && (await sandboxAvailability(env)).state !== 'missing'
}

async function runCall(
  scope: QueryScope,
  conversation: Conversation,
  call: ToolUseBlock,
  { tool, input, judgedPaths, approvedWrites }: Extract<CheckedCall, { tool: OfferedTool }>,
): Promise<SdkToolResultBlock> {
  const startedAt = performance.now()
  const progress = setInterval(() => {
    // Calls within a nested conversation, which have a parent call, send no progress.
    if (conversation.parentToolUseId !== null) return
    scope.parent.send({
      type: 'tool_progress',
      tool_use_id: call.id,
      tool_name: call.name,
      parent_tool_use_id: null,
      elapsed_seconds: Math.round((performance.now() - startedAt) / 1_000),
    })
  }, PROGRESS_MS)
  try {
    // The approved writes come from the hook's answer and travel in the context, apart from the
    // input that the model wrote.
    const context = { ...contextOf(scope, conversation, call), approvedWrites }
    return toResult(call, await atJudgedPaths(judgedPaths, () => tool.run(input, context)))
  } catch (error) {
    return failed(call, errorText(error))
  } finally {
    // Without this the timer would go on sending progress for a call that has already ended or
    // failed.
    clearInterval(progress)
  }
}

function toResult(call: ToolUseBlock, { content, isError, structuredContent }: ToolOutcome): SdkToolResultBlock {
  // The endpoint refuses empty texts within a list.
  const blocks = typeof content === 'string' ? [] : content.filter(block => block.type !== 'text' || block.text !== '')
  // A list with nothing but empty texts becomes an empty string: [{ text: '' }] is filtered to [],
  // and content is then ''.
  return {
    type: 'tool_result',
    tool_use_id: call.id,
    content: blocks.length > 0 ? blocks : typeof content === 'string' ? content : '',
    is_error: isError ?? false,
    ...(structuredContent && { structuredContent }),
  }
}

const contextOf = (scope: QueryScope, conversation: Conversation, call: ToolUseBlock): ToolContext => ({
  toolUseId: call.id,
  sessionId: scope.sessionId,
  cwd: process.cwd(),
  env: scope.env,
  options: scope.options,
  configFolder: scope.configFolder,
  signal: conversation.signal,
  skills: scope.skills,
  background: scope.background,
  knownFiles: conversation.store,
  // Without the option, or without paths, the list comes back as it is and the parent isn't asked.
  readableFiles: async paths =>
    scope.options.readableFiles && paths.length > 0 ? scope.parent.ask('readable', { paths }) : paths,
  ask: request => scope.ask(request),
  runConversation: nested => scope.runConversation(nested),
  callHook: input => callHook(scope, input),
})
