import { ai } from '../../../common/ipc/channels/ai'
import { workspaceFolders } from '../../../common/ipc/channels/system'
import { getWorkspaceSessionApi } from '../../shell/bridge/bridge'
import { call } from '../../shell/bridge/call'
import { deleteDigitalHumanInstance, getAllWorkspaceList } from '../../shell/cloud/partners'
import { forgetCutOffWork } from '../../shell/feedback/cut-off-work'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { unfinishedText } from '../../shell/partner-creation/install-partner'
import { reloadPartners } from '../../shell/partner-creation/prepare-partner'
import { listRunningSchedules, stopSchedules } from '../../shell/schedules'
import { type WorkspaceItem, workSpaceStore } from '../../shell/stores/workspace-store'

/** Where the cloud's answer got lost, each further try finds nothing to delete. So its list has the last word. */
export async function deleteInCloud(code: string): Promise<void> {
  try {
    await deleteDigitalHumanInstance(code)
  } catch (failure) {
    const remaining = await getAllWorkspaceList().catch(() => undefined)
    if (!remaining || remaining.some(partner => partner.code === code)) throw failure
  }
}

/** Stops what a partner that the cloud has deleted still does here, and removes its folder. Never fails. */
export async function finishDeletedWorkspaceCleanup({ wkpCode, wkpName, ownerDir }: WorkspaceItem): Promise<void> {
  const others = workSpaceStore.state.workspaceItems.filter(other => other.wkpCode !== wkpCode)
  // A request that the network repeats makes two partners in one folder. The one that stays keeps it.
  const isShared = others.some(other => other.ownerDir === ownerDir)
  // The note that its installation broke off would otherwise stay, unless it may be about another of that name.
  if (!others.some(other => other.wkpName === wkpName)) forgetCutOffWork(unfinishedText(wkpName))
  const logged = (what: string) => (error: unknown) => console.error(`${what}:`, error)
  // The main process forgets the partner with the next list, and then answers no more questions about it.
  await Promise.all([
    stopTurns(wkpCode).catch(logged('停止已删除数字伙伴的会话失败')),
    listRunningSchedules({ wkpCode }).then(stopSchedules).catch(logged('停用已删除数字伙伴的定时任务失败')),
    disconnectChannels(wkpCode).catch(logged('断开已删除数字伙伴的会话渠道失败')),
  ])
  const [warning] = await Promise.all([
    isShared ? undefined : removeFolder(ownerDir?.trim()),
    reloadPartners().catch(logged('数字伙伴删除后的列表同步失败')),
  ])
  if (warning) appToast.warning(`数字伙伴已删除，但${warning}`)
}

/** No list shows its conversations any more, so nobody could stop them later. */
async function stopTurns(wkpCode: string) {
  const working = (await call(ai.getSessions, wkpCode)).filter(({ isProcessing }) => isProcessing)
  await Promise.all(working.map(({ id }) => call(ai.cancelProcessing, id)))
}

/** The robot falls silent, and its secret goes. */
async function disconnectChannels(wkpCode: string) {
  const api = getWorkspaceSessionApi()
  const { channelConfigs } = await api.get(wkpCode)
  for (const { channelType } of channelConfigs) await api.removeChannelConfig(wkpCode, channelType)
}

/** Says what went wrong, if anything. The folder holds the browser profile, not the user's files. */
async function removeFolder(ownerDir: string | undefined): Promise<string | undefined> {
  if (!ownerDir) return '缺少本地目录信息，未清理本地文件夹'
  const failed = (reason: unknown) => `本地文件夹清理失败：${failureText(reason, '未知错误')}`
  try {
    const reply = await call(workspaceFolders.deleteFolder, { ownerDir })
    return reply.success ? undefined : failed(reply.error)
  } catch (error) {
    return failed(error)
  }
}
