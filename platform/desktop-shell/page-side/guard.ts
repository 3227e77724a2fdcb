const SAME_WINDOW = new Set(['', '_self', '_top', '_parent'])

/**
 * Keeps the window at its page. Links that lead away or ask for a new window are refused and reported.
 * The shell refuses from outside what gets past this; here it happens without a window flashing up.
 */
export function guardPage(address: string, reportLink: (url: string) => void): void {
  const report = (url: string) => {
    if (new URL(url).origin !== location.origin) reportLink(url)
  }
  const [entry] = performance.getEntriesByType('navigation')
  if (entry instanceof PerformanceNavigationTiming && entry.type === 'reload') history.replaceState(null, '', address)

  // Makes the browser ask before the page closes; the shell gives the answer.
  addEventListener('beforeunload', event => event.preventDefault())

  navigation.addEventListener('navigate', event => {
    const { destination, downloadRequest, navigationType, userInitiated } = event
    if (destination.sameDocument || downloadRequest !== null || navigationType === 'reload') return
    event.preventDefault()
    if (userInitiated) report(destination.url)
  })

  window.open = url => {
    if (url) report(new URL(url, location.href).href)
    return null
  }

  const refuseNewWindow = (event: MouseEvent) => {
    const link = event.composedPath().find(element => element instanceof HTMLAnchorElement)
    if (event.defaultPrevented || event.button === 2 || !link?.href || link.hasAttribute('download')) return
    const asksForWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (SAME_WINDOW.has(link.target) && !asksForWindow) return
    event.preventDefault()
    report(link.href)
  }
  // After the page's own listeners, which may have taken the click already.
  addEventListener('click', refuseNewWindow)
  addEventListener('auxclick', refuseNewWindow)

  // A file dropped where the page takes none would be opened in place of the page.
  const refuseFiles = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  }
  // Added anew for each drag, so that it comes after all listeners of the page.
  addEventListener('dragenter', () => {
    removeEventListener('dragover', refuseFiles)
    addEventListener('dragover', refuseFiles)
  })

  // The browser's menu serves to copy and paste. On the bare page it offers to translate, cast and show the source.
  addEventListener('contextmenu', event => {
    const [target] = event.composedPath()
    const hasContent = target instanceof Element && target.matches('input, textarea, :read-write, img, a, a *')
    if (!hasContent && !getSelection()?.toString()) event.preventDefault()
  })

  // In an app window the browser's own shortcuts for new windows and tabs reach the page first.
  addEventListener('keydown', event => {
    if ((event.ctrlKey || event.metaKey) && ['n', 't'].includes(event.key.toLowerCase())) event.preventDefault()
  })
}
