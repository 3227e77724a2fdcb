/*
 * Puts together the record of MCP servers for a turn, keyed by server name. buildToolServers first
 * gathers a workspace context, with the folders from which final files may come, and awaits the
 * workspace servers; only then can it set up the session's tools, whose options depend on them.
 * The connected sources are added at the end. listOwnTools later reads the application's tool
 * names back out of such a record.
 */
import { isBuiltInMcpServer } from '../../../common/official-tools'
import type { SessionToolProfile } from '../../../common/session-tool-flags'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import type { AgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { getOfficialImageGenerationMcpServers } from '../../tools/official/image-tool'
import { getOfficialSearchMcpServers } from '../../tools/official/web-search-server'
import { getSessionScopedTools } from '../../tools/session-server/session-tool-server'
import type { FinalFileSourceScope } from '../../tools/workspace-server/workspace-tool-callbacks'
import { getWorkspaceMcpServers } from '../../tools/workspace-server/workspace-tool-server'
import type { BackendConfig, ChatOptions } from '../backend/backend-types'
import { createSourceProxyServers } from '../backend/source-proxy-servers'
import type { TurnHost } from './turn-host'

/** Every tool server of a turn: the application's own, then one for each connected source. */
export async function buildToolServers(
  host: TurnHost,
  options: ChatOptions,
  folders: AgentSessionFolders,
  temporaryFolder: string,
): Promise<Record<string, McpServerConfig>> {
  // Two workspace ids are in use here: the workspace context carries workspace.id, while the
  // session tools and the image servers are also given runtimeWorkspaceId. They are separate
  // values and must not be swapped.
  const { config, modeSessionId: sessionId, runtimeWorkspaceId, runtimeSkillCatalog } = host
  const { workspace, session, systemPromptPreset, mcpPool } = config
  const workspaceContext = {
    sessionId,
    workspaceRootPath: workspace.rootPath,
    workingDirectory: session?.workingDirectory,
    workspaceId: workspace.id,
    businessWorkspaceCode: session?.businessWorkspaceCode,
    agentId: session?.agentId,
    systemPromptPreset,
    appToolsetRevision: session?.appToolsetRevision,
    appToolsetStale: session?.appToolsetStale,
    appToolsetStaleReason: session?.appToolsetStaleReason,
    finalFileSourceScopes: listFinalFileScopes(config, folders, temporaryFolder),
  }
  // The mini agent has the session's tools alone.
  const workspaceServers = systemPromptPreset === 'mini' ? {} : await getWorkspaceMcpServers(workspaceContext)
  // Without a pool there are no sources. They are spread last into the result, where a later key
  // replaces an earlier one, so an unfiltered source with a built-in name would push out the
  // application's server.
  const sources = Object.entries(mcpPool ? createSourceProxyServers(mcpPool) : {})
  // hasApps is read from the tools of the finished workspace server, which is why that is awaited
  // first. For the mini agent the record is empty and hasApps stays undefined. A slug that the
  // catalog can't resolve adds no skill folder.
  return {
    session: getSessionScopedTools(sessionId, workspace.rootPath, runtimeWorkspaceId, config.envOverrides, {
      visibilityProfile: toolProfileOf(config, options.fileResourceOperation),
      includeSessionMetadataMutators: options.allowSessionMetadataMutators,
      includeFileResourceTools: Boolean(options.fileResources?.length),
      skillFolders: runtimeSkillCatalog.slugs.flatMap(slug => runtimeSkillCatalog.resolve(slug)?.path ?? []),
      hasApps: workspaceServers.workspace?.instance.tools.some(({ name }) => name === 'workflow_plan'),
    }),
    ...getOfficialImageGenerationMcpServers(
      { ...workspaceContext, runtimeWorkspaceId },
      options.selectedOfficialToolSlugs,
    ),
    ...getOfficialSearchMcpServers(),
    ...workspaceServers,
    // An older source may still have the name of one of the application's servers.
    ...Object.fromEntries(sources.filter(([slug]) => !isBuiltInMcpServer(slug))),
  }
}

/** The names of the application's own tools among the turn's servers. */
export const listOwnTools = (servers: Readonly<Record<string, McpServerConfig>>): string[] =>
  Object.entries(servers).flatMap(([key, server]) =>
    isBuiltInMcpServer(key) && server.type === 'sdk' ? server.instance.tools.map(({ name }) => name) : [],
  )

/**
 * The text prompt asks this too when it decides whether to mention sign-in tools, so a change here
 * affects both the tools and what the model is told.
 */
export function toolProfileOf(
  { systemPromptPreset }: Pick<BackendConfig, 'systemPromptPreset'>,
  fileResourceOperation: ChatOptions['fileResourceOperation'],
): SessionToolProfile {
  // The operation outranks the preset: 'runtime' with "query" gives 'file-query'. Without "query",
  // 'mini' and a missing preset both give 'default'.
  if (fileResourceOperation === 'query') return 'file-query'
  return systemPromptPreset === 'runtime' ? 'runtime' : 'default'
}

/** Where the files may lie that the agent presents as results. */
function listFinalFileScopes(
  { workspace, session, trustedDirectories = [] }: BackendConfig,
  folders: AgentSessionFolders,
  temporaryFolder: string,
): FinalFileSourceScope[] {
  const delivered = [folders.dataFolderPath, folders.outputsFolderPath, temporaryFolder]
  // The working folder counts only when the session has one, and a trusted folder only with
  // 'read-write' access.
  const inPlace = [
    workspace.rootPath,
    ...(session?.workingDirectory ? [session.workingDirectory] : []),
    ...trustedDirectories.filter(({ access }) => access === 'read-write').map(({ path }) => path),
  ]
  // With no working folder and no trusted ones this gives four scopes: data, outputs and temporary
  // folder as 'default', then the workspace root as 'in-place'.
  return [
    ...delivered.map(rootPath => ({ rootPath, delivery: 'default' as const })),
    ...inPlace.map(rootPath => ({ rootPath, delivery: 'in-place' as const })),
  ]
}
