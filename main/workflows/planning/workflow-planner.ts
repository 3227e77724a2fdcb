import type { WorkflowDefinition, WorkflowValues } from '../../../common/workflows/workflow-run'
import { sha256 } from '../../../platform/sha256'
import type { AppCatalogService } from '../catalog/app-catalog'
import { type AppCatalogEntry, onlyAllowed } from '../catalog/catalog-entry'
import { disambiguate, type PlanningLlm } from './plan-disambiguation'
import { buildRulePlan, type PlanContent, readGoal } from './rule-plans'

const MOST_PLANS = 200

export interface WorkflowPlanRequest {
  wkpCode: string
  goal: string
  /** To the open questions of an earlier plan. */
  answers?: WorkflowValues
  /** Without a list, all apps of the partner. */
  allowedAppCodes?: readonly string[]
  planningLlm?: PlanningLlm
}

export interface WorkflowPlan extends PlanContent {
  /** The planned apps as they were, by their codes. */
  appManifestSignatures: Record<string, string>
  /** The same goal with the same apps and answers gives the same id. */
  planId: string
  createdAt: string
}

/** Turns a goal into a plan of one app or a chain of two, from nothing but what their manifests declare. */
export class WorkflowPlannerService {
  /** The oldest first. */
  private readonly plans = new Map<string, WorkflowPlan>()

  constructor(private readonly catalog: Pick<AppCatalogService, 'search' | 'getEntry' | 'clearCache'>) {}

  /** By the rules alone. */
  plan(request: WorkflowPlanRequest): WorkflowPlan {
    const { goal, apps } = this.read(request)
    return this.storePlan(buildRulePlan(goal, apps), apps)
  }

  async planWithDisambiguation(request: WorkflowPlanRequest): Promise<WorkflowPlan> {
    if (!request.planningLlm) return this.plan(request)
    const { goal, apps } = this.read(request)
    return this.storePlan(await disambiguate(goal, apps, buildRulePlan(goal, apps), request.planningLlm), apps)
  }

  getPlan(planId: string): WorkflowPlan | null {
    return this.plans.get(planId.trim()) ?? null
  }

  assertPlanCurrent({ wkpCode, appManifestSignatures }: WorkflowPlan): void {
    this.catalog.clearCache(wkpCode)
    for (const [appCode, signature] of Object.entries(appManifestSignatures)) {
      const entry = this.catalog.getEntry(wkpCode, appCode)
      if (!entry) throw new Error(`APP ${appCode} 已从当前工作空间删除。请重新进行 workflow_plan。`)
      if (entry.manifestSignature !== signature) {
        throw new Error(`APP ${appCode} 的 manifest/schema 已变化。请重新进行 workflow_plan。`)
      }
    }
  }

  /** Fails for a plan that can't run yet. */
  toDefinition({ unsupportedReason, openQuestions, goal, steps, bindings }: WorkflowPlan): WorkflowDefinition {
    if (unsupportedReason) throw new Error(unsupportedReason)
    if (openQuestions.length > 0) {
      throw new Error(`工作流仍有缺失参数：${openQuestions.map(({ param }) => param).join('、')}`)
    }
    return { goal, steps, bindings }
  }

  private read({ wkpCode, goal: text, answers = {}, allowedAppCodes }: WorkflowPlanRequest) {
    const goal = readGoal(wkpCode, text, answers)
    return { goal, apps: goal.goal ? onlyAllowed(this.catalog.search(wkpCode, goal.goal), allowedAppCodes) : [] }
  }

  /** Signs the apps that the plan was made from: they may have changed while the model thought. */
  private storePlan(content: PlanContent, apps: readonly AppCatalogEntry[]): WorkflowPlan {
    const planned = content.steps.flatMap(step => apps.filter(({ appCode }) => appCode === step.appCode))
    const appManifestSignatures = Object.fromEntries(planned.map(app => [app.appCode, app.manifestSignature]))
    const signed = { ...content, appManifestSignatures }
    const plan = { ...signed, planId: sha256(JSON.stringify(signed)).slice(0, 16), createdAt: new Date().toISOString() }
    this.plans.delete(plan.planId)
    this.plans.set(plan.planId, plan)
    for (const oldId of [...this.plans.keys()].slice(0, -MOST_PLANS)) this.plans.delete(oldId)
    return plan
  }
}
