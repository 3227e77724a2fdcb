/*
 * Stops an agent call, by throwing, when the apps its session was set up with no longer match the
 * workspace. With an app given, that app alone is compared; without one, the whole toolset must be
 * current.
 */
import type { AppToolSpec, WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { AppCatalogService } from '../catalog/app-catalog'

/** A conversation whose partner's apps have changed still runs each app that is as it was, but starts no workflow. */
export function assertSessionAppToolsetCurrent(
  catalog: Pick<AppCatalogService, 'getEntry' | 'getWorkspaceRevision'>,
  { appToolsetStale, appToolsetStaleReason, appToolsetRevision }: WorkspaceToolContext,
  wkpCode: string,
  app?: Pick<AppToolSpec, 'appCode' | 'manifestSignature'>,
): void {
  // A session that is not marked stale and carries no revision passes unchecked. One marked stale
  // goes on to the checks below even when its revision is equal.
  if (!appToolsetStale && (!appToolsetRevision || appToolsetRevision === catalog.getWorkspaceRevision(wkpCode))) return
  if (!app) {
    const reason = appToolsetStale && appToolsetStaleReason ? `变更原因：${appToolsetStaleReason}。` : ''
    throw new Error(
      `当前会话的工作空间 APP 工具集已过期，不能继续执行。${reason}请新建会话以加载最新 APP/schema，或重新进行 workflow_plan。`,
    )
  }
  const entry = catalog.getEntry(wkpCode, app.appCode)
  if (!entry) throw new Error(`APP ${app.appCode} 已从当前工作空间删除。请新建会话以加载最新 APP 工具集。`)
  if (entry.manifestSignature !== app.manifestSignature) {
    throw new Error(`APP ${app.appCode} 的 manifest/schema 已变化。请新建会话以加载最新工具 schema。`)
  }
}
