import type { AuthProfile } from '../../../common/apps/account'
import type { CloudResponse } from '../../../common/cloud/endpoint'
import { authStore } from '../../shell/account/auth-store'
import { appToast } from '../../shell/feedback/toast'
import { ensureDefaultDigitalHuman } from '../../shell/partner-creation/default-partner'

/**
 * Signs in, by the cloud's answer to the form. A login that the cloud has given and could not confirm is kept for the next
 * try with the same words: its code serves only once.
 */
export class SignIn {
  private unconfirmed: string | undefined

  /** False when the login could not be confirmed; the user has been told. */
  async run<Account extends object>(
    account: Account,
    ask: (account: Account) => Promise<CloudResponse<AuthProfile>>,
  ): Promise<boolean> {
    const words = JSON.stringify(account)
    if (this.unconfirmed !== words) {
      const { result, data } = await ask(account)
      await authStore.setUserProfile(result ?? data ?? {})
    }
    const check = await authStore.fetchUserInfo()
    this.unconfirmed = check === 'unavailable' ? words : undefined
    if (check === 'expired') appToast.error('登录信息已过期，请重试')
    if (check === 'unavailable') appToast.error('无法验证登录信息，请检查网络后重试')
    if (check !== 'authenticated') return false
    ensureDefaultDigitalHuman().catch(error => console.error('[default-digital-human] 登录后自动创建失败:', error))
    appToast.success('登录成功')
    return true
  }
}
