/*
 * Collects the context of a turn as a list of text blocks in a fixed order, from the time and the
 * session state to the working directory. The values are fetched anew on each call and nothing is
 * kept between turns, so a changed config shows up in the next message.
 */
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { isLocalMcpEnabled } from '../../config/workspace-config'
import { formatSessionState } from '../../permissions/modes/session-state-text'
import { getDateTimeContext, getWorkingDirectoryContext } from '../../tools/prompts/message-context'
import type { BackendConfig, ContextPartsOptions } from '../backend/backend-types'

/** Writes the blocks that go before each message and change from turn to turn. */
export class PromptBuilder {
  constructor(
    /** The backend's own record: its changes count from the next message on. */
    private readonly config: BackendConfig,
    private readonly run: { workspaceId: string; sessionId: string },
  ) {}

  buildContextParts(options: ContextPartsOptions, sourceState = ''): string[] {
    const { exposeRuntimePaths = true, permissionsContext = '', ...givenFolders } = options
    // Folders from the options override the resolved ones of the same name. With
    // exposeRuntimePaths false, both kinds are withheld from the session state.
    const folders = exposeRuntimePaths ? { ...resolveAgentSessionFolders(this.run), ...givenFolders } : {}
    const { workspace, session } = this.config
    const parts = [
      getDateTimeContext(),
      formatSessionState(this.run.sessionId, folders),
      permissionsContext,
      sourceState,
      formatWorkspaceCapabilities(workspace.rootPath),
      getWorkingDirectoryContext(session?.workingDirectory || workspace.rootPath, session?.sdkCwd),
    ]
    // Drops empty blocks, such as the permissions or source state when the caller gives none.
    return parts.filter(Boolean)
  }
}

const formatWorkspaceCapabilities = (workspaceRootPath: string): string => `<workspace_capabilities>
${
  isLocalMcpEnabled(workspaceRootPath)
    ? 'local-mcp: enabled (stdio subprocess servers supported)'
    : 'local-mcp: disabled (only HTTP/SSE servers)'
}
</workspace_capabilities>`
