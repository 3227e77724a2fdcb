import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import { PAGE_ORIGIN } from '../../../common/app-constants'
import {
  DesignerRole,
  DesignerSender,
  PICKER_ORIGIN,
  TrialType,
  DesignerMessageType as Type,
  WS_PORT,
} from '../../../common/apps/designer-messages'
import { OptionType } from '../../../common/apps/task-document'
import { clickElement, fillElement, hover, splitEnter } from '../../../platform/chrome/page-actions'
import { reasonOf } from '../../../platform/chrome/reason-of'
import { log } from '../../logging/product-log'
import type { PlaywrightEngine } from '../browser/playwright-engine'
import { SocketSecret } from '../socket-secret'
import { Registrations } from './registrations'
import { TrialRun } from './trial-runs'

const frameOf = <Kind extends number, Message extends z.ZodType>(type: Kind, message: Message) =>
  z.object({ type: z.literal(type), from: z.number().optional(), message })

const element = { id: z.number().optional(), xpath: z.string().default(''), iframe: z.boolean().default(false) }

/** The messages that have an effect. */
const Frame = z.discriminatedUnion('type', [
  frameOf(Type.REGISTER, z.object({ id: z.number(), title: z.string().optional(), url: z.string().optional() })),
  frameOf(Type.TYPE_TEXT, z.object({ ...element, keyboardStr: z.string() })),
  frameOf(Type.RELAY, z.object({ pipe: z.string() })),
  frameOf(
    Type.TRIAL,
    z.object({ type: z.number(), node: z.string(), parentNode: z.string().nullable().default(null) }),
  ),
  frameOf(Type.COOKIES, z.unknown().optional()),
  frameOf(Type.SWITCH_TAB, z.object({ id: z.number() })),
])
type Frame = z.infer<typeof Frame>

const PickedAction = z.object({ ...element, type: z.string(), position: z.string().optional() })

/** Where the flow editor's canvas, the element picker in Chrome and the program's own hold on that Chrome meet. */
export class FlowchartWsServer {
  readonly secret = new SocketSecret()
  private server?: WebSocketServer
  private readonly registrations: Registrations

  constructor(private readonly engine: PlaywrightEngine) {
    this.registrations = new Registrations(engine)
  }

  /** 0 while it isn't listening. */
  get port(): number {
    return (this.server?.address() as AddressInfo | null)?.port ?? 0
  }

  get hasBrowserWindow(): boolean {
    return this.registrations.holder(DesignerRole.BROWSER_WINDOW) !== undefined
  }

  /** On the usual port, or on a free one when something else holds that. */
  async start(): Promise<void> {
    try {
      this.server = await listen(WS_PORT, this.secret).catch(() => listen(0, this.secret))
      this.server.on('error', error => log.error('websocket error', error))
      this.server.on('connection', (connection, { headers }) => this.serve(connection, headers.origin))
    } catch (error) {
      log.error('websocket error', error)
    }
  }

  /** Drops every connection and goes on listening. */
  closeServer(): void {
    for (const connection of this.server?.clients ?? []) connection.terminate()
  }

  /** For good. */
  stop(): void {
    this.closeServer()
    this.server?.close()
  }

  private serve(connection: WebSocket, origin?: string): void {
    connection.on('error', error => log.warn(`ws error: ${error.message}`))
    // Messages hold what the user types, passwords too. Only their type is ever logged.
    connection.on('message', data => {
      const frame = readFrame(String(data))
      if (!frame) return
      log.info(`ws_server message type=${frame.type}`)
      this.handle(frame, connection, origin).catch(error => {
        const reason = error instanceof SyntaxError ? 'it holds a text that is no JSON' : reasonOf(error)
        log.error(`[designer] message of type ${frame.type} failed: ${reason}`)
      })
    })
  }

  private async handle(frame: Frame, connection: WebSocket, origin?: string): Promise<void> {
    const { registrations, engine } = this
    const isCanvas = registrations.holder(DesignerRole.CANVAS) === connection
    switch (frame.type) {
      case Type.REGISTER:
        if (frame.message.id === DesignerRole.CANVAS && origin !== PAGE_ORIGIN) return
        return registrations.register(connection, frame.message)
      case Type.TYPE_TEXT: {
        const { text, enter } = splitEnter(frame.message.keyboardStr)
        const box = await engine.findElementAcrossAllWindows(frame.message, false)
        return box ? fillElement(box, text, enter) : undefined
      }
      case Type.RELAY:
        if (frame.from !== DesignerSender.BROWSER) return registrations.sendToBrowser(frame.message.pipe)
        registrations.sendToCanvas(frame.message.pipe)
        return this.repeat(PickedAction.parse(JSON.parse(frame.message.pipe)))
      case Type.TRIAL:
        return isCanvas ? this.runTrial(frame) : undefined
      case Type.COOKIES:
        return isCanvas ? this.sendCookies() : undefined
      case Type.SWITCH_TAB: {
        const page = engine.state?.tabPages.get(frame.message.id)
        if (!engine.state || !page || page.isClosed()) return
        engine.state.currentPage = page
        return page.bringToFront()
      }
    }
  }

  /** The picker has held the user's click back, to ask what it was for. */
  private async repeat({ type, position, xpath, iframe, id }: z.infer<typeof PickedAction>): Promise<void> {
    if (!/Click|Move/.test(type)) return
    const found = await this.engine.findElementAcrossAllWindows({ xpath: position ?? xpath, iframe, id }, false)
    if (!found) return
    if (type.includes('Move')) return hover(found)
    await this.engine.clickPastPicker(found.page, () =>
      clickElement(found, type === 'loopClickEvery' ? 'newTab' : 'click'),
    )
  }

  private async runTrial(frame: Extract<Frame, { type: typeof Type.TRIAL }>): Promise<void> {
    const { engine, registrations } = this
    if (!engine.state) throw new Error('No browser is open')
    const trial = new TrialRun(engine, engine.state, frame.message)
    if (frame.message.type === TrialType.MARK) {
      const message = { ...frame.message, result: await trial.mark() }
      // The page itself shows what has become of a condition.
      if (message.result === undefined) this.complain(trial)
      return registrations.sendToBrowser({ type: 'trial', message: { ...frame, message } })
    }
    await trial.run()
    this.complain(trial)
    const { option } = trial.step
    if (option === OptionType.CLICK_ELEMENT || option === OptionType.MOUSE_MOVE)
      registrations.sendToBrowser({ type: 'cancelSelection' })
  }

  private complain({ complaints: [message] }: TrialRun): void {
    if (message) this.registrations.sendToCanvas({ type: 'notify', message })
  }

  private async sendCookies(): Promise<void> {
    const cookies = await this.engine.state?.chrome.context.cookies().catch(() => undefined)
    if (!cookies) return log.warn('Cannot get Cookies')
    const message = cookies.map(({ name, value }) => `${name}=${value}`).join('\n')
    this.registrations.sendToCanvas({ type: 'GetCookies', message })
  }
}

async function listen(port: number, secret: SocketSecret): Promise<WebSocketServer> {
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port,
    // Any web site can open a loopback port.
    verifyClient: ({ origin, req }: { origin?: string; req: IncomingMessage }) =>
      (origin === PAGE_ORIGIN || origin === PICKER_ORIGIN) && secret.matches(req.headers['sec-websocket-protocol']),
  })
  await once(server, 'listening')
  return server
}

function readFrame(text: string): Frame | undefined {
  try {
    return Frame.safeParse(JSON.parse(text)).data
  } catch {
    log.warn(`[designer] a message of ${text.length} characters is no JSON`)
    return undefined
  }
}
