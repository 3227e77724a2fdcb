import { scheduledTask } from '../../../common/ipc/channels/apps'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { getAiApi, getWorkspaceSessionApi } from '../../shell/bridge/bridge'
import { call } from '../../shell/bridge/call'
import { isConnectorConnected } from '../../shell/connectors'
import { getSkillName, listEnabledSkills } from '../../shell/enabled-skills'
import { getNextScheduledRunAt, getRunningTaskPreviews, type RunningTaskPreview } from './card-texts'

/** What a card shows beyond what the list of partners says. */
export interface WorkspaceCardExtras {
  runningPreviews: RunningTaskPreview[]
  nextRunIso?: string
  connectorNames: string[]
  skillNames: string[]
  /** Whether people reach the partner through its DingTalk robot. */
  hasDingTalk: boolean
}

/** A partner without a folder, or one that never worked, lacks some of these; the others show all the same. */
export async function loadWorkspaceCardExtras(wkpCode: string): Promise<WorkspaceCardExtras> {
  const part = async <T>(name: string, load: () => Promise<T>, missing: T): Promise<T> => {
    try {
      return await load()
    } catch (error) {
      console.warn(`加载数字伙伴 ${wkpCode} 的${name}失败:`, error)
      return missing
    }
  }
  const [runningPreviews, nextRunIso, connectorNames, skillNames, hasDingTalk] = await Promise.all([
    part('对话', async () => getRunningTaskPreviews(await aiBridge.loadTasks(wkpCode)), []),
    part('定时任务', () => findNextRun(wkpCode), undefined),
    part('连接器', () => listConnectors(wkpCode), []),
    part('技能', async () => (await listEnabledSkills(wkpCode)).map(getSkillName), []),
    part('会话配置', () => findDingTalk(wkpCode), false),
  ])
  return { runningPreviews, nextRunIso, connectorNames, skillNames, hasDingTalk }
}

async function findNextRun(wkpCode: string) {
  const reply = await call(scheduledTask.list, { wkpCode, enabled: 1, pageSize: 100 })
  if (!reply.success) throw new Error(reply.error)
  // After a sleep the schedules may still name the slot that is over. With that, the card is asked for again.
  return getNextScheduledRunAt(reply.data, 0)
}

async function listConnectors(wkpCode: string) {
  const sources = await getAiApi().getSources(wkpCode)
  return sources.filter(isConnectorConnected).map(({ config }) => config.name || config.slug)
}

async function findDingTalk(wkpCode: string) {
  const { channelConfigs } = await getWorkspaceSessionApi().get(wkpCode)
  return channelConfigs.some(
    ({ channelType, enabled, config, hasClientSecret }) =>
      channelType === 'dingtalk' && enabled && hasClientSecret && config.clientId.trim() !== '',
  )
}
