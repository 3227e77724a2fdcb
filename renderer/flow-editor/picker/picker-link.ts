import {
  type BrowserNotice,
  DesignerMessageType,
  DesignerRole,
  DesignerSender,
  type FlowchartSocketMessage,
  TrialType,
} from '../../../common/apps/designer-messages'
import { OptionType, type TaskFlowNode } from '../../../common/apps/task-document'
import { playwright } from '../../../common/ipc/channels/system'
import { isRecord } from '../../../common/is-record'
import { call } from '../../shell/bridge/call'
import { appToast } from '../../shell/feedback/toast'
import { PageStore } from '../../shell/stores/page-store'
import { flowStore } from '../model/flow-store'
import { isLive } from '../model/node-rules'
import { itemsAround } from '../model/tree'
import { handleAddElement } from './element-messages'
import { type TrialBrowser, type TrialLink, trialRun } from './trial-run'

const RECONNECT_DELAY = 3000
/** Long enough for one reconnection. */
const TRIAL_PATIENCE = 4000

/** The editor's end of the line to the element picker in Chrome, by way of the designer server. */
export class WebSocketStore extends PageStore<{ connected: boolean }> implements TrialLink {
  private ws?: WebSocket
  private reconnectTimer?: ReturnType<typeof setTimeout>
  /** From `connect` to `disconnect`. */
  private visit?: AbortController
  /** Closing Chrome drops every designer socket, and would take a new one and a new Chrome with it. */
  private closing: Promise<unknown> = Promise.resolve()
  /** Whose logins the open Chrome has. */
  private browserProfile?: string
  private sentLoop = ''
  private unfollowFlow?: () => void

  constructor() {
    super({ connected: false })
  }

  /** Stays connected until `disconnect`. */
  connect() {
    this.visit ??= new AbortController()
    this.unfollowFlow ??= flowStore.subscribe(() => {
      const { nodeList, insertPosition } = flowStore.state
      if (itemsAround(nodeList, insertPosition.parentId) !== this.sentLoop) this.sendLoop()
    })
    void this.openSocket(this.visit.signal)
  }

  disconnect() {
    this.visit?.abort()
    this.unfollowFlow?.()
    this.unfollowFlow = undefined
    this.visit = undefined
    this.closeBrowser()
  }

  send(frame: FlowchartSocketMessage) {
    if (this.ws && this.ws.readyState === WebSocket.OPEN) this.ws.send(JSON.stringify(frame))
  }

  async trialRun(node: TaskFlowNode, type: number = TrialType.MARK) {
    if (this.visit) await trialRun(this, node, type, this.visit.signal)
  }

  /** Chrome's cookies go into the first step that opens a page. */
  getCookies() {
    this.send({ type: DesignerMessageType.COOKIES, from: DesignerSender.CANVAS, message: '' })
  }

  async openBrowser(browser: TrialBrowser, visit: AbortSignal) {
    const profile = browser.user_data_folder
    visit.throwIfAborted()
    // The main process leaves an open Chrome as it is, whichever partner's it is.
    if (this.browserProfile && this.browserProfile !== profile) {
      this.closeBrowser()
      this.connect()
    }
    await this.closing
    visit.throwIfAborted()
    this.browserProfile = profile
    const outcome = await call(playwright.runBrowser, browser)
    if (outcome.status === 'error') throw new Error(outcome.message)
  }

  whenConnected(): Promise<boolean> {
    if (this.state.connected) return Promise.resolve(true)
    return new Promise(resolve => {
      const answer = () => {
        clearTimeout(timer)
        unsubscribe()
        resolve(this.state.connected)
      }
      const timer = setTimeout(answer, TRIAL_PATIENCE)
      const unsubscribe = this.subscribe(() => this.state.connected && answer())
    })
  }

  /** Frames hold what the user types, so nothing of them but their type is ever logged. */
  handleMessage(frame: unknown) {
    if (!isRecord(frame) || typeof frame.type !== 'string') return
    console.info('handleMessage', frame.type)
    const { parameterNum } = flowStore.state
    if (frame.type === 'notify' && typeof frame.message === 'string') appToast.warning(frame.message)
    if (frame.type === 'GetCookies') handleGetCookies(typeof frame.message === 'string' ? frame.message : '')
    else if (frame.type !== 'title' && frame.type !== 'notify') handleAddElement(frame.type, frame)
    // A title comes from a tab that has just been opened and doesn't know the number yet.
    if (frame.type === 'title' || parameterNum !== flowStore.state.parameterNum)
      this.sendToPicker({ type: 'update_parameter_num', value: flowStore.state.parameterNum })
    if (frame.type === 'title') this.sendLoop()
  }

  /** What is picked next goes into this loop. */
  private readonly sendLoop = () => {
    const { nodeList, insertPosition } = flowStore.state
    this.sentLoop = itemsAround(nodeList, insertPosition.parentId)
    this.sendToPicker({ type: 'update_loop', value: this.sentLoop })
  }

  private sendToPicker(notice: BrowserNotice) {
    const pipe = JSON.stringify(notice)
    this.send({ type: DesignerMessageType.RELAY, from: DesignerSender.CANVAS, message: { pipe } })
  }

  private async openSocket(visit: AbortSignal) {
    const tryLater = () => {
      clearTimeout(this.reconnectTimer)
      if (!visit.aborted) this.reconnectTimer = setTimeout(() => this.openSocket(visit), RECONNECT_DELAY)
    }
    try {
      const { closing } = this
      await closing
      const port = await call(playwright.getDesignerPort)
      const secret = await call(playwright.getDesignerSecret)
      if (visit.aborted || closing !== this.closing || this.ws) return
      const ws = new WebSocket(`ws://127.0.0.1:${port}`, secret)
      this.ws = ws
      ws.onopen = () => {
        this.send({ type: DesignerMessageType.REGISTER, message: { id: DesignerRole.CANVAS } })
        this.setConnected(true)
        console.info('[WS] Connected to extension')
      }
      ws.onmessage = ({ data }) => this.handleMessage(parseFrame(data))
      ws.onclose = () => {
        console.info('[WS] Disconnected from extension')
        this.dropSocket()
        tryLater()
      }
    } catch (error) {
      console.error('[WS] Connection failed:', error)
      if (!visit.aborted) tryLater()
    }
  }

  /** Whatever it still reports is of no concern. */
  private dropSocket() {
    clearTimeout(this.reconnectTimer)
    if (this.ws) Object.assign(this.ws, { onopen: null, onmessage: null, onclose: null }).close()
    this.ws = undefined
    this.setConnected(false)
  }

  private closeBrowser() {
    this.dropSocket()
    this.browserProfile = undefined
    this.closing = this.closing
      .then(() => call(playwright.closeFlowchart))
      .catch(error => console.error('[WS] Close browser error:', error))
  }

  private setConnected(connected: boolean) {
    this.set(next => {
      next.connected = connected
    })
  }
}

function parseFrame(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    console.error('[WS] Parse error:', `${text.length} characters`)
    return undefined
  }
}

function handleGetCookies(cookies: string) {
  const page = flowStore.state.nodeList.find(node => isLive(node) && node.option === OptionType.OPEN_PAGE)
  if (!page) return void appToast.warning('未找到打开网页节点，Cookies 保存失败')
  flowStore.updateNodeParameters(page.index, { cookies })
  if (page.index === flowStore.state.selectedNodeIndex) flowStore.bumpFormVersion()
  appToast.success('Cookies 已获取并保存')
}

export const wsStore = new WebSocketStore()
