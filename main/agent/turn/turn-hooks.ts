/*
 * Connects a turn to the two places where the agent SDK lets its host decide: hook events and the
 * permission callback. The hook map puts the gate's verdict on PreToolUse, adds debug lines for
 * subagents, and then takes in the matchers of the automations, event by event. The permission
 * callback looks at nothing but a Bash call that wants to leave its sandbox, and lets the rest
 * pass with unchanged input.
 */
import { isNativeFullAccess, type PermissionMode } from '../../../common/config/permission-modes'
import type { CanUseTool, HookCallback, HookEventName, HookMap } from '../../../platform/agent-sdk/types'
import type { ToolCallGate } from './tool-call-gate'
import type { TurnHost } from './turn-host'

/** What the agent program asks and tells during an attempt; the workspace's automations come last. */
export function buildTurnHooks(host: TurnHost, gate: ToolCallGate): HookMap {
  const logSubagent: HookCallback = async input => {
    if (input.hook_event_name === 'SubagentStart') {
      host.debug(`[SubagentStart] ${input.agent_id} (${input.agent_type})`)
    } else if (input.hook_event_name === 'SubagentStop') {
      host.debug(`[SubagentStop] ${input.agent_id}, transcript: ${input.agent_transcript_path ?? 'none'}`)
    }
    return { continue: true }
  }
  const hooks: HookMap = {
    PreToolUse: [
      { callbacks: [async input => (input.hook_event_name === 'PreToolUse' ? gate.check(input) : { continue: true })] },
    ],
    SubagentStart: [{ callbacks: [logSubagent] }],
    SubagentStop: [{ callbacks: [logSubagent] }],
  }
  const automationHooks = host.config.automationSystem?.buildSdkHooks() ?? {}
  const events = (Object.keys(automationHooks) as HookEventName[]).filter(event => automationHooks[event]?.length)
  if (events.length > 0) host.debug(`Automation hooks: ${events.join(', ')}`)
  // Automations are appended, so an automation for PreToolUse gives the list gate, automation. A
  // plain assignment would replace the gate for that event.
  for (const event of events) hooks[event] = [...(hooks[event] ?? []), ...(automationHooks[event] ?? [])]
  return hooks
}

/** The agent program asks this only where it doesn't skip its own permission questions. The hooks have decided by then. */
export function createPermissionCallback(host: TurnHost, mode: PermissionMode): CanUseTool {
  return async (toolName, input) => {
    // The flag has to be exactly `true`, and on Bash. A string or a missing flag counts as staying
    // inside the sandbox.
    const leavesSandbox = toolName === 'Bash' && input.dangerouslyDisableSandbox === true
    if (!leavesSandbox || isNativeFullAccess(mode, host.config.filePermissionMode ?? 'default')) {
      return { behavior: 'allow', updatedInput: input }
    }
    return {
      behavior: 'deny',
      message: 'Bash sandbox bypass was rejected. `dangerouslyDisableSandbox` cannot be used from Korvane tool calls.',
    }
  }
}
