import { setTimeout as pause } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import { type BrowserNotice, type CanvasNotice, DesignerRole } from '../../../common/apps/designer-messages'
import { log } from '../../logging/product-log'
import type { PlaywrightEngine } from '../browser/playwright-engine'

/** A tab may register before the browser library has told of its page. */
const PAIRING_MS = 2_000

/** Who is who among the designer server's connections. A later one in the same role takes the earlier one's place. */
export class Registrations {
  private readonly roles = new Map<number, WebSocket>()
  private readonly tabs = new Set<WebSocket>()

  constructor(private readonly engine: Pick<PlaywrightEngine, 'state' | 'profile'>) {}

  holder(role: number): WebSocket | undefined {
    return this.roles.get(role)
  }

  async register(connection: WebSocket, { id, title = '', url }: { id: number; title?: string; url?: string }) {
    if (id >= DesignerRole.BROWSER_WINDOW && id <= DesignerRole.BACKEND) {
      this.roles.set(id, connection)
      connection.once('close', () => this.roles.get(id) === connection && this.roles.delete(id))
      return
    }
    if (this.engine.profile === undefined) return log.info(`[designer] tab ${id} registered without an open browser`)
    this.tabs.add(connection)
    connection.once('close', () => this.tabs.delete(connection))
    const sameAddress = this.engine.state?.pages.filter(page => page.url() === url) ?? []
    await pause(PAIRING_MS, undefined, { ref: false })
    const { state } = this.engine
    // When all tabs come back together after a loss, only one of them is the current page.
    state?.tabPages.set(id, (sameAddress.length === 1 && sameAddress[0]) || state.currentPage)
    this.sendToCanvas({ type: 'title', data: { title } })
  }

  sendToCanvas(notice: CanvasNotice | string): void {
    send(this.roles.get(DesignerRole.CANVAS), notice)
  }

  sendToBrowser(notice: BrowserNotice | string): void {
    for (const connection of [this.roles.get(DesignerRole.BROWSER_WINDOW), ...this.tabs]) send(connection, notice)
  }
}

function send(connection: WebSocket | undefined, notice: object | string): void {
  connection?.send(typeof notice === 'string' ? notice : JSON.stringify(notice), error => {
    if (error) log.warn(`[designer] cannot send to a connection: ${error.message}`)
  })
}
