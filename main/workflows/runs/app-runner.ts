import type { AppRunRequest, AppRunSubmission } from '../../../common/apps/app-runs'
import type { WorkflowValues } from '../../../common/workflows/workflow-run'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { findUnresolvedWorkflowTemplate } from './templates'

export interface SingleAppRunRequest extends AppRunRequest {
  runParams?: WorkflowValues
}

/** Puts back what a model knows only by a placeholder. */
export type SecretRestorer = (app: { wkpCode: string; appCode: string }, params: WorkflowValues) => WorkflowValues

/** Submits one run of an app for an agent or a workflow, unless something is missing for it. */
export class AppRunner {
  constructor(
    private readonly bridge: Pick<WorkspaceBridgeService, 'prepareAppRun' | 'runApp'>,
    private readonly restoreSecrets: SecretRestorer = (_app, params) => params,
  ) {}

  async runSingleApp(request: SingleAppRunRequest): Promise<AppRunSubmission> {
    const { wkpCode, appCode, runParams: given = {}, triggerType = 'agent', enqueueMode = 'append' } = request
    const runParams = this.restoreSecrets(request, given)
    const { ready, reason } = this.bridge.prepareAppRun({ wkpCode, appCode, runParams })
    const unresolved = findUnresolvedWorkflowTemplate(given)
    if (unresolved) throw new Error(`工作流参数解析失败：${unresolved.path} 仍包含未解析模板 ${unresolved.text}`)
    if (!ready) throw new Error(`APP 参数校验失败：${reason}`)
    return this.bridge.runApp({ ...request, runParams, triggerType, enqueueMode })
  }
}
