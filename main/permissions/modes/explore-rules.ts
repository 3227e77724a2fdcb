/*
 * Decides whether a permission mode admits a tool call, and words the refusal when it doesn't. In
 * Explore a call passes through a chain of checks in which the first answer counts: fixed names,
 * browser tools, shell commands, file tools, blocked tools, API calls and then MCP tools. Commands
 * and file writes are judged by the neighbouring module, the rest here against one merged
 * configuration. That configuration comes from the cache if the caller gives a context, and
 * otherwise from the built-in safe rules.
 */
import type { PermissionMode } from '../../../common/config/permission-modes'
import { isOfficialMcpToolName } from '../../../common/official-tools'
import { getSessionSafeAllowedToolNames } from '../../../common/session-tool-flags'
import type { HookRefusal } from '../../../platform/agent-sdk/types'
import { FEATURE_FLAGS } from '../../config/feature-flags'
import { type PermissionsContext, permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { type MergedPermissionsConfig, SAFE_MODE_CONFIG } from '../../config/permission-rules/safe-mode-config'
import type { ToolInput } from '../checks/check-types'
import { judgeExploreCommand, judgeExploreFileTool } from './explore-writes'
import type { ToolPermissionOptions, ToolPermissionResult } from './mode-types'
import {
  type ApiSourceCall,
  FILE_WRITE_TOOLS_FOR_FENCE,
  normalizeBrowserToolName,
  parseApiSourceTool,
} from './tool-names'

/** Admitted under these names on any tool server. */
const ALWAYS_ALLOWED_TOOLS: readonly string[] = [
  'Read',
  'Glob',
  'Grep',
  'Task',
  'TaskOutput',
  'WebFetch',
  'WebSearch',
  'TodoWrite',
  'SubmitPlan',
  'Skill',
  'LSP',
  'browser_tool',
]

/**
 * Full names, compared exactly: the same tool name on another server isn't covered by this list.
 */
const READ_ONLY_WORKSPACE_MCP_TOOLS: ReadonlySet<string> = new Set([
  'mcp__workspace__knowledge_query',
  'mcp__workspace__memory_read',
  'mcp__workspace__memory_list',
  'mcp__workspace__user_profile',
  'mcp__workspace__task_list',
  'mcp__workspace__task_get',
  'mcp__workspace__scheduled_task_list',
])

const SESSION_TOOL_PREFIX = 'mcp__session__'

/** Whether the mode admits the call at all. Only Explore refuses; the other modes ask or run. */
export function shouldAllowToolInMode(
  toolName: string,
  input: ToolInput,
  mode: PermissionMode,
  options: ToolPermissionOptions = {},
): ToolPermissionResult {
  // These modes return before any rule is loaded, so the input isn't examined here at all.
  if (mode === 'allow-all' || mode === 'ask') return { allowed: true }
  // The two underscores keep the match to a whole tool name: "mcp__crm__Read" passes,
  // "mcp__crm__BulkRead" doesn't. The configured block list comes later and has no say over these
  // names.
  if (ALWAYS_ALLOWED_TOOLS.some(name => toolName === name || toolName.endsWith(`__${name}`))) return { allowed: true }
  if (normalizeBrowserToolName(toolName)) return { allowed: true }
  const config = getRules(options.permissionsContext)
  if (toolName === 'Bash') return judgeExploreCommand(input.command, config, options)
  // File tools may get no answer, when they name no file or there are no session folders. They
  // then go on to the checks below, which is how a Write without a path gets the general refusal.
  if (FILE_WRITE_TOOLS_FOR_FENCE.has(toolName)) {
    const decision = judgeExploreFileTool(toolName, input, config, options)
    if (decision) return decision
  }
  // Blocking comes before the API and read-only checks, so a blocked name stays refused even if a
  // pattern further down would admit it.
  if (config.blockedTools.has(toolName)) return refuse(getBlockReasonWithConfig(toolName, config))
  const apiCall = parseApiSourceTool(toolName, input)
  if (apiCall) return judgeApiCall(apiCall, config)
  // A name that got this far without the MCP prefix is admitted, so a built-in tool that must not
  // run in Explore has to be in the block list.
  return toolName.startsWith('mcp__') ? judgeMcpTool(toolName, config) : { allowed: true }
}

const getRules = (context?: PermissionsContext): MergedPermissionsConfig =>
  context ? permissionsConfigCache.getMergedConfig(context) : SAFE_MODE_CONFIG

const refuse = (reason: string): ToolPermissionResult => ({ allowed: false, reason })

function judgeApiCall({ method, path }: ApiSourceCall, config: MergedPermissionsConfig): ToolPermissionResult {
  if (isApiCallAllowedWithConfig(method, path, config)) return { allowed: true }
  return refuse(`API ${method} ${path} is blocked in ${config.displayName}. ${switchHint(config)} to make changes.`)
}

function judgeMcpTool(toolName: string, config: MergedPermissionsConfig): ToolPermissionResult {
  if (isOfficialMcpToolName(toolName) || READ_ONLY_WORKSPACE_MCP_TOOLS.has(toolName)) return { allowed: true }
  // Session tools are settled in this branch. The configured read-only patterns are not asked
  // about them.
  if (toolName.startsWith(SESSION_TOOL_PREFIX)) {
    const includeDeveloperFeedback = FEATURE_FLAGS.developerFeedback
    const allowed = getSessionSafeAllowedToolNames({ prefix: SESSION_TOOL_PREFIX, includeDeveloperFeedback })
    if (allowed.has(toolName)) return { allowed: true }
    return refuse(
      `Session configuration changes are blocked in ${config.displayName}. ` +
        `${switchHint(config)} to create, update, or delete sources and agents.`,
    )
  }
  if (isReadOnlyMcpToolWithConfig(toolName, config)) return { allowed: true }
  return refuse(getBlockReasonWithConfig(toolName, config))
}

/**
 * One matching pattern is enough, and an empty list admits nothing.
 */
export const isReadOnlyMcpToolWithConfig = (toolName: string, config: MergedPermissionsConfig): boolean =>
  config.readOnlyMcpPatterns.some(pattern => pattern.test(toolName))

export function isApiCallAllowedWithConfig(method: string, path: string, config: MergedPermissionsConfig): boolean {
  // Callers may write "get" or "Head". Rules are compared with the upper-case form, so a rule's
  // own method has to be in capitals to match.
  const verb = method.toUpperCase()
  if (verb === 'GET') return true
  // GET has passed already, even with an empty path. For other methods an empty path matches no
  // rule, so that a broad pattern can't admit a call whose path is unknown.
  return path !== '' && config.allowedApiEndpoints.some(rule => rule.method === verb && rule.pathPattern.test(path))
}

export const isApiEndpointAllowed = (method: string, path: string, context?: PermissionsContext): boolean =>
  isApiCallAllowedWithConfig(method, path, getRules(context))

const switchHint = ({ shortcutHint }: MergedPermissionsConfig): string =>
  `Switch to Ask or Allow All mode (${shortcutHint})`

/**
 * Names are told apart by exact match or prefix. "mcp__crm__api_crm" therefore gets the MCP
 * sentence, and NotebookEdit, which isn't among the file tools named here, gets the last one.
 */
export function getBlockReasonWithConfig(toolName: string, config: MergedPermissionsConfig): string {
  const inMode = `blocked in ${config.displayName}. ${switchHint(config)}`
  if (toolName === 'Bash') return `Bash commands are ${inMode} to run commands.`
  if (['Write', 'Edit', 'MultiEdit'].includes(toolName)) return `File modifications are ${inMode} to make changes.`
  if (toolName.startsWith('mcp__')) return `MCP write operations are ${inMode} to make changes.`
  if (toolName.startsWith('api_')) return `API mutations are ${inMode} to make changes.`
  return `${toolName} is ${inMode} to use this tool.`
}

/** The hook's answer that refuses a tool call; the model reads the reason. */
export const blockWithReason = (reason: string): HookRefusal => ({
  continue: false,
  decision: 'block',
  reason: `[ERROR] ${reason}`,
})
