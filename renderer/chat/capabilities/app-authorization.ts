import { playwright } from '../../../common/ipc/channels/system'
import { isRecord } from '../../../common/is-record'
import { call } from '../../shell/bridge/call'
import { normalizeOptionalText } from '../../shell/cloud/read-fields'
import { getLocalSchemaContent } from '../../shell/stores/app-schemas'

/** Where an app's flow begins. `links` may hold several addresses, one in each line. */
export function findSignInAddress(content: string): string | undefined {
  try {
    const schema: unknown = JSON.parse(content)
    if (!isRecord(schema)) return undefined
    const addresses = [schema.baseUrl, schema.url, schema.links].map(normalizeOptionalText).find(Boolean)
    return addresses?.split('\n')[0]?.trim()
  } catch {
    return undefined
  }
}

/** Opens the app's site in the profile that its runs get. Answers what the user is to do there. */
export async function openAuthorizationBrowser(appCode: string, wkpCode: string, userDir: string): Promise<string> {
  const schema = await getLocalSchemaContent(appCode)
  if (!schema.success || !schema.content) throw new Error('未找到应用配置，请先下载应用')
  const url = findSignInAddress(schema.content)
  if (!url) throw new Error('应用配置中未找到网页地址')
  // A reload ends the page without ending its stores, and the next page knows of no browser.
  window.addEventListener('pagehide', closeAuthorizationBrowser)
  try {
    const { status, message } = await call(playwright.runAuth, { url, appCode, userDir, wkpCode })
    if (status !== 'success') throw new Error(message || '打开浏览器失败')
    return message || '浏览器已打开，请完成登录后关闭浏览器'
  } catch (error) {
    window.removeEventListener('pagehide', closeAuthorizationBrowser)
    throw error
  }
}

export function closeAuthorizationBrowser() {
  window.removeEventListener('pagehide', closeAuthorizationBrowser)
  call(playwright.closeFlowchart).catch(error => console.warn('关闭授权浏览器失败:', error))
}
