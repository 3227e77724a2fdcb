import type { CloudAppRow } from '../../../common/cloud/apps'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { deleteApp, getAppList, readAppRows } from '../../shell/cloud/apps'
import { confirm } from '../../shell/feedback/confirm'
import { appToast } from '../../shell/feedback/toast'
import { reloadPartners } from '../../shell/partner-creation/prepare-partner'
import { listRunningSchedules, stopSchedules } from '../../shell/schedules'
import { deleteLocalSchema } from '../../shell/stores/app-schemas'
import { PagedList } from '../lists/paged-list'
import { readResult } from '../lists/read-result'
import { getTaskName } from '../schedules/task-records'

const PAGE_SIZE = 40
/** Of scheduled tasks, in a question. */
const MOST_NAMES = 5

/** The apps of the account, by a search text. */
export class ManagedApps extends PagedList<CloudAppRow, string> {
  constructor() {
    super(readPage, app => app.code, PAGE_SIZE, { quiet: true })
  }

  /** After a change in the cloud. What fails here is a failure of the list, not of the change. */
  async refresh() {
    // The main process learns of bindings from the partners' list, which stays marked as old when this fails.
    await reloadPartners().catch(error => console.error('刷新数字伙伴列表失败:', error))
    await this.reload()
  }

  async remove({ code, name }: CloudAppRow) {
    const users = await findSchedulesOf(code).catch(error => {
      console.error('查找使用应用的定时任务失败:', error)
      return []
    })
    return confirm({
      title: '删除应用',
      description: `确定要删除应用 "${name}" 吗？此操作不可恢复。${describeUsers(users)}`,
      confirmLabel: '删除',
      intent: 'destructive',
      onConfirm: async () => {
        const reply = await deleteApp(code).catch(() => undefined)
        if (reply?.code !== 'success') {
          appToast.error(reply?.msg || '删除失败')
          await this.reload()
          // Where only the answer got lost, the app is gone.
          if (!this.state.rows.some(app => app.code === code)) await stopSchedulesOf(code)
          return
        }
        appToast.success(`已删除 ${name}`)
        this.change(code, undefined)
        await stopSchedulesOf(code)
        deleteLocalSchema(code).catch(error => console.warn('删除本地 schema 失败:', error))
        await this.refresh()
      },
    })
  }
}

const findSchedulesOf = async (appCode: string) =>
  (await listRunningSchedules()).filter(task => task.targetType === 'app' && task.appCode === appCode)

const stopSchedulesOf = (appCode: string) =>
  findSchedulesOf(appCode)
    .then(stopSchedules)
    .catch(error => {
      console.error('停用已删除应用的定时任务失败:', error)
      appToast.warning('使用这个应用的定时任务没能停用，请到“定时任务”中停用')
    })

function describeUsers(tasks: readonly ScheduledTask[]): string {
  if (tasks.length === 0) return ''
  const names = tasks.slice(0, MOST_NAMES).map(task => `「${getTaskName(task)}」`)
  const rest = tasks.length > MOST_NAMES ? `等 ${tasks.length} 个` : ''
  return `定时任务${names.join('')}${rest}正在使用它，会一并停用。`
}

async function readPage(search: string, pageNo: number, pageSize: number) {
  const page = readResult(await getAppList({ pageNo, pageSize, search: search || undefined }), '获取应用列表失败')
  const rows = readAppRows(page.data)
  // What could not be read counts too, or the list would end there.
  return { rows, total: page.totalCount ?? rows.length, hasMore: (page.data?.length ?? 0) >= pageSize }
}
