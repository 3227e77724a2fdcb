import { strangersText } from '../../../common/strangers-text'
import type { WorkflowRun } from '../../../common/workflows/workflow-run'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { log } from '../../logging/product-log'
import { safeStringify } from './prompt-text'
import { type EndCommand, keepsChromeOpen } from './workflow-engine'

const WORKFLOW_RESULT_SUMMARY_MAX_CHARS = 8_000

const INSTRUCTIONS = {
  workflow_completed:
    '工作流已完成。请基于结果用中文总结完成情况和已进入版本历史的内容；不要声称已经发布最终产物。有步骤带 warnings 时，结论是“完成，但有缺漏”，并说明哪些事没有做到。',
  workflow_failed:
    '工作流执行失败。请用中文说明失败步骤、原因以及用户可以如何重试或补充信息。不要自动启动新的 workflow 或新的 APP 运行；除非用户明确要求，否则只基于当前 workflowRunId 总结失败和下一步建议。',
}

/** What the agent of the run's conversation is told when the run has ended. */
export function buildWorkflowResultMessage({ id, status, goal, steps }: WorkflowRun, end: EndCommand): string {
  const summary = {
    workflowRunId: id,
    status,
    goal,
    steps: steps.map(step => ({
      id: step.definitionId,
      label: step.label,
      type: step.type,
      status: step.status,
      appName: step.appName,
      outputKeys: Object.keys(step.outputs ?? {}),
      stagedOutputCount: step.receipt?.stagedOutputs.length ?? 0,
      // A step that runs an app for each item has no receipt of its own.
      warnings: step.receipt?.warnings ?? step.outputs?.warnings,
      error: step.error,
    })),
    payload: end.type === 'workflow_completed' ? end.summary : { error: end.error },
  }
  return [
    `<workspace_workflow_result workflowRunId="${id}" status="${status}">`,
    // Outputs are whatever a web page holds, and none may end the result for the agent.
    strangersText(safeStringify(summary, WORKFLOW_RESULT_SUMMARY_MAX_CHARS)),
    '</workspace_workflow_result>',
    '',
    INSTRUCTIONS[end.type],
  ].join('\n')
}

/** A chain that broke off has left Chrome open. It is closed unless others work in it. Never fails. */
export async function cleanUpWorkspaceBrowser(
  bridge: Pick<WorkspaceBridgeService, 'getWorkspaceStatus' | 'stopWorkspaceBrowser'>,
  { id: workflowRunId, wkpCode, steps, definition }: WorkflowRun,
): Promise<void> {
  const ownTaskIds = steps.flatMap(({ appRunTaskId }) => appRunTaskId ?? [])
  if (ownTaskIds.length === 0 || keepsChromeOpen(definition)) return
  try {
    const { queue = [], runningApps = [] } = bridge.getWorkspaceStatus(wkpCode) ?? {}
    const active = new Set([...queue.map(({ id }) => id), ...runningApps.map(({ taskId }) => taskId)])
    const otherCount = [...active].filter(taskId => !ownTaskIds.includes(taskId)).length
    if (otherCount > 0) {
      return log.info('[workflow] browser left to other runs', { workflowRunId, activeCount: active.size, otherCount })
    }
    const { status, message } = await bridge.stopWorkspaceBrowser(wkpCode, ownTaskIds)
    if (status === 'success') log.info('[workflow] browser stopped', { workflowRunId })
    else log.warn('[workflow] browser stop failed', { workflowRunId, message })
  } catch (error) {
    log.warn('[workflow] browser stop failed', { workflowRunId }, error)
  }
}
