/*
 * Lets pages check for an update, install it and ask for the current version, each by one call to
 * the updater.
 */
import { updater as channels } from '../../../common/ipc/channels/system'
import { handleFamily } from '../../desktop/handle-family'
import type { ElectronUpdater } from '../../desktop/updater'

export function registerUpdaterIpc(updater: ElectronUpdater): void {
  handleFamily(channels, {
    check: () => updater.checkForUpdates(),
    install: () => updater.installUpdate(),
    getCurrentVersion: () => updater.getCurrentVersion(),
  })
}
