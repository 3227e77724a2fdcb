import type { AuthProfile } from '../../common/apps/account'
import { log } from '../logging/product-log'
import type { AuthRepository } from './auth-repository'

/** What runs in the user's name at set times, and must look again when the user changes. */
export interface ScheduledWork {
  reload(): void
}

export class AuthService {
  constructor(
    private readonly repository: AuthRepository,
    private readonly scheduledWork?: ScheduledWork,
  ) {}

  getProfile(): AuthProfile | null {
    return this.repository.getUserProfile()
  }

  /** Tells whether the user has signed in anew, that is, whether there is another token. */
  setProfile(profile: AuthProfile): boolean {
    const previous = this.takePreviousProfile()
    this.repository.setUserProfile(profile)
    const latest = this.repository.getUserProfile()
    const isNewLogin = Boolean(latest?.token) && latest?.token !== previous?.token
    if (!shouldReloadScheduler(previous, latest)) {
      log.info('[AuthService] user profile updated without scheduler reload')
      return isNewLogin
    }
    log.info(
      `[AuthService] scheduler reload required previousUser=${previous?.id ?? 'none'} currentUser=${latest?.id ?? 'none'}` +
        ` previousToken=${previous?.token ? 'set' : 'empty'} currentToken=${latest?.token ? 'set' : 'empty'}`,
    )
    this.scheduledWork?.reload()
    return isNewLogin
  }

  clearProfile(): void {
    this.repository.clearUserProfile()
  }

  /** One that can't be read, such as one sealed on another machine, must not keep the user from signing in again. */
  private takePreviousProfile(): AuthProfile | null {
    try {
      return this.repository.getUserProfile()
    } catch (error) {
      log.warn('[AuthService] replaces the stored profile:', error instanceof Error ? error.message : error)
      this.repository.clearUserProfile()
      return null
    }
  }
}

/** A renewed token of the same user changes nothing for scheduled work. */
function shouldReloadScheduler(previous: AuthProfile | null, latest: AuthProfile | null): boolean {
  return (previous?.id ?? '') !== (latest?.id ?? '') || Boolean(previous?.token) !== Boolean(latest?.token)
}
