import type { AuthProfile } from '../../../common/apps/account'
import type { CloudResponse } from '../../../common/cloud/endpoint'
import { authStore } from '../../shell/account/auth-store'
import { appToast } from '../../shell/feedback/toast'
import { ensureDefaultDigitalHuman } from '../../shell/partner-creation/default-partner'

/** Takes over the login that the cloud answered with. False when it could not be confirmed; the user has been told. */
export async function finishSignIn({ result, data }: CloudResponse<AuthProfile>): Promise<boolean> {
  await authStore.setUserProfile(result ?? data ?? {})
  const check = await authStore.fetchUserInfo()
  if (check === 'expired') appToast.error('登录信息已过期，请重试')
  if (check === 'unavailable') appToast.error('无法验证登录信息，请检查网络后重试')
  if (check !== 'authenticated') return false
  ensureDefaultDigitalHuman().catch(error => console.error('[default-digital-human] 登录后自动创建失败:', error))
  appToast.success('登录成功')
  return true
}
