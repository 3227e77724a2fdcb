import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'
import type { AppCatalogEntry } from '../catalog/catalog-entry'
import { fieldsOf, isFilledText, itemsOf, mappingsOf, readMapping } from '../catalog/manifest-fields'
import { jsonSpans, parseSpan } from './model-json'
import { knownParameters } from './plan-parameters'
import { buildPlainPlan, buildTwoStepPlan, findChains, type Goal, type PlanContent } from './rule-plans'

const MODEL_TIME_LIMIT_MS = 30_000
const MOST_SHOWN = 8
const CLOSE_SCORES = 2

export interface PlanningLlm {
  complete(prompt: string): Promise<string>
}

interface CandidatePlan {
  appCodes: string[]
  score: number
  /** Many apps give a great many pairs, of which only a few are ever looked at. */
  build(): PlanContent
}

/**
 * Where the rules leave the choice open, the model picks one of the plans that they built themselves. So it can never
 * bring in an app, a parameter or a step. Whatever goes wrong with it, the rule plan stands.
 */
export async function disambiguate(
  goal: Goal,
  apps: readonly AppCatalogEntry[],
  rulePlan: PlanContent,
  model: PlanningLlm,
): Promise<PlanContent> {
  const plans = buildCandidatePlans(goal, apps)
  const [best, second] = plans
  if (!best || !second || (rulePlan.confidence === 'high' && best.score - second.score > CLOSE_SCORES)) return rulePlan
  try {
    const answer = await inTime(model.complete(buildDisambiguationPrompt(goal.goal, apps, plans)))
    const draft = parseSpan(jsonSpans(answer)[0] ?? '')
    if (!draft) throw new Error('Planner LLM did not return a JSON object')
    const reason = isFilledText(draft.rationale) ? draft.rationale : '候选契约最匹配用户目标'
    return withNote(selectValidatedDraftPlan(draft, plans).build(), `LLM 消歧选择：${reason}。`)
  } catch (error) {
    log.warn('[workflow-planner] the rule plan stands:', errorText(error))
    return withNote(rulePlan, '歧义 LLM 结果未通过契约校验，已回退规则规划。')
  }
}

const withNote = (plan: PlanContent, note: string): PlanContent => ({ ...plan, rationale: `${plan.rationale} ${note}` })

function inTime(answer: Promise<string>): Promise<string> {
  let timer: NodeJS.Timeout
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(reject, MODEL_TIME_LIMIT_MS, new Error('Planner LLM did not answer in time'))
  })
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer))
}

/** The best first. */
function buildCandidatePlans(goal: Goal, apps: readonly AppCatalogEntry[]): CandidatePlan[] {
  const missingWith = (urls: string[]) =>
    new Map(apps.map(app => [app, knownParameters(app, goal.answers, urls).missing]))
  const [missingAsFirst, missingAsSecond] = [missingWith(goal.urls), missingWith([])]
  const pointsAsFirst = (app: AppCatalogEntry) => 2 * app.level - 3 * (missingAsFirst.get(app)?.length ?? 0)
  const plans = apps.map(app => ({
    appCodes: [app.appCode],
    score: 20 + pointsAsFirst(app),
    build: () => buildPlainPlan(goal, app),
  }))
  for (const chain of findChains(apps)) {
    const { upstream, downstream, link } = chain
    const unbound = missingAsSecond.get(downstream)?.filter(({ name }) => name !== link.toParam) ?? []
    plans.push({
      appCodes: [upstream.appCode, downstream.appCode],
      score: 45 + pointsAsFirst(upstream) + 2 * downstream.level - 3 * unbound.length,
      build: () => buildTwoStepPlan(goal, chain),
    })
  }
  return plans.sort((a, b) => b.score - a.score)
}

function selectValidatedDraftPlan(draft: Record<string, unknown>, plans: readonly CandidatePlan[]): CandidatePlan {
  const named = [...itemsOf(draft.appCodes), ...itemsOf(draft.steps).map(step => fieldsOf(step).appCode)]
  const codes = [...new Set(named.filter(code => typeof code === 'string'))]
  const chosen = plans.find(
    ({ appCodes }) => appCodes.length === codes.length && appCodes.every((code, place) => code === codes[place]),
  )
  if (!chosen) throw new Error('Planner LLM chose none of the candidate plans')
  return chosen
}

function buildDisambiguationPrompt(goal: string, apps: readonly AppCatalogEntry[], plans: readonly CandidatePlan[]) {
  return [
    '你是 Korvane 服务端 Workflow Planner 的一次性消歧器。',
    '只能从候选 APP 和候选 plan 中选择；不要发明 APP、字段或步骤。',
    '只输出 JSON object，格式：{"appCodes":["appA","appB"],"rationale":"选择理由"}。',
    '',
    `用户目标：${goal}`,
    '',
    '候选 APP 精简契约：',
    JSON.stringify(apps.slice(0, MOST_SHOWN).map(compactApp), null, 2),
    '',
    '候选 plan：',
    JSON.stringify(plans.slice(0, MOST_SHOWN).map(compactPlan), null, 2),
  ].join('\n')
}

function compactApp(entry: AppCatalogEntry) {
  const { appCode, appName, level, summary, triggerKeywords, batch } = entry
  return {
    appCode,
    appName,
    level,
    summary,
    triggerKeywords,
    inputs: entry.inputRequired.map(({ name, type, description }) => ({ name, type, description })),
    outputs: entry.outputKeys,
    batch: batch.supported ? { itemsParam: batch.itemsParam, maxItems: batch.maxItems } : null,
    mappings: mappingsOf(entry.manifest)
      .map(readMapping)
      .map(({ downstreamParam, from, fromApp, mode }) => ({
        downstream_param: downstreamParam,
        from,
        from_app: fromApp,
        mode,
      })),
  }
}

function compactPlan({ appCodes, score, build }: CandidatePlan) {
  const { rationale, openQuestions } = build()
  return { appCodes, score, rationale, openQuestions: openQuestions.map(({ id }) => id) }
}
