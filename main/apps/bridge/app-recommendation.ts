/*
 * Scores apps against a goal in the user's words and turns the ranking into a next step. The
 * search terms are drawn from the goal once and shared by the rating of the apps; an app that
 * scores nothing drops out. The route then relies on that order, since it takes the first
 * recommendation as the preferred one without looking at scores.
 */
import type {
  AppGoalRoute,
  AppManifestRecord,
  AppRecommendation,
  WorkspaceAppCapability,
} from '../../../common/apps/workspace-apps'
import { isRecord } from '../../../common/is-record'
import { collectManifestValues, extractSearchTerms, includesLoose, normalizeText } from './app-search'

/** The apps that fit the goal, the best first, each with what speaks for it. */
export function recommendApps(
  apps: readonly WorkspaceAppCapability[],
  goal: string,
  manifestOf: (appCode: string) => AppManifestRecord['manifest'] | undefined,
): AppRecommendation[] {
  const terms = extractSearchTerms(goal)
  if (terms.length === 0) return []
  return apps
    .map(app => rate(app, normalizeText(goal), terms, manifestOf(app.appCode)))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.app.appName.localeCompare(b.app.appName, 'zh-CN'))
}

/** A goal is reached with an app or not at all, never by steering the browser freely. */
export function routeGoal(goal: string, recommendations: AppRecommendation[]): AppGoalRoute {
  const [preferredApp = null] = recommendations
  // Null without a preferred app, which lets the `??` below fall back to the other message.
  const found = preferredApp && `命中业务 APP：${preferredApp.app.appName}，建议先读取 manifest 再执行`
  const missing = goal.trim() ? '当前工作空间没有命中的业务 APP' : '缺少有效业务目标，当前无法匹配业务 APP'
  return {
    route: 'app',
    goal: goal.trim(),
    reason: found ?? missing,
    allowBrowser: false,
    preferredApp,
    recommendations,
    nextAction: preferredApp ? 'read_manifest' : 'report_unavailable',
  }
}

function rate(
  app: WorkspaceAppCapability,
  goal: string,
  terms: string[],
  manifest: AppManifestRecord['manifest'] | undefined,
): AppRecommendation {
  const { appName, appCode } = app
  const reasons: string[] = []
  let score = 0
  const add = (points: number, reason: string) => {
    score += points
    reasons.push(reason)
  }
  // Matches in both directions: the goal may contain the text or the text the goal. An empty text
  // never fits.
  const fits = (text: string) => includesLoose(goal, normalizeText(text))
  const addTerms = (fields: string[], label: string) => {
    // Counts terms, not fields, so a term found in three fields still brings two points. For the
    // goal “评论”, an app named “安装评论” gets 6 for its name and 2 for the one matching term, 8 in
    // all.
    const count = terms.filter(term => fields.some(field => includesLoose(normalizeText(field), term))).length
    if (count > 0) add(2 * count, `${label}：${count} 个`)
  }

  if (fits(appName)) add(6, `命中应用名称：${appName}`)
  if (fits(appCode)) add(4, `命中应用编码：${appCode}`)
  addTerms([appName, appCode], '命中应用标识关键词')
  if (manifest) {
    const { summary, description, whenToUse, triggerHints } = manifest
    const { keywords, intents } = isRecord(triggerHints) ? triggerHints : {}
    // Only the first fitting text counts, so a long `whenToUse` list cannot bring more than 3
    // points.
    const text = textsOf([summary, description, ...textsOf(whenToUse)]).find(fits)
    if (text) add(3, `命中说明书文本：${text}`)
    // Unlike the texts above, every fitting keyword adds its points. Keywords given as one string
    // instead of a list are ignored.
    for (const keyword of textsOf(keywords).filter(fits)) add(5, `命中关键词：${keyword}`)
    for (const intent of textsOf(intents).filter(fits)) add(4, `命中意图：${intent}`)
    addTerms(collectManifestValues(manifest).map(String), '命中说明书关键词')
  }
  const summary = typeof manifest?.summary === 'string' ? manifest.summary : null
  return { app, score, reasons, manifestAvailable: manifest !== undefined, summary }
}

const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter(entry => typeof entry === 'string') : []
