import type { DigitalHumanSkillSummary } from '../../../../common/digital-humans/builder'
import { pageGlobals } from '../../../shell/bridge/bridge'
import { LiveStore } from '../../../shell/stores/live-store'
import type { SkillNames } from '../model/conversation-labels'

interface SkillsState {
  /** Those that are switched on. */
  skills: DigitalHumanSkillSummary[]
  skillNameBySlug: SkillNames
}

/** The skills of the partner's role. */
export class SkillsStore extends LiveStore<SkillsState> {
  constructor(private readonly wkpCode: string) {
    super({ skills: [], skillNameBySlug: new Map() })
  }

  protected begin() {
    void this.refresh()
  }

  refresh() {
    return this.takeLatest(
      'skills',
      listEnabledSkills(this.wkpCode),
      skills => this.show(skills),
      error => {
        console.error('Failed to load digital human skills:', error)
        this.show([])
      },
    )
  }

  private show(skills: DigitalHumanSkillSummary[]) {
    this.set(next => {
      next.skills = skills
      next.skillNameBySlug = new Map(skills.map(({ slug, name, name_zh }) => [slug, name_zh || name || slug]))
    })
  }
}

async function listEnabledSkills(wkpCode: string): Promise<DigitalHumanSkillSummary[]> {
  const snapshot = await pageGlobals().digitalHumanTemplateApi?.getBuilderSnapshot(wkpCode)
  const { skills = [], enabledSkillSlugs = [] } = snapshot?.assets ?? {}
  return skills.filter(({ slug }) => enabledSkillSlugs.includes(slug))
}
