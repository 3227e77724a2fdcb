/*
 * Hires a partner from a template: downloads the bundle, inspects it and hands a plan to the
 * shared partner install. Each step reports its status into the page store, from which the dialog
 * draws the progress. The first values and the record of what was made are kept between runs, so
 * that a further try goes on with them. Failures end in a toast and an undefined result, and the
 * temporary directory is given up after every download that succeeded.
 */
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { uniqueStrings } from '../../../common/unique-strings'
import { call } from '../../shell/bridge/call'
import { readRows } from '../../shell/cloud/read-fields'
import { type DigitalHumanStoreTemplate, getDigitalHumanStoreDownload } from '../../shell/cloud/role-templates'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { installPartner, type MadePartner, type UnfinishedInstall } from '../../shell/partner-creation/install-partner'
import {
  delay,
  type InstallStatuses,
  type ReportStep,
  runInstallStep,
} from '../../shell/partner-creation/install-steps'
import { getTemplateRequiredAppCodes } from '../../shell/partner-creation/template-payloads'
import { resolveWorkspaceIconUrl } from '../../shell/preset-icons'
import { PageStore } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import type { HireStep } from './hire-steps'
import { createUniqueDigitalHumanName } from './partner-name'
import { getTemplateApps, getTemplateVersion } from './template-view'

export interface HireValues {
  name: string
  description: string
}

interface HireState {
  running: boolean
  statuses: InstallStatuses<HireStep>
  elapsedSeconds: number
  /** What the first try was begun with; every later one goes on with it. */
  values?: HireValues
}

/** Long enough to see that all is done. */
const LAST_LOOK = 300

/** The hiring of one template, over as many tries as it takes. */
export class Hire extends PageStore<HireState> {
  /**
   * The same object serves every try: each run passes it to installPartner, and the dialog reads
   * its unfinished part.
   */
  readonly made: MadePartner

  /** One that an earlier page has begun shows as broken off. */
  constructor(unfinished?: UnfinishedInstall) {
    const values = unfinished && { name: unfinished.plan.name, description: unfinished.plan.remark }
    // Values together with a step in error make the dialog skip its form and offer another try at
    // once. Without an unfinished install both are empty, and the form shows.
    super({ running: false, statuses: values ? { 'create-workspace': 'error' } : {}, elapsedSeconds: 0, values })
    this.made = unfinished?.made ?? {}
  }

  /** The new partner's code; nothing after a failure, which the user is told. */
  async run(template: DigitalHumanStoreTemplate, entered: HireValues): Promise<string | undefined> {
    // A call during a run starts nothing and gives undefined, just as a failure does.
    if (this.state.running) return undefined
    // The first values win: after a try as "Ada", a run called with "Bob" still uses "Ada".
    const values = this.state.values ?? entered
    this.set(next => Object.assign(next, { running: true, statuses: {}, elapsedSeconds: 0, values }))
    const clock = setInterval(() => this.set(next => next.elapsedSeconds++), 1000)
    try {
      const wkpCode = await this.install(template, values)
      // The store still says running during this wait, so the finished rows stay in view before
      // the caller navigates away.
      await delay(LAST_LOOK)
      appToast.success('数字伙伴召唤成功')
      return wkpCode
    } catch (error) {
      console.error('召唤数字伙伴失败:', error)
      appToast.error(failureText(error, '召唤数字伙伴失败'))
      return undefined
    } finally {
      // Needed after success and failure alike: the clock would tick on, and a running flag left
      // at true would refuse every later try.
      clearInterval(clock)
      this.set(next => Object.assign(next, { running: false }))
    }
  }

  /**
   * An arrow property, so that it can be handed on as a bare function and still reach this store.
   */
  private readonly report: ReportStep<HireStep> = (step, status) =>
    this.set(next => {
      next.statuses[step] = status
    })

  private async install(template: DigitalHumanStoreTemplate, values: HireValues) {
    const { report } = this
    // Stands before the try block because a failed download returns no directory to clean up.
    const { templatePath, tempDir, bundleUrl, apps } = await runInstallStep('download', report, () =>
      download(template),
    )
    try {
      const summary = await runInstallStep('inspect', report, async () => {
        const inspected = await call(digitalHumanTemplate.inspectLocal, templatePath)
        // Refreshes the workspaces before the plan below checks its name against them.
        await workSpaceStore.ensureFresh(true)
        return inspected
      })
      const listed = [...getTemplateApps(template), ...apps].map(({ appCode }) => appCode ?? '')
      // The inspected bundle, the template and the download answer can each name apps, so the
      // three lists are merged.
      const requiredAppCodes = uniqueStrings([...getTemplateRequiredAppCodes(summary), ...listed])
      // The name is made unique a second time, now against the refreshed list, since the form
      // checked it against the one known when it opened.
      const plan = {
        name: createUniqueDigitalHumanName(values.name, workSpaceStore.state.workspaceItems),
        remark: values.description.trim() || template.description || '',
        iconUrl: resolveWorkspaceIconUrl(template.icon),
      }
      const origin = { path: '/discover/partners', source: template.id }
      // The await matters: without it the finally block would remove the temporary directory while
      // the install is still going on.
      return await installPartner(plan, this.made, { summary, origin, bundleUrl, requiredAppCodes, report })
    } finally {
      // A failed cleanup is only logged, so that it replaces neither the new code nor the error
      // that broke the install.
      await call(digitalHumanTemplate.cleanupTemp, { tempDir }).catch(error =>
        console.warn('清理模板临时目录失败:', error),
      )
    }
  }
}

async function download(template: DigitalHumanStoreTemplate) {
  const asked = { id: template.id, version: template.version ?? undefined }
  const { code, msg, result } = await getDigitalHumanStoreDownload(asked)
  if (code !== 'success') throw new Error(msg || '获取数字人模板下载地址失败')
  // The address in the answer comes first, then the answer's bundle, and the template's own bundle
  // last.
  const downloadUrl = result?.downloadUrl || result?.bundleUrl || template.bundleUrl
  if (!downloadUrl) throw new Error('数字人模板下载接口未返回 downloadUrl')
  const fileName = `${safeFileName(`${template.name}@${getTemplateVersion(template)}`)}.zip`
  const file = await call(digitalHumanTemplate.downloadStore, { ...asked, downloadUrl, fileName })
  return { ...file, bundleUrl: result?.bundleUrl || downloadUrl, apps: readRows(result?.apps, 'appCode') }
}

/**
 * Each run of characters that file names may not hold, or of white space, becomes one dash, and
 * dashes at both ends go: "Data/Ops: v1" gives "Data-Ops-v1". Text made of nothing else falls back
 * to the fixed name. The lookbehind lets the closing match begin only at the start of a run of
 * dashes, which spares rescanning long runs.
 */
const safeFileName = (text: string): string =>
  text.replace(/[<>:"/\\|?*\s]+/g, '-').replace(/^-+|(?<!-)-+$/g, '') || 'digital-human-template'
