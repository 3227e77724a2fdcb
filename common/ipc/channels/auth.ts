import type { AuthProfile } from '../../apps/account'
import { request } from '../contract'

/** The signed-in user, and whether work may run in their name while they are away. */
export const auth = {
  getProfile: request<[], AuthProfile | null>('auth:get-profile'),
  /** Lays the given members over the stored ones. */
  setProfile: request<[profile: AuthProfile], Record<string, never>>('auth:set-profile'),
  /** The cloud has confirmed the stored login: scheduled work and chat channels start. */
  verified: request<[], void>('auth:verified'),
  /** The stored login has expired: everything stops, and the profile goes. */
  invalidate: request<[], void>('auth:invalidate'),
  /** The login has expired while the program runs: everything stops, the profile stays. */
  suspend: request<[], void>('auth:suspend'),
  /** Signs out and starts the program anew, so the answer need not arrive. */
  clearProfile: request<[], Record<string, never>>('auth:clear-profile'),
}

/** The password that the sign-in form fills in. It lies sealed for this machine. */
export const rememberedPassword = {
  read: request<[], string | null>('auth:remembered-password:read'),
  write: request<[password: string], void>('auth:remembered-password:write'),
  remove: request<[], void>('auth:remembered-password:remove'),
}
