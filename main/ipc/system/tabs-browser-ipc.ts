import { tabsBrowser as channels } from '../../../common/ipc/channels/system'
import { log } from '../../shell/logging/product-log'
import type { TabsBrowserWindow } from '../../shell/windows/tabs-browser-window'
import { handleFamily } from '../handle-family'

export function registerTabsBrowserIpc(tabsBrowserWindow: TabsBrowserWindow): void {
  handleFamily(channels, {
    performAction: async (_context, { action, data }) => {
      try {
        return await tabsBrowserWindow.performAction(action, data)
      } catch (error) {
        log.error('tabsBroswer error:', error)
        return null
      }
    },
  })
}
