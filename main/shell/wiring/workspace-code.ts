import { resolve } from 'node:path'
import type { DigitalHumanRuntimeService } from '../../digital-humans/runtime/digital-human-runtime-service'
import type { BusinessWorkspaces } from '../../partners/profile/business-workspaces'
import type { SessionManager } from '../../sessions/session-manager'
import type { WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'

/** The partner whose folder it is. Looked up anew each time, so a partner that was just added is found. */
export function resolveWorkspaceCodeByRoot(partners: BusinessWorkspaces, folder: string): string | undefined {
  const folders = partners.listWorkspaces().flatMap(({ wkpCode }) => {
    const path = partners.getWorkspaceLocalPath(wkpCode)
    return path ? [{ wkpCode, path }] : []
  })
  const find = (spell: (path: string) => string) => folders.find(({ path }) => spell(path) === spell(folder))?.wkpCode
  // Where letter case counts, the folders of two partners may differ in nothing else.
  return find(path => resolve(path)) ?? find(path => resolve(path).replaceAll('\\', '/').toLowerCase())
}

/** The partner that a session belongs to, or else the one in whose folder it works. */
export const resolveWorkspaceCode = (
  partners: BusinessWorkspaces,
  session: Pick<WorkspaceToolContext, 'businessWorkspaceCode' | 'agentId' | 'workspaceRootPath'>,
): string | undefined =>
  session.businessWorkspaceCode?.trim() ||
  session.agentId?.trim() ||
  resolveWorkspaceCodeByRoot(partners, session.workspaceRootPath)

interface ToolContextSources {
  partners: BusinessWorkspaces
  sessions: Pick<SessionManager, 'getWorkspaceAppRuntimeState'>
  runtime: Pick<DigitalHumanRuntimeService, 'resolveWorkspaceRuntimeScope'>
}

/** Completes what a tool was called with by the partner, and by the state of its apps and its role at this moment. */
export function resolveWorkspaceToolContext(
  { partners, sessions, runtime }: ToolContextSources,
  context: WorkspaceToolContext,
): WorkspaceToolContext {
  const { sessionId } = context
  return {
    ...context,
    businessWorkspaceCode: resolveWorkspaceCode(partners, context),
    ...sessions.getWorkspaceAppRuntimeState(sessionId),
    runtimeScope: context.runtimeScope ?? runtime.resolveWorkspaceRuntimeScope({ sessionId })?.scope,
  }
}
