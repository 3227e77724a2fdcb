/*
 * Keeps the role of one partner and carries changes to it over the bridge. Loading reads the
 * snapshot and the profile; after that, saving prompts, handling skills and switching apps all
 * pass through one private method. It marks the work as running, sends it and puts the snapshot
 * from the answer in place of the old one. The profile is read by loading only, so a change leaves
 * it as it was.
 */
import type { DigitalHumanBuilderSnapshot, DigitalHumanSkillSummary } from '../../../common/digital-humans/builder'
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { type PageProfile, workspaceSession } from '../../../common/ipc/channels/partners'
import { getAiApi } from '../../shell/bridge/bridge'
import { call } from '../../shell/bridge/call'
import { safeWorkspaceBridgeErrorMessage, workspaceOperationFailureReasonCode } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { LiveStore } from '../../shell/stores/live-store'
import type { PromptKind } from './permissions'

/**
 * The name goes into the messages for success and failure; the request is the channel that stores
 * this kind of prompt.
 */
const PROMPTS = {
  rolePrompt: { name: '角色说明', request: digitalHumanTemplate.saveRolePrompt },
  systemPrompt: { name: '行为说明', request: digitalHumanTemplate.saveSystemPrompt },
}

const SKILL_FILE_CHOICE = {
  title: '选择技能说明文件',
  filters: [
    { name: 'Markdown', extensions: ['md'] },
    { name: '所有文件', extensions: ['*'] },
  ],
}

/**
 * Names what can run at a time. Deletions carry the slug, so two different skills can be deleted
 * side by side, while imports share one name and so do app changes.
 */
type Work = PromptKind | 'app-scope' | 'import-skill' | `delete-skill:${string}`

interface RoleState {
  loading: boolean
  error: string
  snapshot?: DigitalHumanBuilderSnapshot
  profile?: PageProfile
  /** The changes that are on their way. */
  running: Set<Work>
}

/**
 * Empty names are passed over like absent ones, because `||` is used rather than `??`.
 */
export const skillName = ({ name_zh, name, slug }: DigitalHumanSkillSummary) => name_zh || name || slug || '未命名技能'

/** A partner's role. Each change answers with all of it; texts that are being written are not kept here. */
export class RoleStore extends LiveStore<RoleState> {
  constructor(readonly wkpCode: string) {
    super({ loading: true, error: '', running: new Set() })
  }

  protected begin() {
    void this.loadBuilder()
  }

  /**
   * An arrow property keeps `this` when the function is handed over by itself, as the panel does
   * for its retry button.
   */
  readonly loadBuilder = () => {
    // Merges only the given fields, so a snapshot that was loaded earlier stays while loading
    // starts again or fails.
    const show = (part: Partial<RoleState>) => this.set(next => void Object.assign(next, part))
    show({ loading: true, error: '' })
    const read = async () => ({
      // First: it gives a role to a partner that has none, which the profile then names.
      snapshot: await call(digitalHumanTemplate.getBuilderSnapshot, this.wkpCode),
      profile: await call(workspaceSession.get, this.wkpCode),
    })
    return this.take(
      read(),
      role => show({ ...role, loading: false }),
      failure => {
        this.logFailure('加载数字人配置失败', failure)
        show({ loading: false, error: safeWorkspaceBridgeErrorMessage(failure, '当前无法加载数字人配置，请稍后重试') })
      },
    )
  }

  savePrompt(kind: PromptKind, content: string): Promise<boolean> {
    const { name, request } = PROMPTS[kind]
    return this.change(kind, `保存${name}失败`, `当前无法保存${name}，请稍后重试`, async () => ({
      ...(await call(request, { wkpCode: this.wkpCode, content })),
      notice: `${name}已保存`,
    }))
  }

  /**
   * The work is marked before the chooser opens and until the import ends, so a second import
   * cannot start while the first chooser is still waiting.
   */
  importSkill(sourceKind: 'file' | 'directory') {
    return this.change('import-skill', '添加技能失败', '当前无法添加技能，请稍后重试', async () => {
      const sourcePath = await (sourceKind === 'file'
        ? getAiApi().selectFile(SKILL_FILE_CHOICE)
        : getAiApi().selectDirectory())
      // Nothing was chosen. `change` takes this as neither success nor failure and shows no toast.
      if (!sourcePath) return undefined
      const { snapshot, skill } = await call(digitalHumanTemplate.importSkill, { wkpCode: this.wkpCode, sourcePath })
      return { snapshot, notice: `已添加技能：${skillName(skill)}` }
    })
  }

  deleteSkill(skill: DigitalHumanSkillSummary) {
    const { slug } = skill
    return this.change(`delete-skill:${slug}`, '删除技能失败', '当前无法删除技能，请稍后重试', async () => ({
      ...(await call(digitalHumanTemplate.deleteSkill, { wkpCode: this.wkpCode, slug })),
      notice: `已删除技能：${skillName(skill)}`,
    }))
  }

  /**
   * The whole list is sent, not the difference. The code is taken out before it is added, so it
   * cannot appear twice: from `[a, b]`, switching `b` on gives `[a, b]` and switching it off gives
   * `[a]`.
   */
  toggleAppScope(appCode: string, callable: boolean) {
    const others = this.state.snapshot?.assets.callableAppIds.filter(code => code !== appCode) ?? []
    const appIds = callable ? [...others, appCode] : others
    return this.change('app-scope', '保存可调用应用失败', '当前无法保存应用能力，请稍后重试', async () => ({
      ...(await call(digitalHumanTemplate.saveAppScope, { wkpCode: this.wkpCode, appIds })),
      notice: '可调用应用已保存',
    }))
  }

  /**
   * Resolves to true only when the change went through and its snapshot was taken over. A repeat,
   * a cancelled choice and a failure all give false, so callers need no `catch`.
   */
  private async change(
    work: Work,
    logLine: string,
    fallback: string,
    send: () => Promise<{ snapshot: DigitalHumanBuilderSnapshot; notice: string } | undefined>,
  ): Promise<boolean> {
    // A repeat of the same work is dropped, not queued. For apps this keeps a second list from
    // being built on a snapshot that the first change is about to replace.
    if (this.state.running.has(work)) return false
    this.set(next => void next.running.add(work))
    try {
      const result = await send()
      if (!result) return false
      this.set(next => {
        next.snapshot = result.snapshot
      })
      appToast.success(result.notice)
      return true
    } catch (failure) {
      this.logFailure(logLine, failure)
      appToast.error(safeWorkspaceBridgeErrorMessage(failure, fallback))
      return false
    } finally {
      // Runs after the early return for a cancelled choice too; a mark left behind would block
      // this work from then on.
      this.set(next => void next.running.delete(work))
    }
  }

  private logFailure(line: string, failure: unknown) {
    console.error(line, { wkpCode: this.wkpCode, reasonCode: workspaceOperationFailureReasonCode(failure) })
  }
}
