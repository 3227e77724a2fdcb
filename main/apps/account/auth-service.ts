import type { AuthProfile } from '../../../common/apps/account'
import { log } from '../../shell/logging/product-log'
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

  setProfile(profile: AuthProfile): void {
    const previous = this.repository.getUserProfile()
    this.repository.setUserProfile(profile)
    const latest = this.repository.getUserProfile()
    if (!shouldReloadScheduler(previous, latest)) {
      log.info('[AuthService] user profile updated without scheduler reload')
      return
    }
    log.info(
      `[AuthService] scheduler reload required previousUser=${previous?.id ?? 'none'} currentUser=${latest?.id ?? 'none'}` +
        ` previousToken=${previous?.token ? 'set' : 'empty'} currentToken=${latest?.token ? 'set' : 'empty'}`,
    )
    this.scheduledWork?.reload()
  }

  clearProfile(): void {
    this.repository.clearUserProfile()
  }
}

/** A renewed token of the same user changes nothing for scheduled work. */
function shouldReloadScheduler(previous: AuthProfile | null, latest: AuthProfile | null): boolean {
  return (previous?.id ?? '') !== (latest?.id ?? '') || Boolean(previous?.token) !== Boolean(latest?.token)
}
