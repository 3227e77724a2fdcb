/*
 * Decides whether a tool call must wait for the user, and words the question if so; `undefined`
 * lets the call go on. There are two entries, one for Ask to Edit and one for Execute without an
 * enforced sandbox, and they share the helpers for file writes, read-only commands and earlier
 * approvals. The helpers look approvals up in `permissionManager` by kind and text, and nothing is
 * recorded here. The text in a question's `command` is the one that is looked up on the next call,
 * so both must be built alike.
 */
import { isAbsolute, resolve } from 'node:path'
import {
  type FilePermissionMode,
  isNativeFullAccess,
  type PermissionMode,
} from '../../../common/config/permission-modes'
import type { BashSandboxStatus } from '../../../common/config/permissions'
import { type PermissionsContext, permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import type { ApprovalLookup, DebugCallback, PromptDecision, ToolInput } from '../checks/check-types'
import { isReadOnlyBashCommandWithConfig } from '../commands/rejection'
import { showRealPath } from '../fence/paths'
import { isApiEndpointAllowed, shouldAllowToolInMode } from '../modes/explore-rules'
import {
  type ApiSourceCall,
  FILE_WRITE_TOOLS_FOR_FENCE,
  getToolTargetPaths,
  parseApiSourceTool,
} from '../modes/tool-names'
import { classifyAdminApproval } from './admin-approval'
import { readRequestHosts } from './network-command'
import { isHighRiskWindowsCommandWithoutSandbox } from './windows-shell'

export interface PromptContext {
  permissionManager: ApprovalLookup
  permissionsContext: PermissionsContext
  /**
   * Only the check of MCP tools uses it.
   */
  plansFolderPath?: string
  /** The folder in which the agent program runs. Relative paths start here. */
  toolCwd?: string
  onDebug?: DebugCallback
}

/** The question that Ask to Edit puts to the user before a call, if any. */
export function shouldPromptInAskMode(
  toolName: string,
  input: ToolInput,
  context: PromptContext,
): PromptDecision | undefined {
  // Has to come first: the name starts with `mcp__` and would otherwise reach the MCP branch
  // below.
  if (isHostManagedWorkspaceContentMutation(toolName)) {
    context.onDebug?.(`Auto-allowing Host-managed Workspace content mutation: ${toolName}`)
    return undefined
  }
  if (FILE_WRITE_TOOLS_FOR_FENCE.has(toolName)) return askForFileWrite(toolName, input, context)
  if (toolName === 'Bash') return askForCommand(textOf(input.command), context)
  // Has to come before the prefix check, since API tools may be named `mcp__…` too.
  // `mcp__crm__api_crm` with a method and a path is judged by its endpoint; without them it counts
  // as an ordinary MCP tool.
  const apiCall = parseApiSourceTool(toolName, input)
  if (apiCall) return askForApiCall(apiCall, context)
  // Tools of other kinds, such as Read, raise no question here.
  return toolName.startsWith('mcp__') ? askForMcpTool(toolName, input, context) : undefined
}

/** The host itself delivers these files. */
export const isHostManagedWorkspaceContentMutation = (toolName: string): boolean =>
  toolName.trim().toLowerCase() === 'mcp__workspace__present_files'

/**
 * Input comes from the agent and may lack the field or hold another type. An empty text then
 * stands for it, so the callers can use string methods.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

function askForFileWrite(toolName: string, input: ToolInput, context: PromptContext): PromptDecision | undefined {
  // Approvals are matched by text, so each path is first made absolute: `a.md` in `/work/w`
  // becomes `/work/w/a.md`. A path with a leading `~` stays as written, since `resolve` would
  // treat `~` as a folder name.
  const targets = getToolTargetPaths(input).map(target => {
    if (target.startsWith('~')) return target
    return showRealPath(isAbsolute(target) ? target : resolve(context.toolCwd ?? '', target))
  })
  // Only files that still lack approval get into the question. If `/a` is approved, a call that
  // names `/a` and `/b` asks about `/b`.
  const unapproved = targets.filter(target => !context.permissionManager.isCommandWhitelisted(target, 'path'))
  // The length check matters: a call that names no file also has an empty `unapproved`, but it
  // must ask, and does so with "unknown" as its path.
  if (targets.length > 0 && unapproved.length === 0) return undefined
  // A call that names several files shows them all, since the tool decides which one it writes.
  const path = [...new Set(unapproved)].join(', ') || 'unknown'
  return { promptType: 'file_write', description: `${toolName}: ${path}`, command: path }
}

function askForCommand(command: string, context: PromptContext): PromptDecision | undefined {
  // Comes before every other check, so neither an approved command nor an approved host can
  // replace an administrator approval.
  const adminApproval = classifyAdminApproval(command)
  if (adminApproval) return adminApproval
  if (isReadOnly(command, context) || isApproved(command, context)) return undefined
  // All hosts must be approved, not just one. A command that is not a plain request gives
  // `undefined`, which makes the condition fail and leads to the question. An empty list, for
  // which `every` would be true, is not returned by `readRequestHosts`.
  if (readRequestHosts(command)?.every(name => context.permissionManager.isDomainWhitelisted(name))) return undefined
  return { promptType: 'bash', description: `Execute: ${command}`, command }
}

const isReadOnly = (command: string, { permissionsContext }: PromptContext): boolean =>
  isReadOnlyBashCommandWithConfig(command, permissionsConfigCache.getMergedConfig(permissionsContext))

/**
 * The second check runs at lookup too, so a dangerous command asks even where an approval matches
 * it.
 */
const isApproved = (command: string, { permissionManager }: PromptContext): boolean =>
  permissionManager.isCommandWhitelisted(command, 'command') && !permissionManager.isDangerousCommand(command)

function askForApiCall({ method, path }: ApiSourceCall, context: PromptContext): PromptDecision | undefined {
  // Approvals are compared as text, so `post` and `POST` must give the same endpoint, "POST /a".
  const verb = method.toUpperCase()
  if (verb === 'GET' || isApiEndpointAllowed(verb, path, context.permissionsContext)) return undefined
  const endpoint = `${verb} ${path}`
  if (context.permissionManager.isCommandWhitelisted(endpoint, 'endpoint')) return undefined
  return { promptType: 'api_mutation', description: `API: ${endpoint}`, command: endpoint }
}

/** The built-in rules tell reading tools from changing ones here; a workspace's own rules widen Explore only. */
function askForMcpTool(toolName: string, input: ToolInput, context: PromptContext): PromptDecision | undefined {
  const { plansFolderPath, permissionManager } = context
  // Judged by the rules of the mode 'safe', whichever mode the session is in. Only the plans
  // folder is passed on, so the workspace's own rules stay out of the decision.
  if (shouldAllowToolInMode(toolName, input, 'safe', { plansFolderPath }).allowed) return undefined
  if (permissionManager.isCommandWhitelisted(toolName, 'tool')) return undefined
  // For display only: `mcp__crm__list_people` is shown as "crm/list_people". The question's
  // `command` keeps the full name, since approvals are looked up by it.
  const name = toolName.slice('mcp__'.length).replaceAll('__', '/')
  return { promptType: 'mcp_mutation', description: `MCP: ${name}`, command: toolName }
}

export interface SandboxPromptContext extends PromptContext {
  permissionMode: PermissionMode
  filePermissionMode: FilePermissionMode
  sandboxStatus?: BashSandboxStatus
}

const DEGRADED_IMPACT =
  'Execute mode can auto-run read-only commands, but writes or non-read-only Bash need approval until Bash sandbox is enforced.'

/** Execute relies on the sandbox. Where there is none, it asks before it changes anything. */
export function shouldPromptForSandboxDegradedExecute(
  toolName: string,
  input: ToolInput,
  context: SandboxPromptContext,
): PromptDecision | undefined {
  const { permissionMode, filePermissionMode, sandboxStatus } = context
  if (permissionMode !== 'allow-all' || isNativeFullAccess(permissionMode, filePermissionMode)) return undefined
  // An unknown status counts like an enforced one here and raises no question.
  if (!sandboxStatus || sandboxStatus.status === 'enforced') return undefined
  const isWindows = sandboxStatus.platform === 'win32'
  const explanation = { reason: sandboxStatus.reason, impact: DEGRADED_IMPACT }
  if (FILE_WRITE_TOOLS_FOR_FENCE.has(toolName)) {
    if (isWindows) {
      context.onDebug?.(
        `Auto-allowing workspace-scoped ${toolName} on Windows; default file-scope checks already passed.`,
      )
      return undefined
    }
    const question = askForFileWrite(toolName, input, context)
    // The explanation is spread last, so its reason and impact win over those of the question.
    // When all files are approved there is no question to extend, and `undefined` is passed on.
    return question && { ...question, ...explanation }
  }
  const command = textOf(input.command)
  // Tools other than Bash and the file writers end here without a question, as do blank commands,
  // which have nothing to run.
  if (toolName !== 'Bash' || !command.trim() || isReadOnly(command, context)) return undefined
  // On Windows the list of risky commands decides first: `npm test` passes there without an
  // approval, while on other platforms it goes on to the lookup below.
  if (isWindows && !isHighRiskWindowsCommandWithoutSandbox(command)) return undefined
  // Counts approvals of commands only. Approved hosts are not consulted, so a `curl` request that
  // Ask to Edit lets through on account of its host can still ask here.
  if (isApproved(command, context)) return undefined
  const description = `Execute without enforced Bash sandbox: ${command}`
  return { promptType: 'bash', description, command, ...explanation }
}
