import { join } from 'node:path'
import { cloudDataFolder } from '../../../platform/cloud/settings-file'
import { host } from '../../../platform/commands/host'

const HOME_CREDENTIALS = ['.ssh', '.aws', '.azure', '.config/gh', '.docker', '.netrc', '.git-credentials']

/** Where other programs keep the user's keys. Checks and sandbox close them, unless the user gave full access. */
export const getUserCredentialPlaces = (): string[] => HOME_CREDENTIALS.map(name => join(host.homeDir(), name))

const FOLDER_VARIABLES = [
  'KORVANE_RUNTIME_HOME',
  'KORVANE_SECURITY_HOME',
  'KORVANE_SDK_HOME',
  'KORVANE_DATABASE_HOME',
  'KORVANE_LOG_HOME',
]

let findBrowserProfiles = (): string[] => []

/** They hold the user's logins at web sites and what the pages store. The user can move them at any time. */
export function closeBrowserProfiles(find: () => string[]): void {
  findBrowserProfiles = find
}

/**
 * The application's own folders, which stay closed with full access too. Not its data folder as a whole: skills,
 * materials and the managed environments lie there. Read anew each time, since start-up sets them.
 */
export const getApplicationFolders = (): string[] => [
  ...FOLDER_VARIABLES.flatMap(name => process.env[name]?.trim() || []),
  cloudDataFolder(),
  ...findBrowserProfiles(),
]
