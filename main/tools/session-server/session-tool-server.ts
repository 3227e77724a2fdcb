import {
  type BackendToolName,
  isSessionToolVisible,
  SESSION_TOOL_FLAGS,
  type SessionToolVisibility,
} from '../../../common/session-tool-flags'
import { createToolServer, type ToolDefinition } from '../../../platform/agent-sdk'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import { FEATURE_FLAGS } from '../../config/feature-flags'
import { installSessionToolsInvalidation } from '../../config/stored-config'
import { createLLMTool } from './call-llm-tool'
import { createSessionToolContext } from './create-session-tool-context'
import { getSessionScopedToolCallbacks } from './session-tool-callbacks'
import type { SessionToolContext } from './session-tool-context'
import { SESSION_TOOL_DEFS } from './session-tool-defs'
import type { DescribedTurn } from './session-tool-descriptions'
import { createSpawnSessionTool } from './spawn-session-tool'

export type SessionToolOptions = Omit<SessionToolVisibility, 'includeDeveloperFeedback'> &
  Partial<DescribedTurn> & { skillFolders?: readonly string[] }

/** What the session's scripts and skills depend on. Another value makes the tools anew. */
const RUNTIME_VARIABLES = [
  'DRELLIS_PYTHON',
  'KORVANE_PYTHON',
  'KORVANE_PYTHON_VENV',
  'KORVANE_BUILTIN_SKILLS_DIR',
  'KORVANE_RUNTIME_SKILLS_DIR',
]

/** The definitions of a session's tools take as much memory as a long conversation. */
const MOST_SESSIONS = 10

/**
 * The servers of the sessions used last, by what they were made for. Describing the tools costs some milliseconds. The
 * session that has rested longest comes first.
 */
const serversBySession = new Map<string, Map<string, InProcessServerConfig>>()

/** The app's own tools for one turn of a session. */
export function getSessionScopedTools(
  sessionId: string,
  workspaceRootPath: string,
  workspaceId: string,
  environment: Readonly<Record<string, string>> = {},
  options: SessionToolOptions = {},
): InProcessServerConfig {
  const { visibilityProfile = 'default', includeSessionMetadataMutators, includeFileResourceTools, hasApps } = options
  const switches = [
    visibilityProfile,
    ...[includeSessionMetadataMutators, includeFileResourceTools, hasApps].map(Boolean),
  ]
  const variables = RUNTIME_VARIABLES.map(name => environment[name] ?? '')
  const key = JSON.stringify([workspaceRootPath, workspaceId, ...switches, ...variables])

  const servers = serversBySession.get(sessionId) ?? new Map<string, InProcessServerConfig>()
  serversBySession.delete(sessionId)
  serversBySession.set(sessionId, servers)
  for (const oldest of [...serversBySession.keys()].slice(0, -MOST_SESSIONS)) serversBySession.delete(oldest)
  const known = servers.get(key)
  if (known) return known

  const context = createSessionToolContext({
    sessionId,
    workspaceRootPath,
    workspaceId,
    environment,
    skillFolders: options.skillFolders ?? [],
  })
  const server = createToolServer({ name: 'session', tools: createTools(context, options) })
  servers.set(key, server)
  return server
}

export function cleanupSessionScopedTools(sessionId: string): void {
  serversBySession.delete(sessionId)
}

export function invalidateAllSessionToolsCaches(): void {
  serversBySession.clear()
}
installSessionToolsInvalidation(invalidateAllSessionToolsCaches)

function createTools(context: SessionToolContext, options: SessionToolOptions): ToolDefinition[] {
  const visibility = { ...options, includeDeveloperFeedback: FEATURE_FLAGS.developerFeedback }
  const tools = SESSION_TOOL_FLAGS.flatMap(tool =>
    tool.executionMode === 'registry' && isSessionToolVisible(tool, visibility)
      ? SESSION_TOOL_DEFS[tool.name](tool, context, { hasApps: options.hasApps ?? false })
      : [],
  )
  const isRestricted = options.visibilityProfile === 'file-query' || options.visibilityProfile === 'runtime'
  return isRestricted ? tools : [...tools, ...Object.values(createBackendTools(context.sessionId))]
}

/** They ask for the session's callbacks at each call, since these are registered later. */
const createBackendTools = (sessionId: string): Record<BackendToolName, ToolDefinition> => ({
  call_llm: createLLMTool({ sessionId, getQueryFn: () => getSessionScopedToolCallbacks(sessionId)?.queryFn }),
  spawn_session: createSpawnSessionTool(() => getSessionScopedToolCallbacks(sessionId)?.spawnSessionFn),
})
