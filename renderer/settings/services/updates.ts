/*
 * Gathers the update store's state, getters and actions into one object for the settings page.
 */
import { usePageState } from '../../shell/stores/page-store'
import { updateStore } from '../../shell/stores/update-store'

/** The program's one updater, which the personal page shows too. */
export function useUpdateChecker() {
  const { status, currentVersion, downloadProgress } = usePageState(updateStore)
  return {
    updateInfo: { currentVersion, latestVersion: updateStore.latestVersion },
    statusText: updateStore.statusText,
    canCheck: updateStore.canCheckUpdate,
    isChecking: status === 'checking',
    isDownloading: status === 'downloading',
    downloadProgress: Math.floor(downloadProgress.percent),
    isReadyToInstall: updateStore.canInstallUpdate,
    // Wrapped so that the method keeps its `this` and receives no click event.
    checkForUpdates: () => updateStore.checkAppUpdate(),
    installUpdate: () => updateStore.installUpdate(),
  }
}
