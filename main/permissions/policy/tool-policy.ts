import type { PermissionMode } from '../../../common/config/permission-modes'
import { OFFICIAL_IMAGE_GENERATION_SERVER_KEY, OFFICIAL_WEB_SEARCH_SERVER_KEY } from '../../../common/official-tools'

/** In which modes a tool of the agent SDK or a tool server is offered at all. Its calls are judged one by one. */
export interface ToolPolicy {
  /** The tool's name or the server's key. */
  match: string
  /** The worst that it can do. Whether a call needs the user's approval is decided by its input. */
  riskClass: 'read' | 'write' | 'exec' | 'network' | 'mutation'
  visibleIn: readonly PermissionMode[]
}

export interface ToolPolicyOptions {
  mode: PermissionMode
  /** "mini" is the small assistant, which has its own lists and looks at no mode. */
  surface?: 'desktop' | 'mini'
  miniAllowedTools?: readonly string[]
  miniMcpServerKeys?: readonly string[]
  /** What the turn does with file resources. */
  fileResourceOperation?: string
}

export interface ToolPolicySummary {
  mode: PermissionMode
  surface: 'desktop' | 'mini'
  disallowedTools: string[]
  hiddenMcpServers: string[]
}

const ALL_MODES: readonly PermissionMode[] = ['safe', 'ask', 'allow-all']
const ASK_AND_EXECUTE: readonly PermissionMode[] = ['ask', 'allow-all']

export const SDK_TOOL_POLICIES: readonly ToolPolicy[] = [
  // The product offers these three itself, in its own interface or as official tools.
  { match: 'EnterPlanMode', riskClass: 'mutation', visibleIn: [] },
  { match: 'ExitPlanMode', riskClass: 'mutation', visibleIn: [] },
  { match: 'AskUserQuestion', riskClass: 'mutation', visibleIn: [] },
  { match: 'WebFetch', riskClass: 'network', visibleIn: ASK_AND_EXECUTE },
  { match: 'WebSearch', riskClass: 'network', visibleIn: ALL_MODES },
  { match: 'Skill', riskClass: 'read', visibleIn: ALL_MODES },
  { match: 'Edit', riskClass: 'write', visibleIn: ASK_AND_EXECUTE },
  { match: 'MultiEdit', riskClass: 'write', visibleIn: ASK_AND_EXECUTE },
  { match: 'NotebookEdit', riskClass: 'write', visibleIn: ASK_AND_EXECUTE },
  // Explore may write into the session's plans and data folders, and run commands that only read.
  { match: 'Write', riskClass: 'write', visibleIn: ALL_MODES },
  { match: 'Bash', riskClass: 'exec', visibleIn: ALL_MODES },
]

export const MCP_SERVER_POLICIES: readonly ToolPolicy[] = [
  { match: OFFICIAL_IMAGE_GENERATION_SERVER_KEY, riskClass: 'mutation', visibleIn: ASK_AND_EXECUTE },
  { match: OFFICIAL_WEB_SEARCH_SERVER_KEY, riskClass: 'network', visibleIn: ALL_MODES },
  { match: 'workspace', riskClass: 'mutation', visibleIn: ALL_MODES },
  { match: 'session', riskClass: 'mutation', visibleIn: ALL_MODES },
]

/** A turn that only asks about files gets none of these. */
const FILE_QUERY_WITHHELD_TOOLS = ['Bash', 'Task', 'TaskOutput']

/** The agent SDK's own tools that the model doesn't get this turn. */
export function buildDisallowedTools(options: ToolPolicyOptions): string[] {
  const { mode, surface, miniAllowedTools = [], fileResourceOperation } = options
  if (surface === 'mini') {
    return SDK_TOOL_POLICIES.map(policy => policy.match).filter(name => !miniAllowedTools.includes(name))
  }
  const hidden = SDK_TOOL_POLICIES.filter(policy => !policy.visibleIn.includes(mode)).map(policy => policy.match)
  return [...new Set([...hidden, ...(fileResourceOperation === 'query' ? FILE_QUERY_WITHHELD_TOOLS : [])])]
}

/** The servers that the model gets this turn. One without a policy, such as a source's, is never hidden here. */
export function filterMcpServerKeys(serverKeys: readonly string[], options: ToolPolicyOptions): string[] {
  const { mode, surface, miniMcpServerKeys = [] } = options
  if (surface === 'mini') return serverKeys.filter(key => miniMcpServerKeys.includes(key))
  return serverKeys.filter(
    key => MCP_SERVER_POLICIES.find(policy => policy.match === key)?.visibleIn.includes(mode) ?? true,
  )
}

export function filterMcpServers<Server>(
  servers: Readonly<Record<string, Server>>,
  options: ToolPolicyOptions,
): Record<string, Server> {
  const keys = new Set(filterMcpServerKeys(Object.keys(servers), options))
  return Object.fromEntries(Object.entries(servers).filter(([key]) => keys.has(key)))
}

export function summarizeToolPolicy(options: ToolPolicyOptions): ToolPolicySummary {
  const serverKeys = MCP_SERVER_POLICIES.map(policy => policy.match)
  const offered = new Set(filterMcpServerKeys(serverKeys, options))
  return {
    mode: options.mode,
    surface: options.surface ?? 'desktop',
    disallowedTools: buildDisallowedTools(options),
    hiddenMcpServers: serverKeys.filter(key => !offered.has(key)),
  }
}
