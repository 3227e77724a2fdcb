interface ToolFlags {
  name: string
  /** Tools of the "backend" are made by the agent backend; the others have a handler in the tool table. */
  executionMode: 'registry' | 'backend'
  /** Whether Explore mode lets the tool through. */
  safeMode: 'allow' | 'block'
  readOnly?: true
  /** When the "runtime" profile offers the tool: always, or only in turns with file resources. */
  runtimeExposure?: 'core' | 'file-resource'
}

/**
 * The app's own tools, in the order in which the model gets them.
 * Permission checks need only this much; with the handlers they would import each other.
 */
export const SESSION_TOOL_FLAGS = [
  // The chat page shows the plan, and its user accepts it.
  { name: 'SubmitPlan', executionMode: 'registry', safeMode: 'allow', runtimeExposure: 'core' },
  { name: 'ask_user', executionMode: 'registry', safeMode: 'allow', runtimeExposure: 'core' },
  { name: 'config_validate', executionMode: 'registry', safeMode: 'allow', readOnly: true },
  { name: 'skill_validate', executionMode: 'registry', safeMode: 'allow', readOnly: true },
  {
    name: 'file_resource_list',
    executionMode: 'registry',
    safeMode: 'allow',
    readOnly: true,
    runtimeExposure: 'file-resource',
  },
  {
    name: 'file_resource_inspect',
    executionMode: 'registry',
    safeMode: 'allow',
    readOnly: true,
    runtimeExposure: 'file-resource',
  },
  {
    name: 'file_resource_query',
    executionMode: 'registry',
    safeMode: 'allow',
    readOnly: true,
    runtimeExposure: 'file-resource',
  },
  { name: 'mermaid_validate', executionMode: 'registry', safeMode: 'allow', readOnly: true },
  { name: 'source_test', executionMode: 'registry', safeMode: 'allow' },
  { name: 'source_oauth_trigger', executionMode: 'registry', safeMode: 'block' },
  { name: 'source_google_oauth_trigger', executionMode: 'registry', safeMode: 'block' },
  { name: 'source_slack_oauth_trigger', executionMode: 'registry', safeMode: 'block' },
  { name: 'source_microsoft_oauth_trigger', executionMode: 'registry', safeMode: 'block' },
  { name: 'source_credential_prompt', executionMode: 'registry', safeMode: 'block' },
  { name: 'update_user_preferences', executionMode: 'registry', safeMode: 'block', runtimeExposure: 'core' },
  { name: 'transform_data', executionMode: 'registry', safeMode: 'allow', runtimeExposure: 'core' },
  { name: 'render_template', executionMode: 'registry', safeMode: 'allow', runtimeExposure: 'core' },
  { name: 'send_developer_feedback', executionMode: 'registry', safeMode: 'allow' },
  { name: 'call_llm', executionMode: 'backend', safeMode: 'allow', readOnly: true },
  { name: 'spawn_session', executionMode: 'backend', safeMode: 'block' },
  { name: 'set_session_labels', executionMode: 'registry', safeMode: 'block' },
  { name: 'set_session_status', executionMode: 'registry', safeMode: 'block' },
  { name: 'get_session_info', executionMode: 'registry', safeMode: 'allow', readOnly: true },
  { name: 'list_sessions', executionMode: 'registry', safeMode: 'allow', readOnly: true },
  {
    name: 'runnable_agent_list',
    executionMode: 'registry',
    safeMode: 'allow',
    readOnly: true,
    runtimeExposure: 'core',
  },
  {
    name: 'runnable_agent_read',
    executionMode: 'registry',
    safeMode: 'allow',
    readOnly: true,
    runtimeExposure: 'core',
  },
  // Partners make and improve agents in their conversations, so theirs need both.
  { name: 'runnable_agent_create', executionMode: 'registry', safeMode: 'block', runtimeExposure: 'core' },
  { name: 'runnable_agent_update', executionMode: 'registry', safeMode: 'block', runtimeExposure: 'core' },
  { name: 'send_agent_message', executionMode: 'registry', safeMode: 'block' },
] as const satisfies readonly ToolFlags[]

type KnownTool = (typeof SESSION_TOOL_FLAGS)[number]
export type SessionToolName = KnownTool['name']
export type BackendToolName = Extract<KnownTool, { executionMode: 'backend' }>['name']
export type RegistryToolName = Exclude<SessionToolName, BackendToolName>

export type SessionToolFlags = ToolFlags & { name: SessionToolName }
const TOOLS: readonly SessionToolFlags[] = SESSION_TOOL_FLAGS

export const SESSION_BACKEND_TOOL_NAMES: ReadonlySet<string> = new Set(
  TOOLS.filter(tool => tool.executionMode === 'backend').map(tool => tool.name),
)
/** Offered only in turns that may change a session's labels and status. */
export const SESSION_METADATA_MUTATOR_TOOL_NAMES: ReadonlySet<string> = new Set([
  'set_session_labels',
  'set_session_status',
])
export const FILE_QUERY_TOOL_NAMES: ReadonlySet<string> = new Set(['file_resource_query', 'file_resource_inspect'])

export type SessionToolProfile = 'default' | 'file-query' | 'runtime'

export interface SessionToolVisibility {
  includeDeveloperFeedback?: boolean
  includeSessionMetadataMutators?: boolean
  visibilityProfile?: SessionToolProfile
  /** Whether the turn carries file resources; counts in the "runtime" profile. */
  includeFileResourceTools?: boolean
}

export function isSessionToolVisible(tool: SessionToolFlags, visibility: SessionToolVisibility = {}): boolean {
  const { visibilityProfile, includeDeveloperFeedback = true } = visibility
  if (tool.name === 'send_developer_feedback' && !includeDeveloperFeedback) return false
  if (SESSION_METADATA_MUTATOR_TOOL_NAMES.has(tool.name) && !visibility.includeSessionMetadataMutators) return false
  if (visibilityProfile === 'file-query') return FILE_QUERY_TOOL_NAMES.has(tool.name)
  if (visibilityProfile !== 'runtime') return true
  return tool.runtimeExposure === 'file-resource'
    ? Boolean(visibility.includeFileResourceTools)
    : tool.runtimeExposure === 'core'
}

/** The tools that Explore mode lets through, each name behind the prefix. */
export function getSessionSafeAllowedToolNames(options: SessionToolVisibility & { prefix: string }): Set<string> {
  const allowed = TOOLS.filter(tool => tool.safeMode === 'allow' && isSessionToolVisible(tool, options))
  return new Set(allowed.map(tool => `${options.prefix}${tool.name}`))
}
