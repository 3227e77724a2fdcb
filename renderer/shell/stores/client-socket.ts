import { pushes } from '../../../common/ipc/channels/pushes'
import { playwright } from '../../../common/ipc/channels/system'
import { authStore } from '../account/auth-store'
import { call, onPush } from '../bridge/call'
import { appExecutionStore } from './app-execution-store'

/** Hands on what the main process and the cloud say about app runs, and what already ran before this page was loaded. */
class ClientSocket {
  start() {
    onPush(pushes.socketEvent, notice => {
      if (notice.event === 'app_status') appExecutionStore.handleAppStatusMessage(notice)
      else if (notice.event === 'logout') void authStore.logout()
    })
    void this.restoreRunningApps()
  }

  private async restoreRunningApps() {
    try {
      for (const { appCode, appName, wkpCode } of await call(playwright.getRunningInstances)) {
        if (!appCode) continue
        appExecutionStore.setAppName(appCode, appName)
        appExecutionStore.restoreRunningApp(appCode, wkpCode)
      }
    } catch (error) {
      console.warn('Restore running apps error:', error)
    }
  }
}

export const clientSocket = new ClientSocket()
