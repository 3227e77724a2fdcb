import type { RunQueueRequest } from '../../../common/apps/run-queue'
import { errorText } from '../../../common/error-text'
import type { BrowserOutcome } from '../../../common/ipc/channels/system'
import { log } from '../../logging/product-log'
import type { ExecutionService } from '../queue/execution-service'
import type { WorkspaceRemoteDebugPortService } from '../workspaces/remote-debug-ports'
import type { BrowserLaunch, PlaywrightEngine } from './playwright-engine'

/** Pages may send a record as its JSON text. */
type Payload<Fields> = Partial<Fields> | string | undefined

export interface BrowserCollaborators {
  engine: PlaywrightEngine
  designer: { readonly port: number; readonly secret: { text: string }; closeServer(): void }
  executor: { stopActuator(partner?: { wkpCode?: string }): Promise<BrowserOutcome> }
  execution: Pick<ExecutionService, 'enqueueFirst'>
  ports: Pick<WorkspaceRemoteDebugPortService, 'resolveUsableRemoteDebugPort'>
}

const SUCCESS: BrowserOutcome = { status: 'success' }

const refusal = (message: string): BrowserOutcome => ({ status: 'error', message })

const parsePayload = <Fields>(payload: Payload<Fields>): Partial<Fields> | undefined =>
  typeof payload === 'string' ? JSON.parse(payload) : payload

/** A partner's Chrome as the pages use it: to sign in to sites, to design flows, and to start and stop apps in it. */
export class PlaywrightService {
  constructor(private readonly parts: BrowserCollaborators) {}

  get isBrowserOpen(): boolean {
    return this.parts.engine.profile !== undefined
  }

  getDesignerPort(): number {
    return this.parts.designer.port
  }

  getDesignerSecret(): string {
    return this.parts.designer.secret.text
  }

  /** A browser that is open stays, whichever partner's it is. */
  async runBrowser({ wkpCode, ...launch }: BrowserLaunch & { wkpCode?: string } = {}): Promise<BrowserOutcome> {
    await this.parts.engine.ensureBrowser(async () => ({
      ...launch,
      remoteDebugPort: launch.remoteDebugPort || (await this.portOf(wkpCode || 'default')),
    }))
    return SUCCESS
  }

  async runAuth(payload: Payload<Record<'url' | 'wkpCode' | 'appCode' | 'userDir', string>>): Promise<BrowserOutcome> {
    const { url, wkpCode, appCode, userDir } = parsePayload(payload) ?? {}
    if (!url) return refusal('缺少 URL 参数')
    if (!wkpCode) return refusal('缺少 wkpCode 参数')
    const { engine } = this.parts
    try {
      await engine.closeBrowser()
      const remoteDebugPort = await this.portOf(wkpCode)
      await engine.runBrowser({ user_data_folder: userDir, url, loadExtensions: false, remoteDebugPort })
      log.info(`runAuth appCode=${appCode} url=${url.split(/[?#]/)[0]} userDir=${userDir} port=${remoteDebugPort}`)
      return { status: 'success', message: '浏览器已打开，请完成登录授权' }
    } catch (error) {
      log.error('runAuth error:', error)
      return refusal(errorText(error) || '打开浏览器失败')
    }
  }

  async runActuator(payload: Payload<RunQueueRequest>): Promise<BrowserOutcome> {
    const run = parsePayload(payload)
    if (!run) return SUCCESS
    const { appCode = '', wkpCode = '', appName = '', appVersion = '', userDir = '', is_close_chrome } = run
    const runParams = typeof run.runParams === 'string' ? run.runParams : JSON.stringify(run.runParams ?? {})
    try {
      const request = { appCode, wkpCode, appName, appVersion, runParams, userDir, is_close_chrome }
      const answer = await this.parts.execution.enqueueFirst({ ...request, triggerType: 'manual' })
      return answer.success ? SUCCESS : refusal(answer.error || '执行任务入队失败')
    } catch (error) {
      log.error('runActuator error:', error)
      return refusal('执行任务入队失败')
    }
  }

  stopActuator(partner?: { wkpCode?: string }): Promise<BrowserOutcome> {
    return this.parts.executor.stopActuator(partner)
  }

  /** The designer server goes on listening. */
  async closeFlowchart(): Promise<BrowserOutcome> {
    // First, since Chrome takes a while to close and an editor that has been opened meanwhile is to keep its link.
    this.parts.designer.closeServer()
    await this.parts.engine.closeBrowser()
    return SUCCESS
  }

  private portOf(wkpCode: string): Promise<number> {
    return this.parts.ports.resolveUsableRemoteDebugPort(wkpCode, { requireAvailable: true })
  }
}
