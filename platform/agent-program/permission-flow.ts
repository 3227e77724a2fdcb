/*
 * Decides on a tool call in three steps: settings that allow it, then settings that rule out a
 * question, then the application's own answer. Nothing is kept between calls.
 */
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { PermissionAnswer } from '../agent-sdk/types'

export interface ToolRequest {
  name: string
  input: Record<string, unknown>
  /** Changes nothing. */
  isPlainRead: boolean
  /** Will run inside the sandbox. */
  isSandboxed: boolean
}

type PermissionSettings = Pick<
  ProgramOptions,
  'allowedTools' | 'permissionMode' | 'allowDangerouslySkipPermissions' | 'canUseTool' | 'sandbox'
>

/**
 * The mode alone isn't enough; without the second flag the call goes on to the later checks.
 */
export const skipsPermissions = (options: PermissionSettings): boolean =>
  options.permissionMode === 'bypassPermissions' && options.allowDangerouslySkipPermissions === true

/** Whether a tool may run, and with which input. The application is asked only when no setting decides. */
export async function decideToolCall(
  request: ToolRequest,
  options: PermissionSettings,
  askApplication: (toolName: string, input: Record<string, unknown>) => Promise<PermissionAnswer>,
): Promise<PermissionAnswer> {
  const { name, input, isPlainRead, isSandboxed } = request
  // Comes before the check for `dontAsk`, so `allowedTools: ['Bash']` still lets Bash run in that
  // mode.
  const runsUnasked =
    isPlainRead ||
    skipsPermissions(options) ||
    options.allowedTools?.includes(name) ||
    (isSandboxed && options.sandbox?.autoAllowBashIfSandboxed)
  if (runsUnasked) return { behavior: 'allow', updatedInput: input }
  if (options.permissionMode === 'dontAsk' || !options.canUseTool) {
    return { behavior: 'deny', message: `${name} needs a permission, and nobody can be asked for it here.` }
  }
  return askApplication(name, input)
}
