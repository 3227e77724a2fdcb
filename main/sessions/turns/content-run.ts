/*
 * Ties a session to the content run that its changes belong to. The run id is stored on the
 * session as currentContentExecutionRunId: adoptContentExecutionRun sets it through TurnState, and
 * the other two methods read it, one alone and one as part of the context for file resources.
 */
import { loadWorkspaceConfig } from '../../config/workspace-config'
import type { ManagedSession } from '../records/managed-session'
import type { SessionRegistry } from '../registry/session-registry'
import type { FileResourceRuntimeContext, SessionIdentity } from '../session-runtime-hooks'
import type { TurnState } from './turn-state'

/** The run that collects what a session changes in its workspace's content. */
export class ContentRun {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly turnState: TurnState,
  ) {}

  /**
   * Builds the context anew at each call, reading the workspace config again, so a changed config
   * counts from the next call on. A session without a permission mode is treated as "safe", and a
   * workspace without a config as "default".
   */
  fileResourceRuntimeContext(session: ManagedSession): FileResourceRuntimeContext {
    return {
      ...sessionIdentity(session),
      workingDirectory: session.workingDirectory,
      permissionMode: session.permissionMode ?? 'safe',
      filePermissionMode: loadWorkspaceConfig(session.workspace.rootPath)?.defaults.filePermissionMode ?? 'default',
      rootExecutionRunId: session.currentContentExecutionRunId,
    }
  }

  getCurrentContentExecutionRunId(sessionId: string): string | undefined {
    return this.registry.get(sessionId)?.currentContentExecutionRunId
  }

  adoptContentExecutionRun(sessionId: string, rootExecutionRunId: string): void {
    const session = this.registry.get(sessionId)
    if (!session) throw new Error(`Session not found: ${sessionId}`)
    // A session without a run takes the given id as its own, so the comparison passes. With
    // "run_1" set, adopting "run_1" again changes nothing, while "run_2" throws: a run is not
    // replaced by another here.
    const { currentContentExecutionRunId = rootExecutionRunId } = session
    if (currentContentExecutionRunId !== rootExecutionRunId) {
      throw new Error('Session already owns another persistent content Run')
    }
    this.turnState.setCurrentTurn(session, { currentContentExecutionRunId: rootExecutionRunId })
  }
}

/** How the services around sessions are told which session asks. */
export const sessionIdentity = ({
  id,
  workspace,
  businessWorkspaceCode,
  agentId,
}: ManagedSession): SessionIdentity => ({
  sessionId: id,
  workspaceId: workspace.id,
  workspaceRootPath: workspace.rootPath,
  businessWorkspaceCode,
  agentId,
})
