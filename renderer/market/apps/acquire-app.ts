import { getAppInfo } from '../../shell/cloud/apps'
import { appToast } from '../../shell/feedback/toast'
import { ensureAppSchema } from '../../shell/stores/app-schemas'
import { PageStore } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { downloadStoreApp } from './app-store-client'

export const STORE_FAILURE = '获取失败，请稍后重试'

/** The apps that are taken into the account during one visit of a page. Its cards and its details share it. */
export class Acquisitions extends PageStore<{ running: ReadonlySet<string>; acquired: ReadonlySet<string> }> {
  constructor() {
    super({ running: new Set(), acquired: new Set() })
  }

  async acquire(appCode: string) {
    this.set(next => next.running.add(appCode))
    const reply = await downloadStoreApp(appCode).catch(() => undefined)
    // Also without a reply the cloud may have acted.
    workSpaceStore.markDirty()
    this.set(next => {
      next.running.delete(appCode)
      if (reply?.code === 'success') next.acquired.add(appCode)
    })
    if (reply?.code !== 'success') return appToast.error(reply?.msg || STORE_FAILURE)
    appToast.success('应用获取成功')
    fetchSchema(appCode).catch(error => console.warn('同步应用 schema 失败:', error))
  }
}

async function fetchSchema(appCode: string) {
  const { code, result } = await getAppInfo(appCode)
  if (code !== 'success' || !result) return
  const { version, schemaPath, manifest } = result
  const { success, error } = await ensureAppSchema({
    appCode,
    version: version || '1.0.0',
    schemaUrl: schemaPath,
    manifest,
  })
  if (!success) throw new Error(error)
}
