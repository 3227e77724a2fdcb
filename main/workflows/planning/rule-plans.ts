import type { WorkflowBinding, WorkflowStepDefinition, WorkflowValues } from '../../../common/workflows/workflow-run'
import type { AppCatalogEntry } from '../catalog/catalog-entry'
import { extractUrls } from '../catalog/urls-in-text'
import { firstBinding } from './plan-binding'
import { findUrlBatchParam, findUrlInput, knownParameters, type StepParameters, withoutBound } from './plan-parameters'

const LOOKS_CHAINED = /然后|再|对应|基于|每个|每条|for each|then|after|and/i
const LOOKS_BATCH = /多个|多条|批量|列表|每个|每条|分别|url|link|item/i

export interface PlanOpenQuestion {
  /** An answer may be given under it, or under the parameter's name. */
  id: string
  prompt: string
  targetStepId: string
  param: string
}

/** A plan's id is a digest of it, so the members are always written in this order. */
export interface PlanContent {
  goal: string
  wkpCode: string
  steps: WorkflowStepDefinition[]
  bindings: WorkflowBinding[]
  openQuestions: PlanOpenQuestion[]
  unsupportedReason?: string
  rationale: string
  confidence: 'high' | 'medium' | 'low'
}

/** A goal, read once for all plans that are tried. */
export function readGoal(wkpCode: string, text: string, answers: WorkflowValues) {
  const goal = text.trim()
  return { wkpCode, goal, answers, urls: extractUrls(goal), looksBatch: LOOKS_BATCH.test(goal) }
}

export type Goal = ReturnType<typeof readGoal>

interface PlannedStep extends StepParameters {
  entry: AppCatalogEntry
  isForEach?: boolean
}

/** The first chain of two apps when the goal sounds like one, or else the best app. */
export function buildRulePlan(goal: Goal, candidates: readonly AppCatalogEntry[]): PlanContent {
  const [primary] = candidates
  if (!goal.goal) return unsupported(goal, '缺少 workflow goal', '无法在没有目标的情况下规划工作流')
  if (!primary) return unsupported(goal, '当前工作空间没有匹配的 APP', 'AppCatalog 没有返回可用候选')
  const chain = LOOKS_CHAINED.test(goal.goal) ? tryMultiAppPlan(goal, candidates) : undefined
  return chain ?? buildUrlPlan(goal, primary) ?? buildPlainPlan(goal, primary)
}

function tryMultiAppPlan(goal: Goal, candidates: readonly AppCatalogEntry[]): PlanContent | undefined {
  for (const upstream of candidates) {
    for (const downstream of candidates) {
      const plan = buildTwoStepPlan(goal, upstream, downstream)
      if (plan) return plan
    }
  }
  return undefined
}

/** Nothing when the first app has no output that the second could take. */
export function buildTwoStepPlan(
  goal: Goal,
  upstream: AppCatalogEntry,
  downstream: AppCatalogEntry,
): PlanContent | undefined {
  const link = upstream !== downstream && firstBinding(upstream, downstream)
  if (!link) return undefined
  const { fromPath, toParam, mode } = link
  return assemble(
    goal,
    `基于契约建立多 APP 编排：「${upstream.appName}」输出 ${fromPath} → 「${downstream.appName}」参数 ${toParam}。`,
    [
      { entry: upstream, ...knownParameters(upstream, goal.answers, goal.urls) },
      {
        entry: downstream,
        isForEach: mode === 'for_each',
        ...withoutBound(knownParameters(downstream, goal.answers), toParam),
      },
    ],
    [{ fromStepId: 'step_1', fromPath, toStepId: 'step_2', toParam, mode }],
  )
}

export function buildPlainPlan(goal: Goal, entry: AppCatalogEntry): PlanContent {
  const how =
    entry.batch.supported && goal.looksBatch ? '该 APP 声明 batch 契约，优先单 run 批量执行。' : '使用单步 app_run。'
  return singleStep(goal, how, { entry, ...knownParameters(entry, goal.answers, goal.urls) })
}

/** Nothing unless the goal holds addresses and the app takes them. */
function buildUrlPlan(goal: Goal, entry: AppCatalogEntry): PlanContent | undefined {
  const { urls } = goal
  const urlInput = findUrlInput(entry)
  const itemsParam = findUrlBatchParam(entry)
  const plan = (param: string, value: unknown, isForEach: boolean, how: string) => {
    const { runParams, missing } = withoutBound(knownParameters(entry, goal.answers), param, urlInput)
    // A for-each step runs over its first list, which must not be the default of another input.
    return singleStep(goal, how, { entry, isForEach, missing, runParams: { [param]: value, ...runParams } })
  }

  const given = `用户给出 ${urls.length} 条链接`
  if (urls.length > 1 && itemsParam) {
    const maxItems = entry.batch.maxItems ?? 0
    if (maxItems <= 0 || urls.length <= maxItems) {
      return plan(itemsParam, urls, false, `${given}且 APP 声明批量参数 ${itemsParam}，使用单次 batch run。`)
    }
    const how = `${given}超过 batch.maxItems=${maxItems}，生成分块 for_each_app_run 串行复用浏览器。`
    return plan(itemsParam, chunksOf(urls, Math.max(1, Math.floor(maxItems))), true, how)
  }
  if (urls.length === 0 || !urlInput) return undefined
  return urls.length > 1
    ? plan(urlInput, urls, true, `${given}但 APP 未声明可用 URL batch 契约，生成 for_each_app_run 串行复用浏览器。`)
    : plan(urlInput, urls[0], false, `从用户目标中提取单条链接参数 ${urlInput}。`)
}

const chunksOf = (urls: readonly string[], size: number): string[][] =>
  Array.from({ length: Math.ceil(urls.length / size) }, (_, place) => urls.slice(place * size, (place + 1) * size))

const singleStep = (goal: Goal, how: string, step: PlannedStep): PlanContent =>
  assemble(goal, `命中单 APP「${step.entry.appName}」，${how}`, [step], [])

function assemble(
  { goal, wkpCode }: Goal,
  rationale: string,
  planned: readonly PlannedStep[],
  bindings: WorkflowBinding[],
): PlanContent {
  const steps = planned.map(
    ({ entry: { appCode, appName }, isForEach, runParams }, place): WorkflowStepDefinition => ({
      id: `step_${place + 1}`,
      type: isForEach ? 'for_each_app_run' : 'app_run',
      label: appName,
      appCode,
      appName,
      dependsOn: place > 0 ? [`step_${place}`] : undefined,
      runParams,
    }),
  )
  const openQuestions = planned.flatMap(({ entry: { appCode, appName }, missing }, place) =>
    missing.map(({ name, description }) => ({
      id: `${appCode}.${name}`,
      prompt: `请提供「${appName}」的必填参数「${name}」${description && `：${description}`}`,
      targetStepId: `step_${place + 1}`,
      param: name,
    })),
  )
  const confidence = openQuestions.length > 0 ? 'medium' : 'high'
  return { goal, wkpCode, steps, bindings, openQuestions, rationale, confidence }
}

const unsupported = ({ goal, wkpCode }: Goal, unsupportedReason: string, rationale: string): PlanContent => ({
  goal,
  wkpCode,
  steps: [],
  bindings: [],
  openQuestions: [],
  unsupportedReason,
  rationale,
  confidence: 'low',
})
