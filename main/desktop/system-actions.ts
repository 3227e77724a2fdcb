import { isWebAddress } from '../../common/web-address'
import { desktopShell } from '../../platform/desktop-shell/main'
import { log } from '../logging/product-log'

/**
 * Opens a web address in the user's browser and tells whether it did; never fails. Pages, models and remote servers
 * name such addresses, and with other schemes the system would open local files and programs.
 */
export async function openWebAddress(address: string): Promise<boolean> {
  if (!isWebAddress(address)) return false
  try {
    await desktopShell().system.openExternal(address)
    return true
  } catch (error) {
    // Without the address: sign-in links carry secrets.
    log.warn('The web browser could not be opened.', error instanceof Error ? error.name : '')
    return false
  }
}
