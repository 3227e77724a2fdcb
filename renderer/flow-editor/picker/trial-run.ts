import {
  DesignerMessageType,
  DesignerSender,
  type FlowchartSocketMessage,
  TrialType,
} from '../../../common/apps/designer-messages'
import { linesOf, readStep } from '../../../common/apps/flow-steps'
import { OptionType, type TaskFlowNode } from '../../../common/apps/task-document'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { chromeEnvironmentStore } from '../../shell/stores/chrome-environment-store'
import { flowStore } from '../model/flow-store'
import { taskStore } from '../model/task-store'
import { findNodeById } from '../model/tree'

export interface TrialBrowser {
  wkpCode: string
  user_data_folder: string
  /** Counts only when Chrome isn't open yet. */
  url: string
}

export interface TrialLink {
  /** Fails with the reason why Chrome didn't open. */
  openBrowser(browser: TrialBrowser, visit: AbortSignal): Promise<void>
  /** Whether the socket is open, now or soon. */
  whenConnected(): Promise<boolean>
  send(frame: FlowchartSocketMessage): void
}

/** Shows a step's element in the partner's Chrome, or carries the step out there. Whatever stands in the way says so. */
export async function trialRun(link: TrialLink, node: TaskFlowNode, type: number, visit: AbortSignal) {
  const { currentWkpCode } = taskStore
  const { currentWkpDir } = taskStore.state
  if (!currentWkpCode || !currentWkpDir) return void appToast.warning('请先选择工作区')
  const parent = flowStore.getTrialRunParentNode(node)
  if (!(await chromeEnvironmentStore.ensureChromeReady())) return
  try {
    // On a blank page there is nothing to mark.
    const url = (type === TrialType.MARK && firstAddress()) || 'about:blank'
    await link.openBrowser({ wkpCode: currentWkpCode, user_data_folder: currentWkpDir, url }, visit)
    if (!(await link.whenConnected())) throw new Error('未连接')
    visit.throwIfAborted()
    link.send({
      type: DesignerMessageType.TRIAL,
      from: DesignerSender.CANVAS,
      message: { type, node: JSON.stringify(node), parentNode: parent && JSON.stringify(parent) },
    })
  } catch (error) {
    if (visit.aborted) return
    const reason = failureText(error, '执行失败')
    if (reason.includes('Google Chrome')) chromeEnvironmentStore.setDialogOpen(true)
    else appToast.error(reason)
  }
}

/** Where the flow begins, if it begins with a web page. */
function firstAddress(): string | undefined {
  const first = findNodeById(flowStore.state.nodeList, 1)
  if (first?.option !== OptionType.OPEN_PAGE) return undefined
  return linesOf(readStep(first).links).find(address => /^https?:\/\//i.test(address))
}
