import { isRecord } from '../../../../common/is-record'
import type { ArtifactPlacement, ArtifactView } from '../../../conversation/artifacts/artifact-view'
import type { ConversationTimelineView } from '../../../conversation/model/timeline-types'

const MAX_DEPTH = 4

interface PresentationResult {
  files: unknown[]
}

interface Placed {
  artifacts: readonly ArtifactView[]
  items: readonly ConversationTimelineView[]
}

// Placing runs with each piece of an answer, while lists and finished steps stay the same objects.
const indexes = new WeakMap<readonly ArtifactView[], Map<string, ArtifactView>>()
const presented = new WeakMap<ConversationTimelineView, string[]>()

/** Finds for each delivered file the steps that handed it over. One that is not listed has no place yet. */
export function placePresentedArtifactsInTimeline({ artifacts, items }: Placed): ArtifactPlacement[] {
  const byId = indexOf(artifacts)
  const placements = new Map<string, ArtifactPlacement>()
  for (const item of items) {
    if (item.kind !== 'tool' || item.status !== 'success') continue
    const turnId = item.turnId || item.toolUseId || item.id
    for (const artifactId of presentedBy(item)) {
      const artifact = byId.get(artifactId)
      if (artifact) placements.set(`${turnId}\n${artifact.id}`, { artifact, turnId })
    }
  }
  return [...placements.values()]
}

function indexOf(artifacts: readonly ArtifactView[]) {
  const index =
    indexes.get(artifacts) ??
    new Map(artifacts.flatMap(view => [view.id, view.artifactId ?? view.id].map(id => [id, view] as const)))
  indexes.set(artifacts, index)
  return index
}

function presentedBy(item: ConversationTimelineView): string[] {
  const known = presented.get(item)
  if (known) return known
  const isPresentation = isArtifactPresentationTool(item.canonicalToolName || item.toolName || '')
  const files = (isPresentation && parsePresentationResult(item.content ?? '')?.files) || []
  const ids = files.flatMap(file => readNonEmptyString(file, 'artifactId') ?? [])
  presented.set(item, ids)
  return ids
}

const isArtifactPresentationTool = (name: string) => /(?:^|__)(?:present_files|official_image_generate)$/.test(name)

const parsePresentationResult = (content: string) => unwrapPresentationValue(parseJson(content), 0)

/** A tool's result may arrive in content blocks, or as JSON once more. */
function unwrapPresentationValue(value: unknown, depth: number): PresentationResult | undefined {
  if (depth > MAX_DEPTH) return undefined
  if (isRecord(value) && value.presented === true && Array.isArray(value.files)) return { files: value.files }
  for (const inner of valuesInside(value)) {
    const result = unwrapPresentationValue(inner, depth + 1)
    if (result) return result
  }
  return undefined
}

function valuesInside(value: unknown): unknown[] {
  if (typeof value === 'string') return [parseJson(value)].filter(parsed => parsed !== value)
  if (Array.isArray(value)) return value
  const blocks: unknown[] = isRecord(value) && Array.isArray(value.content) ? value.content : []
  return [value, ...blocks].flatMap(block => readNonEmptyString(block, 'text') ?? [])
}

/** Also finds an object between other words. The text itself says that there is none. */
function parseJson(text: string): unknown {
  for (const candidate of [text.trim(), text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)]) {
    try {
      return JSON.parse(candidate)
    } catch {
      // The next way may do.
    }
  }
  return text
}

function readNonEmptyString(record: unknown, key: string): string | undefined {
  const value = isRecord(record) ? record[key] : undefined
  return (typeof value === 'string' && value.trim()) || undefined
}
