import { appToast } from '../../shell/feedback/toast'

/** Tells the user how it went. False when the clipboard refused. */
export async function copyText(text: string, done: string, failed = '复制失败'): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    appToast.success(done)
    return true
  } catch {
    appToast.error(failed)
    return false
  }
}
