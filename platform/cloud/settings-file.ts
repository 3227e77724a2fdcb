import { homedir } from 'node:os'
import { join } from 'node:path'

/** The local cloud's own folder: KORVANE_CLOUD_DATA, else the system's usual place for a user's program data. */
export function cloudDataFolder(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  home = homedir(),
): string {
  if (environment.KORVANE_CLOUD_DATA) return environment.KORVANE_CLOUD_DATA
  if (platform === 'win32') return join(environment.LOCALAPPDATA || join(home, 'AppData', 'Local'), 'korvane-cloud')
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'korvane-cloud')
  return join(environment.XDG_DATA_HOME || join(home, '.local', 'share'), 'korvane-cloud')
}

/**
 * Made owner-only by the local cloud at its first start. The program takes `accountKey` (32 characters) and
 * `accountIv` (16 characters) from it, with which passwords are enciphered on their way to the cloud.
 */
export const cloudSettingsFile = (folder = cloudDataFolder()): string => join(folder, 'settings.json')
