/*
 * Copies a profile for the page and puts a placeholder where a secret is set, leaving the stored
 * profile untouched.
 */
import type { PageProfile } from '../../../common/ipc/channels/partners'
import type { WorkspaceSessionProfile } from '../../../common/partners/profile'
import { STORED_SECRET_PLACEHOLDER } from '../../../common/partners/stored-secret'

/** The profile without its secrets. Saving takes the placeholder back for the secret that it stands for. */
export function toPageProfile(profile: WorkspaceSessionProfile): PageProfile {
  // Other fields are spread through as they are, so a new secret in the profile needs its own
  // replacement here. The knowledge settings are rebuilt from cloudParsing alone, so a field
  // beside it must be added by hand.
  const { cloudParsing } = profile.knowledgeSettings
  return {
    ...profile,
    knowledgeSettings: { cloudParsing: { ...cloudParsing, accessToken: placeholderFor(cloudParsing.accessToken) } },
    channelConfigs: profile.channelConfigs.map(channel => ({
      ...channel,
      config: { ...channel.config, clientSecret: placeholderFor(channel.config.clientSecret) },
      hasClientSecret: channel.config.clientSecret !== '',
    })),
  }
}

const placeholderFor = (secret: string): string => (secret ? STORED_SECRET_PLACEHOLDER : '')
