/*
 * Turns the browser tools of one session into calls on a window manager. A page operation names no
 * window: onPage gets the session's window, logs it and runs the operation on its id. Commands for
 * whole windows, which may name an id, come from createBrowserWindowFunctions and are merged into
 * the same object. A separate function gives the browser up when a turn is cut short.
 */
import { sessionLog } from '../session-platform'
import type { BrowserPaneManager } from './browser-pane-manager'
import { createBrowserWindowFunctions } from './browser-window-functions'

type Options = Record<string, unknown>

/** What a browser tool of the session can do with the session's window. */
export function createBrowserPaneFunctions(manager: BrowserPaneManager, sessionId: string) {
  // Builds the part of a log line that tells the window's state. An id the manager doesn't know
  // gives "unknown", "none" and false instead of an error.
  const describe = (instanceId: string): string => {
    const { ownerType, ownerSessionId, isVisible } = manager.getInstance(instanceId) ?? {}
    const owner = `ownerType=${ownerType ?? 'unknown'} ownerSessionId=${ownerSessionId ?? 'none'}`
    return `${owner} visible=${isVisible ?? false}`
  }
  // Asks for the window anew on each call and keeps no id, so a window that has been closed in
  // between isn't used again. Since this is async, an error thrown by a synchronous manager method
  // also reaches the caller as a rejection, and plain results such as console logs come back as
  // promises too.
  const onPage = async <Result>(toolName: string, act: (instanceId: string) => Result): Promise<Awaited<Result>> => {
    // The id has to exist before the window can be described and acted on. With show set to false,
    // a page operation doesn't ask for the window to be shown.
    const id = manager.createForSession(sessionId, { show: false })
    const target = `session=${sessionId} instance=${id} ${describe(id)}`
    sessionLog.info(`[browser-pane] tool target resolved: ${toolName} ${target}`)
    return await act(id)
  }
  return {
    navigate: (url: string) => onPage('browser_navigate', id => manager.navigate(id, url)),
    snapshot: () => onPage('browser_snapshot', id => manager.getAccessibilitySnapshot(id)),
    click: (ref: string, options?: Options) => onPage('browser_click', id => manager.clickElement(id, ref, options)),
    clickAt: (x: number, y: number) => onPage('browser_click_at', id => manager.clickAtCoordinates(id, x, y)),
    drag: (x1: number, y1: number, x2: number, y2: number) =>
      onPage('browser_drag', id => manager.drag(id, x1, y1, x2, y2)),
    fill: (ref: string, value: string) => onPage('browser_fill', id => manager.fillElement(id, ref, value)),
    type: (text: string) => onPage('browser_type', id => manager.typeText(id, text)),
    select: (ref: string, value: string) => onPage('browser_select', id => manager.selectOption(id, ref, value)),
    setClipboard: (text: string) => onPage('browser_set_clipboard', id => manager.setClipboard(id, text)),
    getClipboard: () => onPage('browser_get_clipboard', id => manager.getClipboard(id)),
    screenshot: (options?: Options) => onPage('browser_screenshot', id => manager.screenshot(id, options)),
    screenshotRegion: (options?: Options) =>
      onPage('browser_screenshot_region', id => manager.screenshotRegion(id, options)),
    getConsoleLogs: (options?: Options) => onPage('browser_console', id => manager.getConsoleLogs(id, options)),
    getNetworkLogs: (options?: Options) => onPage('browser_network', id => manager.getNetworkLogs(id, options)),
    windowResize: ({ width, height }: { width: number; height: number }) =>
      onPage('browser_window_resize', id => manager.windowResize(id, width, height)),
    waitFor: (options?: Options) => onPage('browser_wait', id => manager.waitFor(id, options)),
    sendKey: (options?: Options) => onPage('browser_key', id => manager.sendKey(id, options)),
    getDownloads: (options?: Options) => onPage('browser_downloads', id => manager.getDownloads(id, options)),
    upload: (ref: string, filePaths: string[]) =>
      onPage('browser_upload', async id => {
        // The manager's result is dropped, so the caller learns only that the upload finished or
        // failed.
        await manager.uploadFile(id, ref, filePaths)
      }),
    scroll: (direction: string, amount?: number) =>
      onPage('browser_scroll', id => manager.scroll(id, direction, amount)),
    goBack: () => onPage('browser_back', id => manager.goBack(id)),
    goForward: () => onPage('browser_forward', id => manager.goForward(id)),
    evaluate: (expression: string) => onPage('browser_evaluate', id => manager.evaluate(id, expression)),
    detectChallenge: () => onPage('browser_detect_challenge', id => manager.detectSecurityChallenge(id)),

    // Without arguments this takes the foreground path, which shows and focuses the window. The
    // description is read after the window has been obtained, so the log gives its state from then
    // on.
    async openPanel({ background = false }: { background?: boolean } = {}): Promise<{ instanceId: string }> {
      const instanceId = background
        ? manager.createForSession(sessionId, { show: false })
        : manager.focusBoundForSession(sessionId)
      const target = `session=${sessionId} instance=${instanceId} background=${background} ${describe(instanceId)}`
      sessionLog.info(`[browser-pane] route decision: browser_open ${target}`)
      return { instanceId }
    },
    ...createBrowserWindowFunctions(manager, sessionId),
  }
}

/** A turn that ends early leaves no window that looks as if an agent had it. */
export async function releaseBrowserOwnershipOnForcedStop(
  manager: BrowserPaneManager | undefined,
  sessionId: string,
): Promise<void> {
  // Failures are logged and not passed on, so a hand-off can go on after this, and a caller that
  // doesn't wait gets no unhandled rejection. Without a manager both calls are skipped.
  try {
    // Awaited first, so the session is still bound to its windows while their visuals are cleared.
    await manager?.clearVisualsForSession(sessionId)
    manager?.unbindAllForSession(sessionId)
  } catch (error) {
    sessionLog.warn(`Failed to release the browser of session ${sessionId}:`, error)
  }
}
