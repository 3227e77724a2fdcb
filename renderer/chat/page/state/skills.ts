/*
 * Holds the partner's enabled skills and lets the user import or delete them. Both changes go
 * through an API that the page may lack, and end in a fresh load of the list. Since such a change
 * can outlast its page, a store that has ended passes the load on to the store now registered for
 * the same partner.
 */
import type { DigitalHumanSkillSummary } from '../../../../common/digital-humans/builder'
import { getAiApi, pageGlobals } from '../../../shell/bridge/bridge'
import { getSkillName, listEnabledSkills } from '../../../shell/enabled-skills'
import { confirm } from '../../../shell/feedback/confirm'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import { LiveStore } from '../../../shell/stores/live-store'
import type { SkillNames } from '../model/conversation-labels'
import { ShownStores } from './shown-stores'

interface SkillsState {
  /** Those that are switched on. */
  skills: DigitalHumanSkillSummary[]
  /**
   * Rebuilt from the same reply as `skills`, so the two always match.
   */
  skillNameBySlug: SkillNames
  /** Why the last load failed. The skills of the one before stay. */
  error: string
  deletingSkillSlugs: Set<string>
  isMarketOpen: boolean
}

const FILE_CHOICE = {
  title: '选择技能说明文件',
  filters: [
    { name: 'Markdown', extensions: ['md'] },
    { name: '所有文件', extensions: ['*'] },
  ],
}

/**
 * Shared by all stores of this module; this is how an ended one finds its successor.
 */
const shown = new ShownStores<SkillsStore>()

/** The skills of the partner's role. */
export class SkillsStore extends LiveStore<SkillsState> {
  constructor(private readonly wkpCode: string) {
    super({ skills: [], skillNameBySlug: new Map(), error: '', deletingSkillSlugs: new Set(), isMarketOpen: false })
  }

  protected begin(life: AbortSignal) {
    shown.add(this.wkpCode, this, life)
    void this.refresh()
  }

  async refresh(): Promise<void> {
    // If the user leaves during a deletion and comes back, the old store's refresh loads the list
    // into the new one. With no page open for the partner, nothing is loaded.
    if (this.hasEnded) return shown.of(this.wkpCode)?.refresh()
    return this.takeLatest(
      'skills',
      listEnabledSkills(this.wkpCode),
      skills =>
        this.set(next => {
          next.skills = skills
          next.skillNameBySlug = new Map(skills.map(skill => [skill.slug, getSkillName(skill)]))
          next.error = ''
        }),
      error => {
        console.error('Failed to load digital human skills:', error)
        // Only the error is set, so the skills loaded earlier remain usable.
        this.set(next => Object.assign(next, { error: '加载技能失败' }))
      },
    )
  }

  setMarketOpen(open: boolean) {
    this.set(next => {
      next.isMarketOpen = open
    })
  }

  /** Lets the user choose a skill on this machine. */
  async importSkill(kind: 'file' | 'directory') {
    const api = pageGlobals().digitalHumanTemplateApi
    if (!api) return appToast.error('当前无法添加技能，请稍后重试')
    try {
      const sourcePath = await (kind === 'file' ? getAiApi().selectFile(FILE_CHOICE) : getAiApi().selectDirectory())
      // No path means that nothing was chosen, which ends the import without a message.
      if (!sourcePath) return
      const { skill } = await api.importSkill({ wkpCode: this.wkpCode, sourcePath })
      appToast.success(`已添加技能：${skill.name_zh || skill.name || '未命名技能'}`)
      // The list is read again because the new skill is not added to the state here.
      await this.refresh()
    } catch (error) {
      console.error('添加技能失败:', error)
      appToast.error(failureText(error, '添加技能失败'))
    }
  }

  async deleteSkill(skill: DigitalHumanSkillSummary) {
    const { slug } = skill
    const description = '删除后，数字伙伴将不再使用这个技能。'
    const question = { title: '删除技能', description, confirmLabel: '删除', signal: this.lifeSignal }
    if (!(await confirm({ ...question, intent: 'destructive' }))) return
    const api = pageGlobals().digitalHumanTemplateApi
    // Leaves before the slug is marked, as the `finally` below would not be reached to unmark it.
    if (!api) return appToast.error('当前无法删除技能，请稍后重试')
    this.set(next => next.deletingSkillSlugs.add(slug))
    try {
      await api.deleteSkill({ wkpCode: this.wkpCode, slug })
      appToast.success(`已删除技能：${getSkillName(skill)}`)
      // Awaited inside the `try`, so the slug stays marked until the refresh is over.
      await this.refresh()
    } catch (error) {
      console.error('删除技能失败:', error)
      appToast.error(failureText(error, '删除技能失败'))
    } finally {
      this.set(next => next.deletingSkillSlugs.delete(slug))
    }
  }
}
