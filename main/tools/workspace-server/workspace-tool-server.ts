/*
 * Decides which workspace tools a session gets in a turn and puts them into one in-process server.
 * The role's scope is settled first, then the apps are listed and filtered by it, and allowedTools
 * picks the tool groups from both. A session with a role is judged by what the role lists. Without
 * one, a digital human gets little, while an ordinary desktop session gets the apps, workflows and
 * knowledge tools.
 */
import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG } from '../../../common/digital-humans/tool-scope'
import { createToolServer, type ToolDefinition } from '../../../platform/agent-sdk'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET } from '../../config/sessions/session-fields'
import { log } from '../../logging/product-log'
import { appCatalogTool, dynamicAppTool, runnableAgentTool, workflowTools } from './app-tools'
import { contentTools, presentFilesTool } from './content-tools'
import { knowledgeQueryTool, knowledgeUpkeepTools } from './knowledge-tools'
import { materialTools } from './material-tools'
import { memoryTools } from './memory-tools'
import { scheduleTools } from './schedule-tools'
import { taskTools } from './task-tools'
import { userProfileTool } from './user-profile-tool'
import {
  type AppToolSpec,
  canDeliverFiles,
  getWorkspaceToolCallbacks,
  type WorkspaceToolCallbacks,
  type WorkspaceToolContext,
} from './workspace-tool-callbacks'

/**
 * The business side of the application as tools for one turn. Roles and apps change between turns,
 * so the server is made anew each time. Nothing before the services are installed.
 */
export async function getWorkspaceMcpServers(
  context: WorkspaceToolContext,
): Promise<{ workspace?: InProcessServerConfig }> {
  const callbacks = getWorkspaceToolCallbacks()
  if (!callbacks) return {}
  // A scope that the turn brings wins, and the service is asked only when there is none. Null
  // becomes undefined, so later code has one form of "no role".
  const runtimeScope = context.runtimeScope ?? (await callbacks.resolveRuntimeScope?.(context)) ?? undefined
  // The tools are built with this copy, so the services they call see the resolved scope too.
  // Passing the plain context on would lose it.
  const scoped = { ...context, runtimeScope }
  const tools = allowedTools(scoped, await listAllowedApps(scoped, callbacks))
  return { workspace: createToolServer({ name: 'workspace', version: '2.0.0', tools }) }
}

/** What the session may use, in the order in which the model reads it. */
function allowedTools(context: WorkspaceToolContext, apps: readonly AppToolSpec[]): ToolDefinition[] {
  const { runtimeScope: scope, systemPromptPreset } = context
  const isDigitalHuman = isProductDigitalHumanContext(context)
  // With a role its lists decide, even when they are empty. Without one, only sessions that are
  // not a digital human's get the group: a partner "p" without a role has neither workflows nor
  // knowledge_query.
  const hasApps = scope ? scope.apps.length > 0 : !isDigitalHuman
  const hasKnowledge = scope ? scope.sources.includes(DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG) : !isDigitalHuman
  return [
    ...(canDeliverFiles(systemPromptPreset) ? [presentFilesTool(context)] : []),
    ...(systemPromptPreset === 'mini' ? [] : contentTools(context)),
    ...(scope || !isDigitalHuman ? [appCatalogTool(context)] : []),
    ...apps.map(app => dynamicAppTool(app, context)),
    ...(hasApps ? workflowTools(context) : []),
    ...(scope ? scheduleTools(context) : []),
    ...(scope?.agents.length ? [runnableAgentTool(context)] : []),
    ...(isDigitalHuman ? taskTools(context) : []),
    ...(scope?.features?.materialLibrary === true ? materialTools(context) : []),
    ...(scope || isDigitalHuman ? [] : knowledgeUpkeepTools(context)),
    ...(hasKnowledge ? [knowledgeQueryTool(context)] : []),
    ...(scope?.roleInstanceId ? memoryTools(context) : []),
    ...(isDigitalHuman ? [userProfileTool(context)] : []),
  ]
}

/** Sessions of a digital human get what its role allows; without a role that is next to nothing. */
export const isProductDigitalHumanContext = ({
  systemPromptPreset,
  businessWorkspaceCode,
  agentId,
}: Pick<WorkspaceToolContext, 'systemPromptPreset' | 'businessWorkspaceCode' | 'agentId'>): boolean =>
  systemPromptPreset === DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET ||
  Boolean(businessWorkspaceCode?.trim() || agentId?.trim())

async function listAllowedApps(
  context: WorkspaceToolContext,
  { getAppToolSpecs }: WorkspaceToolCallbacks,
): Promise<AppToolSpec[]> {
  const { runtimeScope } = context
  // Stops before the service is asked: a digital human without a role may use no app.
  if (!runtimeScope && isProductDigitalHumanContext(context)) return []
  try {
    const apps = (await getAppToolSpecs?.(context)) ?? []
    // Matches by appCode, not by tool name, since a tool name is a shortened form that may carry a
    // suffix.
    return runtimeScope ? apps.filter(({ appCode }) => runtimeScope.apps.includes(appCode)) : apps
  } catch (error) {
    // The turn goes on with the other tools.
    log.warn('The apps of the workspace could not be listed for the agent.', error)
    return []
  }
}
