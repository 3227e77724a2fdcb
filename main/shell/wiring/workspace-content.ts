/*
 * Builds the content service at startup and puts it behind two sets of functions: hooks for the
 * runtime of a session, and callbacks for the tools of an agent. The tools hand on the workspace
 * and session of their context, and fail without a workspace. Where the service wants to know who
 * acts, it is told the local principal of that moment.
 */
import { resolveLocalPrincipalId } from '../../../common/apps/account'
import { getCurrentAuthProfile } from '../../account/current-profile'
import { createWorkspaceContentInfrastructure } from '../../content/create-infrastructure'
import { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import type { SessionManager } from '../../sessions/session-manager'
import type { SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import { runtimeResourcesRoot } from '../../store/resources'
import { getAppStorageLayout } from '../../store/storage-layout'
import type {
  WorkspaceToolCallbacks,
  WorkspaceToolContext,
} from '../../tools/workspace-server/workspace-tool-callbacks'
import type { AppBootstrapContext } from './context'

export async function startWorkspaceContent(context: AppBootstrapContext): Promise<WorkspaceContentSessionService> {
  const { databaseRuntime: database, fileAssetService: files } = context
  const storage = getAppStorageLayout()
  const resourcesRoot = runtimeResourcesRoot()
  const infrastructure = await createWorkspaceContentInfrastructure({ database, files, storage, resourcesRoot })
  return new WorkspaceContentSessionService({ ...infrastructure, database, files })
}

/**
 * Asked at each use and not kept, so that a change of the current profile counts from the next
 * call on.
 */
const localPrincipalId = () => resolveLocalPrincipalId(getCurrentAuthProfile())

export const contentHooks = (content: WorkspaceContentSessionService) =>
  ({
    // The principal stands last, so it wins over one that the outputs may carry.
    applyExecutionOutputs: outputs => content.applyExecutionOutputs({ ...outputs, principalId: localPrincipalId() }),
    finishPersistentContentTurn: content.finishPersistentContentTurn,
  }) satisfies Partial<SessionRuntimeHooks>

export function contentToolCallbacks(
  content: WorkspaceContentSessionService,
  sessions: Pick<SessionManager, 'getCurrentContentExecutionRunId'>,
) {
  return {
    async presentFiles(context, { paths }) {
      const presented = await content.presentFiles({
        ...scopeOf(context),
        principalId: localPrincipalId(),
        rootExecutionRunId: sessions.getCurrentContentExecutionRunId(context.sessionId),
        paths,
        sourceScopes: context.finalFileSourceScopes,
      })
      // Only these four fields go back to the agent, whatever else the service tells about a file.
      const files = presented.map(({ artifactId, path, displayName, deliveryPath }) => ({
        artifactId,
        path,
        displayName,
        deliveryPath,
      }))
      return { presented: true, files }
    },
    contentList: context => content.listWorksets(scopeOf(context)),
    // Here and below the scope is spread after the input, so an agent that names another workspace
    // or session in its input still gets its own.
    contentOpen: (context, input) => content.openWorkset({ ...input, ...scopeOf(context) }),
    contentRead: (context, input) => content.readSource({ ...input, ...scopeOf(context) }),
    contentDiff: (context, input) => content.diffRevisions({ ...input, ...scopeOf(context) }),
  } satisfies WorkspaceToolCallbacks
}

/**
 * A missing id and a blank one are refused alike, and ' w1 ' becomes 'w1'.
 */
function scopeOf({ workspaceId = '', sessionId }: WorkspaceToolContext) {
  if (!workspaceId.trim()) throw new Error('当前会话未绑定内容工作空间。')
  return { workspaceId: workspaceId.trim(), sessionId }
}
