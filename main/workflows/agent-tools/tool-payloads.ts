/*
 * Shapes what the model reads about apps and their runs. sanitizeTaskPayload removes internal ids
 * from a result and shortens it step by step until it fits. inventoryPayload and searchPayload
 * describe catalog entries through the shared catalogEntryPayload, and both answer with route,
 * recommendations, apps and guidance, so the model meets one form whether it listed the apps or
 * searched for a goal.
 */
import { cutText } from '../../../common/cut-text'
import { isRecord } from '../../../common/is-record'
import type { AppCatalogEntry } from '../catalog/catalog-entry'

const MOST_RECOMMENDATIONS = 8
/**
 * Compared by exact name at each depth, in objects inside lists too. A member under one of these
 * names is dropped with all that it holds.
 */
const INTERNAL_MEMBERS = new Set([
  'taskId',
  'appRunTaskId',
  'workflowRunId',
  'wkpCode',
  'workspaceRef',
  'appCode',
  'internal',
])

const LONGEST_PAYLOAD = 40_000
/** The most that is shown of a list and of a text. */
interface Room {
  entries: number
  characters: number
}
const SMALLEST_ROOM: Room = { entries: 3, characters: 200 }
/**
 * Ordered from roomy to tight, because the first one that fits is used.
 */
const ROOMS: readonly Room[] = [
  { entries: 500, characters: 20_000 },
  { entries: 50, characters: 2_000 },
  { entries: 10, characters: 500 },
]

const CAPABILITIES = {
  3: '支持批量执行与多 APP 编排',
  2: '可参与多 APP 编排',
  0: 'manifest v2 不合格，无法被 AI 调用或编排',
}
const EXECUTION_STATES = { running: '运行中', queued: '排队中', idle: '空闲' }

/**
 * Without the ids that a model would only show to the user, and short enough for its context. The rows of a large
 * result are in the run's file.
 */
export function sanitizeTaskPayload(value: unknown): unknown {
  // Each round starts from the full value, not from the last attempt. With 600 rows of about 120
  // characters, the first room keeps 500 rows, some 60,000 characters, which is too long; the
  // second keeps 50, about 6,000, and adds a note that 550 were left out.
  for (const room of ROOMS) {
    const payload = shownWithin(room, value)
    if (JSON.stringify(payload).length <= LONGEST_PAYLOAD) return payload
  }
  // The last resort is returned without being measured.
  return shownWithin(SMALLEST_ROOM, value)
}

/**
 * Works down through lists and objects with the same room and builds new ones on the way, so the
 * caller's value stays unchanged. The limits hold for each list and each text by itself, not for
 * the sum, which is why the caller measures the whole.
 */
function shownWithin(room: Room, value: unknown): unknown {
  const { entries, characters } = room
  if (typeof value === 'string' && value.length > characters) return `${cutText(value, characters)}… [truncated]`
  if (Array.isArray(value)) {
    const shown = value.slice(0, entries).map(entry => shownWithin(room, entry))
    return value.length > entries ? [...shown, `… [${value.length - entries} more entries left out]`] : shown
  }
  // Numbers, booleans and null end the descent here and stay as they are.
  if (!isRecord(value)) return value
  const shown = Object.entries(value).filter(([name]) => !INTERNAL_MEMBERS.has(name))
  return Object.fromEntries(shown.map(([name, member]) => [name, shownWithin(room, member)]))
}

export const inventoryPayload = (entries: readonly AppCatalogEntry[]) => ({
  route: null,
  recommendations: [],
  apps: entries.map(catalogEntryPayload),
  guidance: [
    'Summarize appName, executionState, capability, summary, inputs, outputs, and batch only. Do not expose internal fields.',
    'Only APPs with a valid manifest are callable or plannable.',
    'APPs with manifest.valid=false or capabilityLevel=0 are display-only diagnostics; do not suggest app_* or workflow_plan for them until manifest v2 is fixed.',
    'For selecting a callable APP for a specific goal call app_catalog(query=...).',
  ].join(' '),
})

/**
 * Counts on entries that come with the best match first: the first becomes preferredApp and the
 * first eight become the recommendations. With twelve matches, apps still holds all twelve. With
 * none, preferredApp is null and the route tells the model to report that nothing is available.
 */
export function searchPayload(goal: string, entries: readonly AppCatalogEntry[]) {
  const apps = entries.map(catalogEntryPayload)
  const [preferredApp = null] = apps
  return {
    route: {
      route: preferredApp ? 'app' : 'none',
      goal,
      reason: preferredApp ? 'AppCatalog 按 manifest 能力契约返回候选 APP' : '当前工作空间没有匹配的 APP',
      preferredApp,
      nextAction: preferredApp ? 'read_manifest_or_plan' : 'report_unavailable',
    },
    recommendations: apps.slice(0, MOST_RECOMMENDATIONS),
    apps,
    guidance:
      'Use the selected app_* tool for direct execution. Do not expose internal fields. For multi-step goals call workflow_plan.',
  }
}

/**
 * Names each member it passes on, so a new field of the catalog entry stays out until it is added
 * here. The app's code appears only under internal, which the guidance tells the model not to show
 * and sanitizeTaskPayload would drop.
 */
function catalogEntryPayload(entry: AppCatalogEntry) {
  const { supported, itemsParam, maxItems } = entry.batch
  const { valid, errors } = entry.manifestValidation
  return {
    appName: entry.appName,
    executionState: EXECUTION_STATES[entry.app.executionState],
    summary: entry.summary,
    capabilityLevel: entry.level,
    capability: CAPABILITIES[entry.level],
    manifest: { valid, errors },
    whenToUse: entry.whenToUse,
    whenNotToUse: entry.whenNotToUse,
    aliases: entry.triggerAliases,
    triggerKeywords: entry.triggerKeywords,
    intents: entry.intents,
    routing: { domains: entry.triggerDomains, urlPatterns: entry.triggerUrlPatterns, examples: entry.triggerExamples },
    inputs: {
      required: entry.inputRequired.map(({ name, type, description }) => ({ name, type, description })),
      optional: entry.inputOptional.map(({ name, type, description, default: fallback }) => ({
        name,
        type,
        description,
        default: fallback,
      })),
    },
    outputs: entry.outputKeys,
    batch: supported ? { supported, itemsParam, maxItems } : { supported },
    internal: { appRef: entry.appCode },
  }
}
