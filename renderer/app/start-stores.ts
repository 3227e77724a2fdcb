import { authStore } from '../shell/account/auth-store'
import { appExecutionStore } from '../shell/stores/app-execution-store'
import { chromeEnvironmentStore } from '../shell/stores/chrome-environment-store'
import { clientSocket } from '../shell/stores/client-socket'
import { renderEventer } from '../shell/stores/event-pipe'
import { settingsStore } from '../shell/stores/settings-store'
import { updateStore } from '../shell/stores/update-store'

/** Begins what lives as long as the page. Later stores hear earlier ones, so the order counts. */
export function startStores() {
  for (const store of [
    authStore,
    renderEventer,
    updateStore,
    appExecutionStore,
    clientSocket,
    settingsStore,
    chromeEnvironmentStore,
  ])
    store.start()
}
