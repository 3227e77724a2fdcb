import { appToast } from '../../shell/feedback/toast'

export async function copyText(text: string, done: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
    appToast.success(done)
  } catch {
    appToast.error('复制失败')
  }
}
