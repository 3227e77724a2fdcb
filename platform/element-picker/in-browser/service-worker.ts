import type { PageReport } from '../page-messages'
import { PickerLink } from '../picker-link'

let server: { port: number; secret: string }

async function readServer(): Promise<void> {
  server = await (await fetch(chrome.runtime.getURL('link.json'))).json()
}

/** The sockets are opened here because those of a page carry the site's origin, which the designer server refuses. */
function openSocket(): WebSocket {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}`, server.secret)
  // Chrome can outlive the program, whose next start has another secret.
  socket.addEventListener('close', () => readServer().catch(() => {}))
  return socket
}

const link = readServer().then(
  () => new PickerLink(openSocket, (tab, order) => chrome.tabs.sendMessage(tab, order).catch(() => {})),
)

/** By tab. A page's greeting can arrive after the next page's start, so the document is named. */
const typedDocuments = new Map<number, string>()

// Chrome starts a worker only for events that it listens to.
chrome.runtime.onStartup.addListener(() => {})
chrome.runtime.onInstalled.addListener(() => {})

chrome.webNavigation.onCommitted.addListener(({ tabId, frameId, documentId, transitionQualifiers }) => {
  if (frameId === 0 && transitionQualifiers.includes('from_address_bar')) typedDocuments.set(tabId, documentId)
})

chrome.runtime.onMessage.addListener((report: PageReport, sender, answer) => {
  const tab = sender.tab?.id
  if (tab === undefined) return false
  void link.then(ready => {
    answer(ready.receive(tab, report))
    if (report.kind !== 'hello' || typedDocuments.get(tab) !== sender.documentId) return
    typedDocuments.delete(tab)
    if (report.isNew) ready.addressTyped(tab, report.url)
  })
  // The answer is still to come.
  return true
})

chrome.tabs.onRemoved.addListener(tab => link.then(ready => ready.tabClosed(tab)))
