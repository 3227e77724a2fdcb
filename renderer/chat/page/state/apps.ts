/*
 * Carries out what the user does with a partner's apps: choosing, adding, removing, signing in and
 * running them. Adding and removing change the cloud first, then wait for its list and refresh the
 * partner's context. Signing in opens a browser, and a message in the state marks that it still
 * has to be closed. A run goes from preparation through editing to the queue, and the dialog's id
 * ties late answers to the opening they belong to.
 */
import type { StructuredRunParams } from '../../../../common/run-params'
import { addAppToWorkspace, getAllAppList, moveWorkspaceApp } from '../../../shell/cloud/apps'
import { confirm } from '../../../shell/feedback/confirm'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import { waitForWorkspaceAppBindings } from '../../../shell/partner-creation/app-bindings'
import { reloadPartners } from '../../../shell/partner-creation/prepare-partner'
import { appExecutionStore } from '../../../shell/stores/app-execution-store'
import { LiveStore } from '../../../shell/stores/live-store'
import { closeAuthorizationBrowser, openAuthorizationBrowser } from '../../capabilities/app-authorization'
import { type AppItem, enqueueAppRun, prepareAppRunParams } from '../../capabilities/app-run'
import type { PartnerStore } from './partner'

export interface AppCandidate extends AppItem {
  appIcon?: string
}

interface RunModal {
  /** Tells one opening from the next, also of the same app. */
  id: number
  app: AppItem
  loading: boolean
  submitting: boolean
  runParamsData?: StructuredRunParams
}

interface AppsState {
  /** The account's apps, those of this partner among them. */
  appCandidates: AppCandidate[]
  candidatesLoading: boolean
  candidatesError: string
  /**
   * Both sets hold the codes of apps with work under way, so that several apps can be busy at
   * once.
   */
  deletingAppCodes: Set<string>
  authorizingAppCodes: Set<string>
  /** What the user is to do while the browser for signing in is open. */
  authMessage: string | null
  runModal: RunModal | null
}

/** What the user does with the partner's apps. The list of them is in the partner's context. */
export class AppsStore extends LiveStore<AppsState> {
  /**
   * Grows by one with each opening and is never reset, so an id is not used twice within one
   * store.
   */
  private openings = 0

  constructor(
    private readonly wkpCode: string,
    private readonly partner: Pick<PartnerStore, 'refreshContext' | 'findWorkspacePath'>,
  ) {
    super({
      appCandidates: [],
      candidatesLoading: false,
      candidatesError: '',
      deletingAppCodes: new Set(),
      authorizingAppCodes: new Set(),
      authMessage: null,
      runModal: null,
    })
  }

  protected begin(life: AbortSignal) {
    // Leaving the page takes its dialog away, so the browser behind it has to be closed here.
    life.addEventListener('abort', () => this.closeAuthorization())
  }

  loadCandidates() {
    const show = (change: Partial<AppsState>) => this.set(next => Object.assign(next, change))
    // The candidates already loaded stay in the state during a new load and after a failed one;
    // only a success replaces them.
    show({ candidatesLoading: true, candidatesError: '' })
    return this.takeLatest(
      'candidates',
      getAllAppList(),
      apps => {
        const appCandidates = apps.map(({ code, name, icon }) => ({
          appCode: code,
          appName: name,
          appIcon: icon?.trim(),
        }))
        show({ appCandidates, candidatesLoading: false })
      },
      error => {
        console.error('获取可添加应用失败:', error)
        show({ candidatesLoading: false, candidatesError: failureText(error, '获取应用列表失败') })
      },
    )
  }

  async add({ appCode, appName }: AppItem) {
    try {
      await addAppToWorkspace(appCode, this.wkpCode)
      appToast.success(`已添加应用：${appName}`)
      // The success notice comes first because the app is added by now. What follows only waits
      // until the cloud lists it, and a failure there gives a warning, not an error.
      await this.showChange(waitForWorkspaceAppBindings(this.wkpCode, [appCode]))
    } catch (error) {
      console.error('添加应用失败:', error)
      appToast.error(failureText(error, '添加应用失败'))
    }
  }

  async remove({ appCode, appName }: AppItem) {
    const description = '移除后，该数字伙伴将不再绑定这个应用。'
    // The question is bound to the store's life, so an approval after the page was left removes
    // nothing.
    const question = { title: '移除应用', description, confirmLabel: '移除', signal: this.lifeSignal }
    if (!(await confirm({ ...question, intent: 'destructive' }))) return
    this.set(next => next.deletingAppCodes.add(appCode))
    try {
      await moveWorkspaceApp({ appCode, sourceWkpCode: this.wkpCode, targetWkpCode: '' })
      appToast.success(`已移除应用：${appName}`)
      await this.showChange(reloadPartners())
    } catch (error) {
      console.error('移除应用失败:', error)
      appToast.error(failureText(error, '移除应用失败'))
    } finally {
      // Runs after success and failure alike; otherwise the app would stay marked as being
      // removed.
      this.set(next => next.deletingAppCodes.delete(appCode))
    }
  }

  /** The context knows only what the cloud has listed. The change itself stands, also when that fails. */
  private async showChange(listed: Promise<void>) {
    try {
      await listed
    } catch (error) {
      console.error('刷新应用列表失败:', error)
      appToast.warning('更改已保存，但应用列表暂时没能刷新')
    }
    // Outside the try, so the context is refreshed even when the wait has failed.
    await this.partner.refreshContext()
  }

  async openAuthorization({ appCode }: AppItem) {
    if (appExecutionStore.isWorkspaceRunning(this.wkpCode)) {
      return appToast.warning('应用运行中，无法更新授权，请先停止运行中的应用')
    }
    this.set(next => next.authorizingAppCodes.add(appCode))
    const notice = appToast.loading('正在准备授权...', { id: 'auth' })
    try {
      const message = await openAuthorizationBrowser(appCode, this.wkpCode, await this.partner.findWorkspacePath())
      // Without the page, no dialog would ever close it.
      if (this.hasEnded) closeAuthorizationBrowser()
      else this.showAuthMessage(message)
    } catch (error) {
      appToast.error(failureText(error, '授权失败'))
    } finally {
      this.set(next => next.authorizingAppCodes.delete(appCode))
      // All preparations share the notice 'auth'. With two apps under way, the first to finish
      // leaves one code in the set and the notice stays; the second takes it away.
      if (this.state.authorizingAppCodes.size === 0) appToast.dismiss(notice)
    }
  }

  closeAuthorization() {
    // Null means that no browser is waiting. The message is cleared before closing, so a second
    // call, such as leaving after the dialog was closed, stops here.
    if (this.state.authMessage === null) return
    this.showAuthMessage(null)
    closeAuthorizationBrowser()
  }

  private showAuthMessage(message: string | null) {
    this.set(next => {
      next.authMessage = message
    })
  }

  async openRun({ appCode, appName }: AppItem) {
    // If app A opens with id 1 and app B with id 2 before A is prepared, A's answer finds id 2 in
    // the state and changes nothing.
    const modal = { id: ++this.openings, app: { appCode, appName }, loading: true, submitting: false }
    this.set(next => {
      next.runModal = modal
    })
    const { runParamsData, cloudFailure } = await prepareAppRunParams(this.wkpCode, modal.app)
    // Parameters are shown even when the cloud failed, since the preparation may still have found
    // some; the failure is reported afterwards.
    this.changeRunModal(modal, { loading: false, runParamsData })
    if (!cloudFailure) return
    console.error('获取运行参数失败:', cloudFailure)
    appToast.error('获取应用信息失败')
  }

  editRunParams(runParamsData: StructuredRunParams) {
    this.changeRunModal(this.state.runModal, { runParamsData })
  }

  async handleRunConfirm() {
    const modal = this.state.runModal
    // A second click while submitting must not queue the run twice, and an unprepared dialog has
    // no parameters to send yet.
    if (!modal || modal.loading || modal.submitting) return
    const { app, runParamsData } = modal
    this.changeRunModal(modal, { submitting: true })
    const findWorkspacePath = () => this.partner.findWorkspacePath()
    const outcome = await enqueueAppRun({ app, wkpCode: this.wkpCode, findWorkspacePath, runParamsData })
    if (!outcome.ok) {
      // The dialog stays open with its parameters, so that the user can try again.
      this.changeRunModal(modal, { submitting: false })
      return appToast.warning(outcome.message)
    }
    appToast.success(`已加入运行队列: ${app.appName}`)
    // The user may have closed this dialog and opened another while the run was being queued; that
    // one has a different id and must stay.
    if (this.state.runModal?.id === modal.id) this.resetRunModal()
  }

  resetRunModal() {
    this.set(next => {
      next.runModal = null
    })
  }

  /** Nothing happens when that dialog was closed meanwhile. */
  private changeRunModal(own: RunModal | null, change: Partial<RunModal>) {
    // The id is compared inside the update, against the dialog that is open at that moment, not
    // the one the caller remembers.
    this.set(({ runModal }) => {
      if (runModal && runModal.id === own?.id) Object.assign(runModal, change)
    })
  }
}
