/*
 * Passes actions from pages to the tabs browser window and answers null when one fails, with the
 * error going to the log.
 */
import { tabsBrowser as channels } from '../../../common/ipc/channels/system'
import { handleFamily } from '../../desktop/handle-family'
import type { TabsBrowserWindow } from '../../desktop/windows/tabs-browser-window'
import { log } from '../../logging/product-log'

export function registerTabsBrowserIpc(tabsBrowserWindow: TabsBrowserWindow): void {
  handleFamily(channels, {
    performAction: async (_context, { action, data }) => {
      try {
        // Without this await, a rejection would bypass the catch and reach the page.
        return await tabsBrowserWindow.performAction(action, data)
      } catch (error) {
        log.error('tabsBroswer error:', error)
        return null
      }
    },
  })
}
