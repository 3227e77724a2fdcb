import { join, resolve } from 'node:path'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import type { DigitalHumanRuntimeService } from '../../digital-humans/runtime/digital-human-runtime-service'
import type { SessionManager } from '../../sessions/session-manager'
import { getAppStorageLayout } from '../../store/storage-layout'
import type { WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'

type PartnerFolders = Pick<WorkspaceBridgeService, 'listWorkspaceFolders'>

/**
 * The partner whose folder it is: the one in which its agent works, or the one with its content, by which the pages
 * know it. Looked up anew each time, so a partner that was just added is found.
 */
export function resolveWorkspaceCodeByRoot(partners: PartnerFolders, folder: string): string | undefined {
  const contentFolders = join(getAppStorageLayout().contentDir, 'workspaces')
  const folders = partners.listWorkspaceFolders().flatMap(({ wkpCode, folder: ownFolder }) => {
    const contentFolder = { wkpCode, path: join(contentFolders, wkpCode) }
    return ownFolder ? [{ wkpCode, path: ownFolder }, contentFolder] : contentFolder
  })
  const find = (spell: (path: string) => string) => folders.find(({ path }) => spell(path) === spell(folder))?.wkpCode
  // Where letter case counts, the folders of two partners may differ in nothing else.
  return find(path => resolve(path)) ?? find(path => resolve(path).replaceAll('\\', '/').toLowerCase())
}

/** The partner that a session belongs to, or else the one in whose folder it works. */
export const resolveWorkspaceCode = (
  partners: PartnerFolders,
  session: Pick<WorkspaceToolContext, 'businessWorkspaceCode' | 'agentId' | 'workspaceRootPath'>,
): string | undefined =>
  session.businessWorkspaceCode?.trim() ||
  session.agentId?.trim() ||
  resolveWorkspaceCodeByRoot(partners, session.workspaceRootPath)

/** For the tools that work on a partner's own things. */
export function requireWorkspaceCode(partners: PartnerFolders, context: WorkspaceToolContext): string {
  const code = resolveWorkspaceCode(partners, context)
  if (!code) throw new Error('当前任务追踪工具未绑定业务工作区。')
  return code
}

interface ToolContextSources {
  partners: PartnerFolders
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
