/*
 * Lets a language model settle a close choice between workflow plans, while the plans themselves
 * are always built by the rules. findBestPlans builds and ranks plans for single apps and for
 * pairs; disambiguate shows the best to the model unless the rule plan is already clear. The
 * answer is used only for its app codes and its rationale: selectValidatedDraftPlan builds the
 * plan anew from the codes. An error, a late answer or an unusable one ends in the rule plan with
 * a note.
 */
import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'
import type { AppCatalogEntry } from '../catalog/catalog-entry'
import { fieldsOf, isFilledText, itemsOf, mappingsOf, readMapping } from '../catalog/manifest-fields'
import { jsonSpans, parseSpan } from './model-json'
import { knownParameters } from './plan-parameters'
import { buildPlainPlan, buildTwoStepPlan, type Goal, type PlanContent } from './rule-plans'

const MODEL_TIME_LIMIT_MS = 30_000
const MOST_SHOWN = 8
const CLOSE_SCORES = 2

export interface PlanningLlm {
  complete(prompt: string): Promise<string>
}

interface CandidatePlan {
  plan: PlanContent
  score: number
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
  const plans = findBestPlans(goal, apps)
  const [best, second] = plans
  // The model is asked only if there are two plans to choose from, and either the rule plan lacks
  // high confidence or the best two lie at most 2 points apart.
  if (!best || !second || (rulePlan.confidence === 'high' && best.score - second.score > CLOSE_SCORES)) return rulePlan
  try {
    const answer = await inTime(model.complete(buildDisambiguationPrompt(goal.goal, apps, plans)))
    // Only the likeliest span is tried. If it doesn't parse to an object, the answer is rejected
    // even when a later span would.
    const draft = parseSpan(jsonSpans(answer)[0] ?? '')
    if (!draft) throw new Error('Planner LLM did not return a JSON object')
    const reason = isFilledText(draft.rationale) ? draft.rationale : '候选契约最匹配用户目标'
    return withNote(selectValidatedDraftPlan(draft, goal, apps), `LLM 消歧选择：${reason}。`)
  } catch (error) {
    log.warn('[workflow-planner] the rule plan stands:', errorText(error))
    return withNote(rulePlan, '歧义 LLM 结果未通过契约校验，已回退规则规划。')
  }
}

/**
 * Returns a copy, so the plan passed in keeps its rationale.
 */
const withNote = (plan: PlanContent, note: string): PlanContent => ({ ...plan, rationale: `${plan.rationale} ${note}` })

/**
 * The timer is cleared however the race ends; otherwise it would stay pending for the rest of the
 * limit after a quick answer. Losing the race doesn't cancel the model's call, its result is just
 * ignored.
 */
function inTime(answer: Promise<string>): Promise<string> {
  let timer: NodeJS.Timeout
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(reject, MODEL_TIME_LIMIT_MS, new Error('Planner LLM did not answer in time'))
  })
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer))
}

/** The few that the model is shown, the best first. Of equal ones the earlier stays. */
function findBestPlans(goal: Goal, apps: readonly AppCatalogEntry[]): CandidatePlan[] {
  const best: CandidatePlan[] = []
  // Until eight plans are held there is no eighth score, so every score passes. After that a plan
  // must beat the eighth, since an equal one would be sorted behind it and cut off.
  const isGoodEnough = (score: number) => score > (best[MOST_SHOWN - 1]?.score ?? Number.NEGATIVE_INFINITY)
  const offer = (plan: PlanContent, points: number) => {
    // Each open question costs 3 points. The sort is stable, which keeps the earlier of equal
    // plans in front, and splice then cuts the same array to its limit.
    best.push({ plan, score: points - 3 * plan.openQuestions.length })
    best.sort((a, b) => b.score - a.score).splice(MOST_SHOWN)
  }
  for (const app of apps) offer(buildPlainPlan(goal, app), 20 + 2 * app.level)

  // Worked out once per app, because each app is the second step of as many pairs as there are
  // apps.
  const missingAsSecond = new Map(apps.map(app => [app, knownParameters(app, goal.answers).missing.length]))
  for (const upstream of apps) {
    const missing = knownParameters(upstream, goal.answers, goal.urls).missing.length
    for (const downstream of apps) {
      const points = 45 + 2 * upstream.level + 2 * downstream.level
      // Many apps give a great many pairs. A binding answers one question at most, so most can be passed over.
      const fewestQuestions = missing + Math.max(0, (missingAsSecond.get(downstream) ?? 0) - 1)
      // The estimate must not be lower than the real score, or good pairs would be lost. Two level
      // 1 apps start at 45 + 2 + 2 = 49; with one input missing in the first and three in the
      // second, at least 1 + 2 = 3 questions remain, so the pair can reach 40 at best. Only if
      // that beats the eighth plan is the costlier plan built.
      const plan = isGoodEnough(points - 3 * fewestQuestions) && buildTwoStepPlan(goal, upstream, downstream)
      if (plan) offer(plan, points)
    }
  }
  return best
}

/** Fails unless the draft names one of the apps, or two that can be chained in that order. */
function selectValidatedDraftPlan(draft: Record<string, unknown>, goal: Goal, apps: readonly AppCatalogEntry[]) {
  // Codes may come from appCodes, from steps or from both. Duplicates are dropped, so an app named
  // in both places still counts as one.
  const named = [...itemsOf(draft.appCodes), ...itemsOf(draft.steps).map(step => fieldsOf(step).appCode)]
  const codes = [...new Set(named.filter(code => typeof code === 'string'))]
  const [first, second] = codes.map(code => apps.find(({ appCode }) => appCode === code))
  if (first && codes.length === 1) return buildPlainPlan(goal, first)
  const chain = first && second && codes.length === 2 && buildTwoStepPlan(goal, first, second)
  // Reached for no code, an unknown one, more than two, or a pair that can't be chained in the
  // given order. The throw is caught in disambiguate, which falls back to the rule plan.
  if (!chain) throw new Error('Planner LLM chose none of the candidate plans')
  return chain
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
    JSON.stringify(plans.map(compactPlan), null, 2),
  ].join('\n')
}

/**
 * Cuts a catalog entry down to what the choice needs, which keeps the prompt short: of the inputs,
 * only the required ones are listed.
 */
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

const compactPlan = ({ plan: { steps, rationale, openQuestions }, score }: CandidatePlan) => ({
  appCodes: steps.map(({ appCode }) => appCode),
  score,
  rationale,
  openQuestions: openQuestions.map(({ id }) => id),
})
