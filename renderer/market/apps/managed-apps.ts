import type { CloudAppRow } from '../../../common/cloud/apps'
import { deleteApp, getAppList } from '../../shell/cloud/apps'
import { confirm } from '../../shell/feedback/confirm'
import { appToast } from '../../shell/feedback/toast'
import { reloadPartners } from '../../shell/partner-creation/prepare-partner'
import { deleteLocalSchema } from '../../shell/stores/app-schemas'
import { PagedList } from '../lists/paged-list'
import { readResult } from '../lists/read-result'

const PAGE_SIZE = 40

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

  remove({ code, name }: CloudAppRow) {
    return confirm({
      title: '删除应用',
      description: `确定要删除应用 "${name}" 吗？此操作不可恢复。`,
      confirmLabel: '删除',
      intent: 'destructive',
      onConfirm: async () => {
        const reply = await deleteApp(code).catch(() => undefined)
        if (reply?.code !== 'success') {
          appToast.error(reply?.msg || '删除失败')
          // Where only the answer got lost, the app is gone.
          return this.reload()
        }
        appToast.success(`已删除 ${name}`)
        this.change(code, undefined)
        deleteLocalSchema(code).catch(error => console.warn('删除本地 schema 失败:', error))
        await this.refresh()
      },
    })
  }
}

async function readPage(search: string, pageNo: number, pageSize: number) {
  const page = readResult(await getAppList({ pageNo, pageSize, search: search || undefined }), '获取应用列表失败')
  const rows = page.data ?? []
  return { rows, total: page.totalCount ?? rows.length, hasMore: rows.length >= pageSize }
}
