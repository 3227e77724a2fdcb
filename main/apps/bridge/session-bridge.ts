import { setTimeout as pause } from 'node:timers/promises'
import type { AppRunReceipt, AppRunResult } from '../../../common/apps/app-runs'
import { DONE_WITH_GAPS } from '../../../common/apps/run-log'
import { cutText } from '../../../common/cut-text'
import type { ToolReceipt } from '../../../common/sessions/session-events'
import type { Session } from '../../../common/sessions/session-types'
import { strangersText } from '../../../common/strangers-text'
import { log } from '../../logging/product-log'
import { lastFailure } from '../../sessions/records/interruption'
import { cutOff, type OwedResult, type OwedResults, untold } from './owed-results'

const LONGEST_LOG = 4_000
const LONGEST_RECEIPT = 20_000
const LOOK_AGAIN_MS = 1_000

export interface TaskSessionBinding {
  sessionId: string
  /** The tool call that started the run. */
  toolUseId?: string
}

/** What app runs need of the conversations. */
export interface BridgedSessions {
  publishToolReceipt(sessionId: string, receipt: ToolReceipt): void
  sendMessage(
    sessionId: string,
    text: string,
    attachments: undefined,
    options: { internal: true; waitsForAnswer: true },
  ): Promise<void>
  runUtilityCompletion(sessionId: string, prompt: string): Promise<string>
  getSession(sessionId: string): Promise<Pick<Session, 'messages' | 'isProcessing'> | null>
  reportUntoldResult(sessionId: string, text: string): Promise<void>
}

/** Remembers which conversation started an app run, and tells it the outcome when that arrives minutes later. */
export class WorkspaceBridgeSessionBridge {
  private readonly bindings = new Map<string, TaskSessionBinding>()
  private sessions: BridgedSessions | undefined
  private cancelHandler: ((taskId: string) => Promise<unknown>) | undefined

  constructor(private readonly owed: Pick<OwedResults, 'put' | 'remove' | 'list'>) {}

  setSessionManager(sessions: BridgedSessions): void {
    this.sessions = sessions
  }

  setCancelHandler(handler: (taskId: string) => Promise<unknown>): void {
    this.cancelHandler = handler
  }

  bindTask(taskId: string, sessionId: string, appName: string, toolUseId?: string): void {
    if (!taskId || !sessionId) return
    this.bindings.set(taskId, { sessionId, ...(toolUseId && { toolUseId }) })
    this.owe({ id: taskId, sessionId, lastWord: cutOff(appName) })
    const call = toolUseId ? ` toolUseId=${toolUseId}` : ''
    log.info(`[session-bridge] bound taskId=${taskId} → sessionId=${sessionId}${call}`)
  }

  hasBinding(taskId: string): boolean {
    return this.bindings.has(taskId)
  }

  getBinding(taskId: string): TaskSessionBinding | null {
    const binding = this.bindings.get(taskId)
    return binding ? { ...binding } : null
  }

  /** Settles the tool call and gives the agent the result as its next input, at most once. Never fails. */
  async notifyTaskComplete(taskId: string, result: AppRunResult): Promise<void> {
    const binding = this.bindings.get(taskId)
    if (!binding) return
    this.bindings.delete(taskId)
    if (!this.sessions) {
      log.warn(`[session-bridge] SessionManager not set — cannot write back result for taskId=${taskId}`)
      return
    }
    const { sessionId, toolUseId } = binding
    const owed = {
      id: taskId,
      sessionId,
      lastWord: untold(`应用「${result.appName ?? result.appCode}」`, result.status),
    }
    this.owe(owed)
    try {
      this.sessions.publishToolReceipt(sessionId, {
        taskId,
        toolUseId,
        status: result.status === 'queued' ? 'running' : result.status,
        appCode: result.appCode ?? undefined,
        appName: result.appName ?? undefined,
        summary: summaryOf(result),
      })
      await this.tell(this.sessions, owed, buildResultMessage(taskId, result))
      log.info(`[session-bridge] wrote result back to sessionId=${sessionId} for taskId=${taskId}`)
    } catch (error) {
      log.error(`[session-bridge] failed to write result for taskId=${taskId}:`, error)
    }
  }

  /** One answer of the conversation's own model, outside the conversation. */
  async runAiTransform(sessionId: string, prompt: string): Promise<string> {
    if (!this.sessions) throw new Error('SessionManager not set — cannot run ai_transform')
    return this.sessions.runUtilityCompletion(sessionId, prompt)
  }

  /** Never fails. */
  async notifyWorkflowComplete(owed: OwedResult, message: string): Promise<void> {
    const { sessionId } = owed
    if (!sessionId || !message) return
    if (!this.sessions) {
      log.warn(`[session-bridge] SessionManager not set — cannot write workflow result for sessionId=${sessionId}`)
      return
    }
    try {
      await this.tell(this.sessions, owed, message)
      log.info(`[session-bridge] wrote workflow result back to sessionId=${sessionId}`)
    } catch (error) {
      log.error(`[session-bridge] failed to write workflow result for sessionId=${sessionId}:`, error)
    }
  }

  /**
   * For the start, before any run. No model is asked: it may have acted on the result already, and would take a run
   * that was cut off for one to try again. Never fails.
   */
  async reportOwedResults(): Promise<void> {
    try {
      for (const { id, sessionId, lastWord } of this.owed.list()) {
        await this.sessions?.reportUntoldResult(sessionId, lastWord)
        this.owed.remove(id)
      }
    } catch (error) {
      log.error('[session-bridge] failed to report the results that are owed:', error)
    }
  }

  /** Gives the task ids that were bound. */
  clearBindingsForSession(sessionId: string): string[] {
    const taskIds = [...this.bindings].filter(([, bound]) => bound.sessionId === sessionId).map(([taskId]) => taskId)
    for (const taskId of taskIds) {
      this.bindings.delete(taskId)
      this.changeOwed(() => this.owed.remove(taskId))
    }
    if (taskIds.length > 0) log.info(`[session-bridge] cleared ${taskIds.length} binding(s) for sessionId=${sessionId}`)
    return taskIds
  }

  /** Ends the runs of a conversation without telling it of them. Never fails. */
  async cancelBindingsForSession(sessionId: string): Promise<void> {
    const cancels = this.clearBindingsForSession(sessionId).map(async taskId => {
      try {
        await this.cancelHandler?.(taskId)
      } catch (error) {
        log.warn(`[session-bridge] failed to cancel taskId=${taskId}:`, error)
      }
    })
    await Promise.all(cancels)
  }

  /** The failure of a turn advises to send again, which here would run the app a second time. */
  private async tell(sessions: BridgedSessions, { id, sessionId, lastWord }: OwedResult, message: string) {
    // An internal message cuts off the answer that is under way, and nobody would get the rest of it.
    while ((await sessions.getSession(sessionId))?.isProcessing) await pause(LOOK_AGAIN_MS, undefined, { ref: false })
    // The queue keeps an internal message in memory only, so the result is owed until its own turn has ended.
    await sessions.sendMessage(sessionId, message, undefined, { internal: true, waitsForAnswer: true })
    const session = await sessions.getSession(sessionId)
    if (lastFailure(session?.messages ?? [])) await sessions.reportUntoldResult(sessionId, lastWord)
    this.owed.remove(id)
  }

  private owe(owed: OwedResult): void {
    this.changeOwed(() => this.owed.put(owed))
  }

  /** A full disk keeps no run from starting, stopping or being told. */
  private changeOwed(change: () => void): void {
    try {
      change()
    } catch (error) {
      log.error('[session-bridge] failed to note an owed result:', error)
    }
  }
}

/** A success with gaps says so first. */
function summaryOf({ status, receipt }: AppRunResult): string | undefined {
  const { intent, highlights } = receipt?.summary ?? {}
  const summary = intent || highlights?.join('；')
  const warnings = status === 'completed' ? (receipt?.warnings ?? []) : []
  return warnings.length > 0 ? [`${DONE_WITH_GAPS}：${warnings.join('；')}`, summary].join('\n') : summary || undefined
}

function buildResultMessage(taskId: string, { status, appCode, appName, receipt, logContent }: AppRunResult): string {
  const lines: string[] = []
  if (appCode) lines.push(appName ? `App: ${appCode} (${appName})` : `App: ${appCode}`)
  if (status === 'completed' && receipt?.warnings.length)
    lines.push(`${DONE_WITH_GAPS}。请照此告诉用户，并说明 warnings 里哪些事没有做到。`)
  if (receipt) lines.push('', 'Receipt:', receiptText(receipt))
  else if (logContent) lines.push('', 'Log output:', shortened(logContent, LONGEST_LOG))
  return [
    `<workspace_app_run_result taskId="${taskId}" status="${status}">`,
    // Rows are whatever a web page holds, and none may end the result for the agent.
    ...lines.map(strangersText),
    '</workspace_app_run_result>',
  ].join('\n')
}

function receiptText(receipt: AppRunReceipt): string {
  const whole = strangersText(JSON.stringify(receipt, null, 2))
  if (whole.length <= LONGEST_RECEIPT) return whole
  // The cut takes rows, not the warnings or the files that hold all of them.
  const { outputs, ...rest } = receipt
  return shortened(strangersText(JSON.stringify({ ...rest, outputs }, null, 2)), LONGEST_RECEIPT)
}

/** The limit counts what is sent, so the text is made harmless before the cut. */
function shortened(text: string, length: number): string {
  const sent = strangersText(text)
  return sent.length > length ? `${cutText(sent, length)}\n... [truncated]` : sent
}
