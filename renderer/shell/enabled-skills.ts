import type { DigitalHumanSkillSummary } from '../../common/digital-humans/builder'
import { pageGlobals } from './bridge/bridge'

/** The skills that a partner may use. Asking also makes its role ready, if it has none yet. */
export async function listEnabledSkills(wkpCode: string): Promise<DigitalHumanSkillSummary[]> {
  const snapshot = await pageGlobals().digitalHumanTemplateApi?.getBuilderSnapshot(wkpCode)
  const { skills = [], enabledSkillSlugs = [] } = snapshot?.assets ?? {}
  return skills.filter(({ slug }) => enabledSkillSlugs.includes(slug))
}

export const getSkillName = ({ name_zh, name, slug }: DigitalHumanSkillSummary): string => name_zh || name || slug
