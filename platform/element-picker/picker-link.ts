import {
  type BrowserNotice,
  DesignerMessageType,
  DesignerRole,
  DesignerSender,
  type FlowchartElementMessage,
  type FlowchartSocketMessage,
  type PickerAction,
} from '../../common/apps/designer-messages'
import { markedElement, readTrial } from '../../common/apps/trial-target'
import type { PageOrder, PageReport } from './page-messages'

const RECONNECT_MS = 1_000
/** Chrome ends a service worker that has been silent for 30 seconds. */
const KEEP_ALIVE_MS = 20_000

/** They join what was picked before them. */
const FIELD_PICKS: readonly PickerAction[] = ['singleCollect', 'multiCollectNoPattern']

/** What a browser's socket and Node's have in common. */
export interface LinkSocket {
  readonly readyState: number
  send(text: string): void
  close(): void
  addEventListener(event: 'open' | 'close' | 'error', listener: () => void): void
  addEventListener(event: 'message', listener: (event: { data: unknown }) => void): void
}

/** A registered connection that comes back after a loss. */
class Connection {
  private socket?: LinkSocket
  private timer?: ReturnType<typeof setTimeout>
  private isClosed = false
  private readonly waiting: FlowchartSocketMessage[] = []

  constructor(
    private readonly openSocket: () => LinkSocket,
    public registration: { id: number; title?: string; url?: string },
    private readonly onNotice: (notice: BrowserNotice) => void,
  ) {
    this.connect()
  }

  send(message: FlowchartSocketMessage): void {
    if (this.socket?.readyState === 1) this.socket.send(JSON.stringify(message))
    else this.waiting.push(message)
  }

  close(): void {
    this.isClosed = true
    clearTimeout(this.timer)
    this.socket?.close()
  }

  private connect(): void {
    const socket = this.openSocket()
    this.socket = socket
    socket.addEventListener('open', () => {
      this.send({ type: DesignerMessageType.REGISTER, message: this.registration })
      for (const message of this.waiting.splice(0)) this.send(message)
    })
    socket.addEventListener('message', ({ data }) => {
      try {
        this.onNotice(JSON.parse(String(data)))
      } catch {
        // The canvas may relay any text.
      }
    })
    // The close that follows does the rest.
    socket.addEventListener('error', () => {})
    socket.addEventListener('close', () => {
      // What the editor missed would surprise the user if it came later.
      this.waiting.length = 0
      if (!this.isClosed) this.timer = setTimeout(() => this.connect(), RECONNECT_MS)
    })
  }
}

/**
 * Between the pickers in the pages and the designer server. It remembers what has to outlast a page. It runs in the
 * extension's service worker, or in the main process where Chrome takes no extension.
 */
export class PickerLink {
  private readonly browserWindow: Connection
  private readonly tabs = new Map<number, Connection>()
  private readonly keepAlive: ReturnType<typeof setInterval>
  private fieldNumber = 1
  private loop = ''
  /** By the XPath of its items, the tab in which a loop was picked. Its steps may lead to other tabs with the like. */
  private readonly tabOfLoop = new Map<string, number>()
  /** For each tab: a list often leads to pages in tabs of their own, and is gone on with afterwards. */
  private readonly lastActions = new Map<number, string>()

  constructor(
    private readonly openSocket: () => LinkSocket,
    private readonly order: (tab: number, order: PageOrder) => void,
  ) {
    this.browserWindow = new Connection(openSocket, { id: DesignerRole.BROWSER_WINDOW }, notice => {
      if (notice.type === 'update_parameter_num') this.fieldNumber = notice.value
      if (notice.type === 'update_loop') this.loop = notice.value
    })
    const beat = () => this.browserWindow.send({ type: DesignerMessageType.KEEP_ALIVE, message: { id: -1 } })
    this.keepAlive = setInterval(beat, KEEP_ALIVE_MS)
  }

  /** Answers what the report has asked. */
  receive(tab: number, report: PageReport): string | undefined {
    const connection = this.connectionOf(tab)
    const { id } = connection.registration
    if (report.kind === 'hello') connection.registration = { id, title: report.title, url: report.url }
    if (report.kind === 'shown') connection.send({ type: DesignerMessageType.SWITCH_TAB, message: { id } })
    if (report.kind === 'pick') this.pick(tab, report.pick)
    if (report.kind !== 'pressed') return undefined
    return (this.tabOfLoop.get(this.loop) ?? tab) === tab ? this.loop : ''
  }

  addressTyped(tab: number, url: string): void {
    this.pick(tab, { type: 'openPage', url, links: url, xpath: '', allXPaths: [], iframe: false, history: 1 })
  }

  tabClosed(tab: number): void {
    this.tabs.get(tab)?.close()
    this.tabs.delete(tab)
    this.lastActions.delete(tab)
  }

  close(): void {
    clearInterval(this.keepAlive)
    for (const connection of [this.browserWindow, ...this.tabs.values()]) connection.close()
  }

  private pick(tab: number, pick: FlowchartElementMessage): void {
    const connection = this.connectionOf(tab)
    const { id } = connection.registration
    const lastAction = this.lastActions.get(tab) ?? (this.lastActions.size > 0 ? 'openPage' : '')
    const message: FlowchartElementMessage = {
      ...pick,
      id,
      tabIndex: [...this.tabs.keys()].indexOf(tab),
      lastAction,
      parameters: pick.parameters?.map(field => ({ ...field, name: `字段${this.fieldNumber++}` })),
    }
    const action = pick.loopType === undefined ? pick.type : `${pick.type}WithLoop`
    this.lastActions.set(tab, FIELD_PICKS.includes(pick.type) ? lastAction : action)
    if (pick.loopType !== undefined && pick.xpath) this.tabOfLoop.set(pick.xpath, tab)
    const from = DesignerSender.BROWSER
    connection.send({ type: DesignerMessageType.RELAY, from, message: { pipe: JSON.stringify(message) } })
    if (pick.type !== 'inputText') return
    const { position: xpath = '', iframe = false, value: keyboardStr = '' } = pick
    connection.send({ type: DesignerMessageType.TYPE_TEXT, message: { id, xpath, iframe, keyboardStr } })
  }

  private connectionOf(tab: number): Connection {
    const known = this.tabs.get(tab)
    if (known) return known
    // The low numbers are roles.
    const id = tab <= DesignerRole.BACKEND ? tab + 1000 : tab
    const connection = new Connection(this.openSocket, { id }, notice => {
      if (notice.type === 'cancelSelection') this.order(tab, { kind: 'clear' })
      if (notice.type !== 'trial') return
      const trial = notice.message.message
      this.order(tab, { kind: 'mark', element: markedElement(readTrial(trial)), result: trial.result })
    })
    this.tabs.set(tab, connection)
    return connection
  }
}
