import type { AuthProfile } from '../../common/apps/account'
import { installOnce } from '../store/install-once'

const profileReader = installOnce<() => AuthProfile | null>('Auth profile reader is not configured')

export const configureAuthProfileReader = profileReader.install

/** The signed-in user's profile as stored at this moment. */
export function getCurrentAuthProfile(): AuthProfile | null {
  return profileReader.reach()()
}
