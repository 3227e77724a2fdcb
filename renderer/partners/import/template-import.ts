import type { DigitalHumanTemplateSummary } from '../../../common/digital-humans/role-template'
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { getAiApi } from '../../shell/bridge/bridge'
import { call } from '../../shell/bridge/call'
import { safeWorkspaceBridgeErrorMessage, workspaceOperationFailureReasonCode } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { installPartner, type MadePartner, type UnfinishedInstall } from '../../shell/partner-creation/install-partner'
import {
  delay,
  type InstallStatuses,
  type ReportStep,
  runInstallStep,
} from '../../shell/partner-creation/install-steps'
import { getTemplateRequiredAppCodes } from '../../shell/partner-creation/template-payloads'
import { DEFAULT_WORKSPACE_ICON_URL } from '../../shell/preset-icons'
import { PageStore } from '../../shell/stores/page-store'
import type { TemplateImportStep } from './import-steps'

/** Long enough to see that all rows are done. */
const FINAL_PAUSE = 400

const PACKAGE_CHOICE = {
  title: '选择数字伙伴模板 ZIP',
  filters: [
    { name: '数字伙伴模板 ZIP', extensions: ['zip'] },
    { name: '所有文件', extensions: ['*'] },
  ],
}

interface TemplateImportState {
  /** The dialog is open while there is one. */
  path: string
  summary?: DigitalHumanTemplateSummary
  /** Why the package can't be read. */
  error: string
  inspecting: boolean
  importing: boolean
  statuses: InstallStatuses<TemplateImportStep>
}

const CLOSED: TemplateImportState = {
  path: '',
  summary: undefined,
  error: '',
  inspecting: false,
  importing: false,
  statuses: {},
}

export const templateName = ({ manifest, roleProfile }: DigitalHumanTemplateSummary) =>
  manifest.name || roleProfile?.title || '数字人模板'

const keyOf = ({ templatePath, manifest }: DigitalHumanTemplateSummary) =>
  JSON.stringify([templatePath, manifest.id, manifest.version])

function explainUnreadable(failure: unknown): string {
  console.error('解析本地数字伙伴模板 ZIP 失败:', workspaceOperationFailureReasonCode(failure))
  return safeWorkspaceBridgeErrorMessage(failure, '当前无法解析数字伙伴模板 ZIP，请稍后重试')
}

/** Makes a partner of a package on this computer. */
export class TemplateImport extends PageStore<TemplateImportState> {
  /** What broken tries have made, by package. It outlives the dialog, so that the next try goes on from there. */
  private readonly made = new Map<string, MadePartner>()

  constructor() {
    super(CLOSED)
  }

  readonly choosePackage = async () => {
    try {
      const path = await getAiApi().selectFile(PACKAGE_CHOICE)
      if (path) await this.inspect(path)
    } catch (failure) {
      appToast.error(explainUnreadable(failure))
    }
  }

  /** Shows the package again whose import broke off. */
  readonly goOn = async ({ source, made }: UnfinishedInstall) => {
    await this.inspect(source)
    const { summary } = this.state
    if (summary && !this.made.has(keyOf(summary))) this.made.set(keyOf(summary), made)
  }

  private async inspect(path: string) {
    this.update({ ...CLOSED, path, inspecting: true })
    // The dialog can be closed meanwhile.
    const show = (part: Partial<TemplateImportState>) => this.state.path === path && this.update(part)
    try {
      show({ summary: await call(digitalHumanTemplate.inspectLocal, path) })
    } catch (failure) {
      show({ error: explainUnreadable(failure) })
    }
    show({ inspecting: false })
  }

  /** Answers with the code of the new partner, or with nothing when a step has failed. */
  async run(): Promise<string | undefined> {
    const { summary, importing } = this.state
    if (!summary || importing) return undefined
    const { manifest, templatePath } = summary
    const key = keyOf(summary)
    const made = this.made.get(key) ?? {}
    this.made.set(key, made)
    const report: ReportStep<TemplateImportStep> = (step, status) =>
      this.set(next => {
        next.statuses[step] = status
      })
    this.update({ importing: true, statuses: {} })
    try {
      // The file may have gone or changed since it was chosen; nothing is made of it then.
      await runInstallStep('prepare', report, () => call(digitalHumanTemplate.inspectLocal, templatePath))
      const wkpCode = await installPartner(
        { name: templateName(summary), remark: manifest.description ?? '', iconUrl: DEFAULT_WORKSPACE_ICON_URL },
        made,
        {
          summary,
          origin: { path: '/ai-workspaces', source: templatePath },
          requiredAppCodes: getTemplateRequiredAppCodes(summary),
          avatarUrl: manifest.icon ?? undefined,
          refuseUnknownSkips: true,
          lateBindingsAdvice: '请稍后重新导入或刷新后检查。',
          report,
        },
      )
      this.made.delete(key)
      await delay(FINAL_PAUSE)
      tellSuccess(made)
      this.update(CLOSED)
      return wkpCode
    } catch (failure) {
      console.error('导入数字伙伴失败:', workspaceOperationFailureReasonCode(failure))
      appToast.error(safeWorkspaceBridgeErrorMessage(failure, '当前无法导入数字伙伴模板，请稍后重试'))
      this.update({ importing: false })
      return undefined
    }
  }

  readonly close = () => {
    if (!this.state.importing) this.update(CLOSED)
  }

  /** What the package on show has left half done. Of an earlier dialog's tries the user has heard. */
  get unfinished() {
    const { summary, statuses } = this.state
    const isTried = Object.keys(statuses).length > 0
    return isTried && summary ? this.made.get(keyOf(summary))?.unfinished : undefined
  }

  private update(part: Partial<TemplateImportState>) {
    this.set(next => void Object.assign(next, part))
  }
}

function tellSuccess({ installed }: MadePartner) {
  if (!installed) return
  const { imported, warnings } = installed
  appToast.success(`数字伙伴导入成功：${imported.agents.length} 个智能体，${imported.schedules.length} 个定时任务`)
  if (warnings[0]) appToast.warning(warnings[0])
}
