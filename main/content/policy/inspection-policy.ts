import { INSPECTION_STAGES, type InspectionStage } from '../../../common/content/worksets'
import { sha256 } from '../../../platform/sha256'
import { canonicalJson } from '../commands/canonical-json'

export const DEFAULT_RUBRIC = '内容完整、可读，布局没有遮挡、截断或明显视觉缺陷。'

/** What an output has to pass. A stored format: manifests are compared as text, members in this order. */
export type InspectionPolicy = {
  version: 1
  profile: string
  sourcePath: string
  requiredStages: InspectionStage[]
  previewStages: InspectionStage[]
  rubric: string
}

export const policyFingerprint = (manifest: unknown): string => sha256(canonicalJson(manifest))

/** The stage names in a stored list. */
export const jsonStages = (value: unknown): InspectionStage[] =>
  Array.isArray(value) ? value.filter(name => INSPECTION_STAGES.includes(name)) : []

/** The stages of several lists, each where it first occurs. */
export const stageUnion = (...lists: unknown[]): InspectionStage[] => [...new Set(lists.flatMap(jsonStages))]

export function stageList(value: unknown, fallback: InspectionStage[]): InspectionStage[] {
  const stages = stageUnion(value)
  return stages.length > 0 ? stages : fallback
}

/** A stored manifest, with defaults for what is damaged or missing. */
export function parseInspectionPolicy(
  manifest: Record<string, unknown>,
  fallback: { deliveryProfile: string; sourcePath: string },
): InspectionPolicy {
  const requiredStages = stageList(manifest.requiredStages, ['deterministic'])
  const isRendered = requiredStages.includes('render')
  const previewStages = stageList(manifest.previewStages, isRendered ? ['deterministic', 'render'] : ['deterministic'])
  const text = (value: unknown) => typeof value === 'string' && value
  return {
    version: 1,
    profile: fallback.deliveryProfile,
    sourcePath: text(manifest.sourcePath) || fallback.sourcePath,
    requiredStages,
    previewStages: previewStages.filter(stage => stage !== 'approval'),
    rubric: text(manifest.rubric) || DEFAULT_RUBRIC,
  }
}
