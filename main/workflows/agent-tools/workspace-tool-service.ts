/*
 * Answers the app and workflow calls of an agent. A call's context is resolved to one workspace
 * code, its role's scope and the age of its toolset are checked where something is to be started,
 * and the work then goes to the catalog, planner, runner or workflow service. workflowPlan gives a
 * planId that workflowStart turns into a run, and the run's id is what workflowStatus takes. The
 * one state kept here is runOfPlan, which stops a repeated start from making a second run.
 */
import type { WorkflowRun, WorkflowValues } from '../../../common/workflows/workflow-run'
import type { WorkspaceBridgeSessionBridge } from '../../apps/bridge/session-bridge'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import type { AppToolSpec, WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { AppCatalogService } from '../catalog/app-catalog'
import { byLevelThenName, onlyAllowed } from '../catalog/catalog-entry'
import type { WorkflowPlannerService } from '../planning/workflow-planner'
import type { AppRunner } from '../runs/app-runner'
import type { WorkflowStartRequest } from '../runs/workflow-engine'
import type { WorkflowService } from '../runs/workflow-service'
import { buildAppToolSpecs } from './app-tool-specs'
import { partnerOfCall } from './partner-of-call'
import { inventoryPayload, sanitizeTaskPayload, searchPayload } from './tool-payloads'
import { assertSessionAppToolsetCurrent } from './toolset-currency'

export interface WorkspaceToolParts {
  bridge: Pick<WorkspaceBridgeService, 'listWorkspaces'>
  sessionBridge: Pick<WorkspaceBridgeSessionBridge, 'runAiTransform'>
  catalog: AppCatalogService
  planner: WorkflowPlannerService
  workflows: WorkflowService
  appRunner: AppRunner
}

/** What happens when an agent looks for its partner's apps, runs one or chains them, within what its role allows. */
export class WorkspaceToolService {
  /** The run that each session has last started from a plan without a key. */
  private readonly runOfPlan = new Map<string, string>()

  constructor(private readonly parts: WorkspaceToolParts) {}

  listAppToolSpecs(context: WorkspaceToolContext): AppToolSpec[] {
    const entries = this.parts.catalog.listEntries(this.resolveWorkspaceCode(context))
    return buildAppToolSpecs(onlyAllowed(entries, context.runtimeScope?.apps))
  }

  /** Answers as soon as the run is in its queue. Its result comes into the conversation later. */
  async runAppTool(context: WorkspaceToolContext, spec: AppToolSpec, runParams: WorkflowValues) {
    const wkpCode = this.resolveWorkspaceCode(context)
    // The spec comes from the caller and may have been listed under another scope, so the role is
    // checked again before anything reaches the runner.
    assertAppAllowed(context, spec.appCode)
    assertSessionAppToolsetCurrent(this.parts.catalog, context, wkpCode, spec)
    const { taskId, status, queuePosition, app } = await this.parts.appRunner.runSingleApp({
      wkpCode,
      appCode: spec.appCode,
      appVersion: spec.appVersion ?? undefined,
      runParams,
      sessionId: context.sessionId,
    })
    return { submitted: true, status, queuePosition, appName: app.appName, taskContext: { taskId } }
  }

  appCatalog(context: WorkspaceToolContext, input: { query?: string }) {
    const { catalog } = this.parts
    const wkpCode = this.resolveWorkspaceCode(context)
    const allowed = context.runtimeScope?.apps
    // A query of spaces counts as none and gives the whole inventory, invalid apps included; a
    // search finds callable apps only.
    const query = input.query?.trim()
    return query
      ? searchPayload(query, onlyAllowed(catalog.search(wkpCode, query), allowed))
      : inventoryPayload(onlyAllowed(catalog.listEntries(wkpCode), allowed).sort(byLevelThenName))
  }

  async workflowPlan(context: WorkspaceToolContext, { goal, answers }: { goal: string; answers?: WorkflowValues }) {
    const { planner, sessionBridge } = this.parts
    // The signatures are kept out of the answer; the agent names the plan by its planId alone.
    const { appManifestSignatures: _, ...plan } = await planner.planWithDisambiguation({
      wkpCode: this.resolveWorkspaceCode(context),
      goal,
      answers,
      allowedAppCodes: context.runtimeScope?.apps,
      planningLlm: { complete: prompt => sessionBridge.runAiTransform(context.sessionId, prompt) },
    })
    return plan
  }

  workflowStart(context: WorkspaceToolContext, input: { planId: string; idempotencyKey?: string }) {
    const { catalog, planner, workflows } = this.parts
    const { sessionId, agentId = '' } = context
    const wkpCode = this.resolveWorkspaceCode(context)
    if (!input.planId.trim()) throw new Error('workflow_start requires planId returned by workflow_plan.')
    // No app is passed, so for a session with a revision any change to the workspace's toolset
    // refuses the start.
    assertSessionAppToolsetCurrent(catalog, context, wkpCode)
    const plan = planner.getPlan(input.planId)
    // An unknown id and a plan of another workspace get the same error, so the answer does not
    // tell them apart.
    if (plan?.wkpCode !== wkpCode) throw new Error('workflow_start requires a valid planId returned by workflow_plan.')
    // The plan may come from a conversation that is allowed more.
    for (const { appCode } of plan.steps) if (appCode) assertAppAllowed(context, appCode)
    planner.assertPlanCurrent(plan)

    const request = {
      definition: planner.toDefinition(plan),
      conversationTaskId: sessionId,
      sessionId,
      agentId,
      wkpCode,
    }
    const idempotencyKey = input.idempotencyKey?.trim()
    // A run started with a key is not noted in runOfPlan. Without one, the session id is part of
    // the map's key, so two sessions with the same plan each get their own run.
    const run = idempotencyKey
      ? workflows.startWorkflow({ ...request, idempotencyKey })
      : this.startUnlessRunning(`${sessionId} ${plan.planId}`, request)
    return { submitted: true, workflowRun: sanitizeTaskPayload(run), taskContext: { workflowRunId: run.id } }
  }

  /** A partner sees its own runs only. */
  workflowStatus(context: WorkspaceToolContext, { runId }: { runId: string }): unknown {
    if (!runId.trim()) throw new Error('workflow_status requires runId')
    const run = this.parts.workflows.getWorkflowRun(runId)
    // A run of another workspace reads like one that does not exist: both are passed on as null.
    return sanitizeTaskPayload(run?.wkpCode === this.resolveWorkspaceCode(context) ? run : null)
  }

  /** Equal goals give equal plans. A call that is repeated starts nothing, but "do it again" does. */
  private startUnlessRunning(key: string, request: WorkflowStartRequest): WorkflowRun {
    const { workflows } = this.parts
    for (const [knownKey, runId] of this.runOfPlan) {
      // The loop also clears out runs that are over or gone. With P1 completed and P2 running, a
      // start of P2 forgets P1 and returns P2's run; a start of P1 forgets its old run and goes on
      // to a new one.
      const earlier = workflows.getWorkflowRun(runId)
      if (earlier?.status !== 'running') this.runOfPlan.delete(knownKey)
      else if (knownKey === key) return earlier
    }
    const run = workflows.startWorkflow(request)
    // Noted after the start has succeeded, so a start that throws leaves no entry behind.
    this.runOfPlan.set(key, run.id)
    return run
  }

  private resolveWorkspaceCode(context: WorkspaceToolContext): string {
    return partnerOfCall(this.parts.bridge, context, 'No business workspace is bound to this session.')
  }
}

/**
 * Without a scope no app is refused; a scope with an empty list refuses them all.
 */
function assertAppAllowed({ runtimeScope }: WorkspaceToolContext, appCode: string): void {
  if (runtimeScope && !runtimeScope.apps.includes(appCode)) {
    throw new Error(`APP ${appCode} is outside the active runtime scope.`)
  }
}
