import WebSocket from 'ws'
import { z } from 'zod'
import { APP_VERSION } from '../../common/app-constants'
import type { SocketOutcome } from '../../common/ipc/channels/system'
import { isRecord } from '../../common/is-record'
import { getCurrentAuthProfile } from '../account/current-profile'
import { WS_URL } from '../config/endpoints'
import { log } from '../logging/product-log'
import { getLocalAddress } from './local-address'

const HEARTBEAT_INTERVAL_MS = 15_000
const HEARTBEAT_TIMEOUT_MS = 40_000
const HANDSHAKE_TIMEOUT_MS = 30_000
const MAX_RECONNECT_ATTEMPTS = 10
const FIRST_RECONNECT_DELAY_MS = 1000
const LONGEST_RECONNECT_DELAY_MS = 30_000
const LARGEST_EXTRA_DELAY_MS = 500

const incomingMessage = z.object({ event: z.string(), data: z.unknown().optional() })

/** The signed-in user's standing connection to the cloud. The pages ask for it; once open it mends itself. */
export class SocketService {
  private socket: WebSocket | undefined
  private heartbeatTimer: NodeJS.Timeout | undefined
  private reconnectTimer: NodeJS.Timeout | undefined
  private reconnectAttempts = 0
  private lastPong = 0
  private readonly baseData = {
    authorization: '',
    clientId: '',
    ip: getLocalAddress(),
    version: APP_VERSION,
    source: 'actuator',
  }

  constructor(private readonly address = WS_URL) {}

  async connect(): Promise<SocketOutcome> {
    if (this.socket && this.socket.readyState <= WebSocket.OPEN) {
      return { success: false, message: 'WebSocket 正在连接或已连接' }
    }
    try {
      const token = getCurrentAuthProfile()?.token
      if (!token) return { success: false, message: '没有用户信息' }
      this.baseData.authorization = token
      this.drop()
      return await this.open()
    } catch (error) {
      return { success: false, message: `Failed to connect: ${error}` }
    }
  }

  disconnect(): SocketOutcome {
    clearTimeout(this.reconnectTimer)
    this.reconnectAttempts = 0
    this.drop()
    return { success: true, message: '停止 ws 连接成功' }
  }

  /** A message without an open connection is lost. */
  sendMessage({ event, data }: { event: string; data?: unknown }): void {
    if (this.socket?.readyState !== WebSocket.OPEN) {
      log.warn('⚠️ WebSocket 未连接，无法发送:', event)
      return
    }
    this.socket.send(JSON.stringify({ event, data: { ...this.baseData, ...(isRecord(data) && data) } }))
  }

  private open(): Promise<SocketOutcome> {
    const socket = new WebSocket(this.address, { handshakeTimeout: HANDSHAKE_TIMEOUT_MS })
    this.socket = socket
    socket.on('message', frame => this.receive(String(frame)))
    socket.on('close', (code, reason) => {
      log.info('[cloud-socket] closed', code, String(reason))
      // A connection that was dropped on purpose is no longer ours, so nothing is mended.
      if (this.socket !== socket) return
      this.drop()
      this.reconnect()
    })
    return new Promise(resolve => {
      socket.on('open', () => {
        log.info('[cloud-socket] open', this.address)
        this.reconnectAttempts = 0
        clearTimeout(this.reconnectTimer)
        this.sendMessage({ event: 'AUTHORIZATION' })
        resolve({ success: true, message: 'ws连接成功' })
      })
      // A close always follows.
      socket.on('error', error => {
        log.error('[cloud-socket] error', error.message)
        resolve({ success: false, message: `连接错误: ${error.message}` })
      })
    })
  }

  private drop(): void {
    clearInterval(this.heartbeatTimer)
    const { socket } = this
    this.socket = undefined
    socket?.close()
  }

  private receive(frame: string): void {
    let message: z.infer<typeof incomingMessage>
    try {
      message = incomingMessage.parse(JSON.parse(frame))
    } catch (error) {
      log.error('解析ws消息失败:', error instanceof Error ? error.name : error)
      return
    }
    if (message.event === 'AUTHORIZATION' && message.data === 'success') this.startHeartbeat()
    else if (message.event === 'HEARTBEAT_RSP') this.lastPong = Date.now()
    else if (message.event === 'ACTUATOR_TASK_START') log.info('任务开始:', message.data)
  }

  private startHeartbeat(): void {
    clearInterval(this.heartbeatTimer)
    this.lastPong = Date.now()
    this.heartbeatTimer = setInterval(() => {
      if (Date.now() - this.lastPong <= HEARTBEAT_TIMEOUT_MS) {
        this.sendMessage({ event: 'HEARTBEAT' })
        return
      }
      log.warn('💔 心跳超时，主动断开重连')
      // A silent server would not answer a closing handshake either.
      this.socket?.terminate()
    }, HEARTBEAT_INTERVAL_MS)
  }

  private reconnect(): void {
    clearTimeout(this.reconnectTimer)
    if (this.reconnectAttempts >= MAX_RECONNECT_ATTEMPTS) {
      log.error('🚫 达到最大重连次数，停止重连')
      return
    }
    const delay = Math.min(FIRST_RECONNECT_DELAY_MS * 2 ** this.reconnectAttempts, LONGEST_RECONNECT_DELAY_MS)
    this.reconnectAttempts++
    log.info(`🔄 尝试第 ${this.reconnectAttempts} 次重连，等待 ${delay}ms...`)
    // The extra delay keeps all clients from coming back in the same moment.
    this.reconnectTimer = setTimeout(() => this.connect(), delay + Math.random() * LARGEST_EXTRA_DELAY_MS)
  }
}
