import type { DigitalHumanRoleProfile, DigitalHumanTemplateManifest } from '../../common/digital-humans/role-template'
import { isRecord } from '../../common/is-record'
import { uniqueStrings } from '../../common/unique-strings'
import { normalizeDigitalHumanSkillSlug } from '../digital-humans/skill-assets'
import { toText } from './naming'

/** What the package holds, which its role may use whether it says so or not. */
export type RoleFallbacks = Record<'apps' | 'agents' | 'skills' | 'requiredResources', readonly string[]>

export const toRecord = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const toTextList = (value: unknown): string[] => (Array.isArray(value) ? uniqueStrings(value.map(toText)) : [])

/** The first of them that is a text with something in it. */
export const firstText = (...values: unknown[]): string | undefined => values.map(toText).find(Boolean)

/** The role of a package, from a file that may have been written by hand and with other spellings of its keys. */
export function normalizeRoleProfile(
  manifest: DigitalHumanTemplateManifest,
  role: unknown,
  fallbacks: RoleFallbacks,
): DigitalHumanRoleProfile {
  if (!isRecord(role)) throw new Error('role.manifest.json 必须是 JSON object')
  const boundaries = toRecord(role.boundaries)
  const knowledge = toRecord(role.knowledge)
  const toolScope = toRecord(role.toolScope ?? role.tool_scope)
  const capabilities = toRecord(role.capabilities ?? role.features)
  return {
    id: firstText(role.id) ?? manifest.id,
    version: firstText(role.version) ?? manifest.version,
    title: firstText(role.title) ?? manifest.name,
    positioning: firstText(role.positioning, role.description) ?? '',
    duties: toTextList(role.duties),
    goals: toTextList(role.goals),
    professionalStance: firstText(role.professionalStance, role.professional_stance, role.stance) ?? '',
    tone: firstText(role.tone) ?? '专业、直接',
    boundaries: {
      inScope: toTextList(boundaries.inScope ?? boundaries.in_scope ?? boundaries.accepts),
      outOfScope: toTextList(boundaries.outOfScope ?? boundaries.out_of_scope ?? boundaries.rejects),
      refusalPolicy: 'strict',
    },
    knowledge: {
      requiredResources: union(
        knowledge.requiredResources ?? knowledge.required_resources,
        fallbacks.requiredResources,
      ),
      usagePolicy: 'local-only-first',
    },
    toolScope: {
      apps: union(toolScope.apps, fallbacks.apps),
      agents: union(toolScope.agents, fallbacks.agents),
      sources: toTextList(toolScope.sources),
      // A skill is on only when the scope names it as it is stored.
      skills: uniqueStrings(
        union(toolScope.skills, fallbacks.skills).map(name => normalizeDigitalHumanSkillSlug(name)),
      ),
    },
    capabilities: { materialLibrary: (capabilities.materialLibrary ?? capabilities.material_library) !== false },
  }
}

const union = (listed: unknown, fallback: readonly string[]): string[] =>
  uniqueStrings([...toTextList(listed), ...fallback])
