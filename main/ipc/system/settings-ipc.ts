/*
 * Serves the app's settings as operations of one request, and the facts about the Chrome
 * installation as a family of its own.
 */
import { browserEnvironment, settings } from '../../../common/ipc/channels/system'
import type { SettingsService } from '../../account/settings-service'
import { getChromeEnvironmentInfo } from '../../apps/browser/chrome-installation'
import { handleFamily, handleOperations } from '../../desktop/handle-family'

export function registerSettingsIpc(service: SettingsService): void {
  handleOperations(settings, {
    get: () => service.getSettings(),
    // An update without data becomes an empty change.
    set: (_context, { data }) => service.updateSettings(data ?? {}),
  })
  handleFamily(browserEnvironment, { get: () => getChromeEnvironmentInfo() })
}
