import { type AuthProfile, sanitizeAuthProfile } from '../../../common/apps/account'
import { auth } from '../../../common/ipc/channels/auth'
import { pushes } from '../../../common/ipc/channels/pushes'
import { call, onPush } from '../bridge/call'
import { getCurrentUserInfo } from '../cloud/account'
import { getResponsePayload, isLoginExpired, sendRequestsFor } from '../cloud/http'
import { PageStore } from '../stores/page-store'

/** The profile that survives a reload, without the token. */
const STORED_PROFILE = 'userInfo'

export interface AuthState {
  currentUserInfo: AuthProfile | null
  /** The cloud has confirmed the login since this page was loaded. */
  sessionVerified: boolean
  /** A confirmed login was refused afterwards. */
  sessionExpired: boolean
  /** A sign-out is under way or done. */
  logoutStarted: boolean
}

export type SessionCheck = 'authenticated' | 'expired' | 'unavailable'

/** The signed-in user. */
export class AuthStore extends PageStore<AuthState> {
  constructor() {
    super({ currentUserInfo: null, sessionVerified: false, sessionExpired: false, logoutStarted: false })
  }

  /** The main process says only once that the login has expired, and it may say so before any page is there. */
  start() {
    onPush(pushes.authExpired, () => this.expireSession())
  }

  get token(): string | undefined {
    return this.state.currentUserInfo?.token || undefined
  }

  /** Takes over the profile that the main process keeps. */
  async getLoaclUserInfo() {
    try {
      this.keepProfile(await call(auth.getProfile))
    } catch (error) {
      console.error('Get local user info error:', error)
    }
  }

  /** Lays the given fields over the current profile, here and in the main process. */
  async setUserProfile(profile: AuthProfile) {
    try {
      const merged = { ...this.state.currentUserInfo, ...sanitizeAuthProfile(profile) }
      this.keepProfile(merged)
      await call(auth.setProfile, merged)
    } catch (error) {
      console.error('Set user profile error:', error)
    }
  }

  /** Asks the cloud whether the login still holds, and lets the work of the signed-in user begin. */
  async fetchUserInfo(): Promise<SessionCheck> {
    if (!this.token) return 'expired'
    try {
      const reply = await getCurrentUserInfo()
      if (reply.code !== 'success') return 'unavailable'
      await this.setUserProfile(getResponsePayload(reply) ?? {})
    } catch (error) {
      if (isLoginExpired(error)) return 'expired'
      console.error('Fetch user info error:', error)
      return 'unavailable'
    }
    this.set(next => {
      next.sessionVerified = true
    })
    // The cloud has taken the login. What the main process makes of that must not lock the user out.
    await call(auth.verified).catch(error => console.error('Verify session error:', error))
    return this.state.sessionExpired ? 'expired' : 'authenticated'
  }

  /** Forgets a login that no longer holds. */
  async invalidateSession() {
    await call(auth.invalidate)
    this.set(next => {
      next.sessionVerified = false
      next.sessionExpired = false
    })
    this.keepProfile(null)
  }

  /** Only a login that was confirmed can expire: before that, whoever asked deals with the refusal. */
  expireSession() {
    const { sessionVerified, sessionExpired } = this.state
    if (!sessionVerified || sessionExpired) return
    this.set(next => {
      next.sessionExpired = true
      next.sessionVerified = false
    })
    call(auth.suspend).catch(error => console.error('Suspend expired session failed:', error))
  }

  /** The program starts anew afterwards, so the answer need not arrive. */
  async logout() {
    if (this.state.logoutStarted) return
    this.setLogoutStarted(true)
    try {
      await call(auth.clearProfile)
      this.keepProfile(null)
    } catch (error) {
      this.setLogoutStarted(false)
      console.error('Logout error:', error)
    }
  }

  private setLogoutStarted(started: boolean) {
    this.set(next => {
      next.logoutStarted = started
    })
  }

  private keepProfile(profile: AuthProfile | null) {
    this.set(next => {
      next.currentUserInfo = profile
    })
    if (!profile) return localStorage.removeItem(STORED_PROFILE)
    const { token: _secret, ...rest } = profile
    localStorage.setItem(STORED_PROFILE, JSON.stringify(rest))
  }
}

export const authStore = new AuthStore()
sendRequestsFor(authStore)
