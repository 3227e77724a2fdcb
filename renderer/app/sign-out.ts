import { authStore } from '../shell/account/auth-store'
import { confirm } from '../shell/feedback/confirm'

/** Asks first. The program starts anew afterwards and shows the sign-in window. */
export async function askToSignOut() {
  const confirmed = await confirm({
    title: '退出登录',
    description: '确定退出当前账号？退出后本地记录仍保留在本机。',
    confirmLabel: '退出',
    intent: 'destructive',
  })
  if (confirmed) await authStore.logout()
}
