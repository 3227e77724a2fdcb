/*
 * Binds a template's apps to a workspace in the cloud, then polls until the partner list shows
 * them. Binding is one batch request; waiting reloads the shared workspace store and compares its
 * app codes with the wanted ones. Both throw on failure, and the wait returns only when partner
 * and apps are listed.
 */
import { uniqueStrings } from '../../../common/unique-strings'
import { batchAddAppToWorkspace } from '../cloud/apps'
import { getResponsePayload } from '../cloud/http'
import { type WorkspaceItem, workSpaceStore } from '../stores/workspace-store'
import { delay } from './install-steps'
import { reloadPartners } from './prepare-partner'

const ATTEMPTS = 6
const ATTEMPT_PAUSE = 500

export async function bindTemplateAppsToWorkspace(
  wkpCode: string,
  appCodes: string[],
  { refuseUnknownSkips = false } = {},
): Promise<void> {
  if (appCodes.length === 0) return
  const reply = await batchAddAppToWorkspace(wkpCode, appCodes)
  if (reply.code !== 'success') throw new Error(reply.msg || `绑定模板依赖 APP 失败：${appCodes.join('、')}`)
  const skipped = getResponsePayload(reply)?.skippedAppCodes ?? []
  // A skipped app that was asked for passes. With A and B requested, a skip of A is fine, but one
  // of C throws.
  if (refuseUnknownSkips && skipped.some(code => !appCodes.includes(code))) {
    throw new Error(`绑定模板依赖 APP 返回了未知跳过项：${skipped.join('、')}`)
  }
}

export const getWorkspaceBoundAppCodes = (partner: WorkspaceItem | undefined): string[] =>
  uniqueStrings(partner?.appInstanceList.map(({ appCode }) => appCode))

/** Waits until the cloud lists the partner with these apps: the main process knows only what was listed. */
export async function waitForWorkspaceAppBindings(
  wkpCode: string,
  appCodes: readonly string[],
  advice = '请稍后刷新后检查。',
): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    await reloadPartners()
    const { workspaceItems, notStored } = workSpaceStore.state
    if (notStored) throw new Error(notStored)
    const partner = workspaceItems.find(item => item.wkpCode === wkpCode)
    const bound = getWorkspaceBoundAppCodes(partner)
    const missing = appCodes.filter(code => !bound.includes(code))
    // The partner is checked too, since with no wanted apps nothing would ever be missing.
    if (partner && missing.length === 0) return
    // Six attempts with 500 ms between them pause 2.5 seconds in total, plus the reloads.
    if (attempt === ATTEMPTS) {
      const late = missing.length > 0 ? `后台仍未完成 APP 关联同步：${missing.join('、')}` : '后台仍未列出新的数字伙伴'
      throw new Error(`${late}。${advice}`)
    }
    await delay(ATTEMPT_PAUSE)
  }
}
