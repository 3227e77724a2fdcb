import { updater as channels } from '../../../common/ipc/channels/system'
import type { ElectronUpdater } from '../../shell/updater'
import { handleFamily } from '../handle-family'

export function registerUpdaterIpc(updater: ElectronUpdater): void {
  handleFamily(channels, {
    check: () => updater.checkForUpdates(),
    install: () => updater.installUpdate(),
    getCurrentVersion: () => updater.getCurrentVersion(),
  })
}
