/*
 * Puts a check result of type prompt before the user and turns the answer into the hook's answer.
 * The request is audited, then parked in host.pendingPermissions; whoever settles it calls the
 * stored resolve with a boolean, and the hook waits until then.
 */
import type { HookAnswer, PreToolUseInput } from '../../../platform/agent-sdk/types'
import type { PreToolUseCheckResult } from '../../permissions/checks/check-types'
import type { TurnHost } from './turn-host'

type Prompt = Extract<PreToolUseCheckResult, { type: 'prompt' }>

/** Asks the user whether a tool call may run, and waits for the answer however long that takes. */
export async function requestPermission(
  host: TurnHost,
  { tool_name: toolName, tool_use_id: toolUseId }: PreToolUseInput,
  { type: _type, promptType, modifiedInput, ...question }: Prompt,
): Promise<HookAnswer> {
  // Audit entry, pending entry and request share this id, so they can be matched: call t1 gives
  // perm-t1.
  const requestId = `perm-${toolUseId}`
  const { command, description, reason } = question
  host.debug(`[PreToolUse] Requesting permission for ${toolName}: ${command}`)
  host.emitSecurityAudit({
    sessionId: host.modeSessionId,
    category: 'permission',
    action: 'permission_prompted',
    requestId,
    toolName,
    toolUseId,
    permissionMode: host.permissionManager.getPermissionMode(),
    reason,
    detail: description,
    metadata: { promptType },
  })
  const { onPermissionRequest } = host
  // With no handler nothing would settle the promise, so the call is refused at once.
  if (!onPermissionRequest) return refuse('No permission handler available')

  const isAllowed = await new Promise<boolean>(resolve => {
    // Stored before the handler runs, so that an answer given from within it already finds its
    // entry.
    host.pendingPermissions.set(requestId, { resolve, toolName, command, promptType })
    onPermissionRequest({ requestId, toolName, type: promptType, ...question })
  })
  if (!isAllowed) return refuse('User denied permission')
  return modifiedInput
    ? { continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput: { ...modifiedInput } } }
    : { continue: true }
}

/** The model reads the reason as it is. */
export const refuse = (reason: string): HookAnswer => ({ continue: false, decision: 'block', reason })
