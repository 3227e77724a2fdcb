import { pageGlobals } from '../bridge/bridge'
import { workSpaceStore } from '../stores/workspace-store'

/** Lists the partners anew, so that a change made just now is among them. */
export async function reloadPartners() {
  await workSpaceStore.invalidateAndRefresh()
  // A load that was already running may have missed the change. The mark then still stands.
  await workSpaceStore.ensureFresh()
}

/** Makes a partner ready for its first conversation. What fails here is done when the partner is used. */
export async function prepareRuntime(wkpCode: string, { created }: { created: boolean }) {
  if (created) await reloadPartners()
  const { workspaceSessionApi, digitalHumanTemplateApi } = pageGlobals()
  const warn = (what: string) => (error: unknown) =>
    console.warn(`[default-digital-human] ${what}失败，将在使用时重试:`, error)
  await Promise.all([
    workspaceSessionApi?.ensureSessionWorkspace(wkpCode).catch(warn('初始化工作空间会话')),
    digitalHumanTemplateApi?.getBuilderSnapshot(wkpCode).catch(warn('初始化数字伙伴运行时')),
  ])
}
