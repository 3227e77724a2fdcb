/*
 * Answers the tool calls of agents by passing them on to the services for runtime, materials and
 * login. A call brings the context of its session, from which the session id and the task are
 * taken, so the agent does not supply them itself. Running an agent needs more than that, so its
 * context is first completed with the partner and the runtime scope.
 */
import type { SessionManager } from '../../sessions/session-manager'
import type { WorkspaceToolCallbacks } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { AppBootstrapContext, PartnerServices } from './context'
import { createMaterialToolCallbacks } from './materials'
import { resolveWorkspaceToolContext } from './workspace-code'

/** The services behind the agents' tools for role, memory, materials and user. */
export function createWorkspaceToolCallbacks(
  { workspaceBridgeService, authService }: Pick<AppBootstrapContext, 'workspaceBridgeService' | 'authService'>,
  { digitalHumanRuntimeService: runtime, runnableAgentService: agents, workspaceSessionService }: PartnerServices,
  sessions: Pick<SessionManager, 'getWorkspaceAppRuntimeState' | 'getCurrentContentExecutionRunId'>,
) {
  const { runtimeService } = runtime
  const sources = { partners: workspaceBridgeService, sessions, runtime }
  return {
    resolveRuntimeScope: ({ sessionId }) => runtime.resolveWorkspaceRuntimeScope({ sessionId })?.scope,

    runRunnableAgent(context, { slug, input }) {
      const { sessionId, workspaceId, businessWorkspaceCode, runtimeScope } = resolveWorkspaceToolContext(
        sources,
        context,
      )
      // An empty workspace id counts as none: the partner's code takes its place, and the word
      // 'workspace' where there is no partner either. The slug is trimmed here and in the search
      // for a running run, so both look for the same name.
      return runtimeService.runRuntimeAgent({
        sessionId,
        agentRef: slug.trim(),
        input,
        workspaceId: workspaceId || businessWorkspaceCode || 'workspace',
        workspaceTaskId: runtimeScope?.workspaceTaskId,
        recordedRunId: agents.findRunningRun(sessionId, slug.trim())?.id,
        rootExecutionRunId: sessions.getCurrentContentExecutionRunId(sessionId),
      })
    },

    // The session id comes after the question, so a question cannot reach into another session.
    readRuntimeMemory: ({ sessionId }, question) => runtimeService.readRuntimeMemory({ ...question, sessionId }),
    listRuntimeMemory: ({ sessionId }, question) => runtimeService.listRuntimeMemory({ ...question, sessionId }),
    writeRuntimeMemory: ({ sessionId, runtimeScope }, { kind, content, confidence }) =>
      runtimeService.writeRuntimeMemory({
        sessionId,
        kind,
        content,
        confidence,
        workspaceTaskId: runtimeScope?.workspaceTaskId,
      }),

    ...createMaterialToolCallbacks(workspaceBridgeService, workspaceSessionService),

    getUserProfile: () => authService.getProfile(),
  } satisfies WorkspaceToolCallbacks
}
