/*
 * Turns a question of the agent program into calls on the options of the query, and gives back
 * what they answer. Hook and permission callbacks that throw become refusals, so the program still
 * gets a proper answer. An unknown tool server or a failing `readableFiles` rejects instead, and
 * the caller has to report that.
 */
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../common/error-text'
import type { ParentQuestion } from './protocol'
import type { ApprovedWrite, HookAnswer, HookInput, HookMap, PermissionAnswer, QueryOptions } from './types'

/** Answers what the agent program asks, through the callbacks and tool servers of the query. */
export async function answerQuestion(
  { kind, ask }: ParentQuestion,
  options: QueryOptions,
  signal: AbortSignal,
): Promise<HookAnswer | PermissionAnswer | CallToolResult | string[]> {
  switch (kind) {
    case 'hook':
      return runHooks(options.hooks ?? {}, ask)
    case 'permission':
      return askPermission(options, ask.toolName, ask.input)
    case 'tool': {
      const server = options.mcpServers?.[ask.server]
      // Servers of another type are refused just like a name that is not configured: only an
      // in-process one has an `instance` to call.
      if (server?.type !== 'sdk') throw new Error(`No such tool server: ${ask.server}`)
      return server.instance.callTool(ask.tool, ask.input, signal)
    }
    case 'readable':
      // Without a callback no path is held back.
      return options.readableFiles ? options.readableFiles(ask.paths) : ask.paths
  }
}

/** Every callback sees the input as the one before left it. The first refusal counts. */
async function runHooks(hooks: HookMap, input: HookInput): Promise<HookAnswer> {
  let current = input
  let updatedInput: Record<string, unknown> | undefined
  const contexts: string[] = []
  const promptIds: string[] = []
  const approvedWrites: ApprovedWrite[] = []
  // Groups and their callbacks run in the order given, one at a time, since each may change the
  // input for the next.
  for (const callback of (hooks[input.hook_event_name] ?? []).flatMap(group => group.callbacks)) {
    let answer: HookAnswer
    try {
      answer = await callback(current)
    } catch (error) {
      // A check that could not finish counts as a refusal, and the callbacks after it don't run.
      return { continue: false, decision: 'block', reason: errorText(error) }
    }
    // The refusal goes out as it is; contexts and rewritten input gathered so far are dropped.
    if (!answer.continue) return answer
    const output = answer.hookSpecificOutput
    approvedWrites.push(...(output?.approvedWrites ?? []))
    promptIds.push(...(output?.promptIds ?? []))
    if (output?.additionalContext) contexts.push(output.additionalContext)
    if (output?.updatedInput && current.hook_event_name === 'PreToolUse') {
      updatedInput = output.updatedInput
      // The new input replaces the old one whole, without merging, so the last rewrite wins. The
      // copy leaves the caller's object as it was.
      current = { ...current, tool_input: updatedInput }
    }
  }
  if (!updatedInput && contexts.length + approvedWrites.length === 0) return { continue: true }
  return {
    continue: true,
    hookSpecificOutput: {
      hookEventName: 'PreToolUse',
      updatedInput,
      ...(approvedWrites.length > 0 && { approvedWrites }),
      ...(promptIds.length > 0 && { promptIds }),
      additionalContext: contexts.length > 0 ? contexts.join('\n\n') : undefined,
    },
  }
}

async function askPermission(
  { canUseTool }: QueryOptions,
  toolName: string,
  input: Record<string, unknown>,
): Promise<PermissionAnswer> {
  try {
    // The `await` is needed: without it a rejected promise would leave this function past the
    // `catch`.
    if (canUseTool) return await canUseTool(toolName, input)
    return { behavior: 'deny', message: `Nobody can be asked for permission to use ${toolName}.` }
  } catch (error) {
    return { behavior: 'deny', message: errorText(error) }
  }
}
