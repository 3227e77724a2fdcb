import { pushes } from '../../../common/ipc/channels/pushes'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { onPush } from '../../shell/bridge/call'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { ensureDefaultDigitalHuman } from '../../shell/partner-creation/default-partner'
import { LiveStore } from '../../shell/stores/live-store'
import { type WorkspaceItem, workSpaceStore } from '../../shell/stores/workspace-store'
import { loadWorkspaceCardExtras, type WorkspaceCardExtras } from './card-details'
import { deleteInCloud, finishDeletedWorkspaceCleanup } from './delete-partner'

const ASKED_AT_ONCE = 4
const SLOT_CHECK_INTERVAL_MS = 15_000
/** By then the run has begun, and the schedule knows its next one. */
const AFTER_SLOT_MS = 10_000

interface PartnersState {
  loading: boolean
  /** Why the list could not be loaded. */
  error: string
  /** By the partner's code; of the cards that have been in view. */
  extras: Map<string, WorkspaceCardExtras>
  /** Partners that the cloud is deleting now. */
  deleting: Set<string>
  /** They stay hidden though a list that was on its way still names them. */
  deleted: Set<string>
}

/** What the list page knows beyond the partners themselves, which `workSpaceStore` has. */
export class PartnersStore extends LiveStore<PartnersState> {
  private readonly inView = new Set<string>()
  private readonly asked = new Set<string>()
  private asking = 0

  constructor() {
    super({ loading: true, error: '', extras: new Map(), deleting: new Set(), deleted: new Set() })
  }

  protected begin(life: AbortSignal) {
    this.asked.clear()
    void this.loadWorkspaces()
    const stopHearingTasks = aiBridge.onTaskUpdate(({ type, taskId }) => {
      if (type === 'complete') this.askAgain(({ runningPreviews }) => runningPreviews.some(({ id }) => id === taskId))
    })
    const stopHearingSchedules = onPush(pushes.scheduledTaskChanged, change =>
      this.askAgain((_extras, wkpCode) => wkpCode === change.wkpCode),
    )
    const slotCheck = setInterval(
      () => this.askAgain(({ nextRunIso = '' }) => Date.parse(nextRunIso) + AFTER_SLOT_MS < Date.now()),
      SLOT_CHECK_INTERVAL_MS,
    )
    life.addEventListener('abort', () => {
      stopHearingTasks()
      stopHearingSchedules()
      clearInterval(slotCheck)
    })
  }

  readonly loadWorkspaces = () => {
    this.set(next => {
      next.loading = true
      next.error = ''
    })
    const settle = (error: string) =>
      this.set(next => {
        next.loading = false
        next.error = error
      })
    return this.takeLatest(
      'list',
      listPartners(),
      () => settle(''),
      failure => {
        console.error('加载数字伙伴失败:', failure)
        const text = failureText(failure, '加载数字伙伴失败')
        // Without any card the page itself says it.
        if (workSpaceStore.state.workspaceItems.length > 0) appToast.error(text)
        settle(text)
      },
    )
  }

  /** A card came into view or left it. Its details cost five requests, so only visible cards ask. */
  setInView(wkpCode: string, inView: boolean) {
    if (inView) this.inView.add(wkpCode)
    else this.inView.delete(wkpCode)
    this.askForExtras()
  }

  /** For the cards that may show something that is over. */
  private askAgain(isOld: (extras: WorkspaceCardExtras, wkpCode: string) => boolean) {
    for (const [wkpCode, extras] of this.state.extras) if (isOld(extras, wkpCode)) this.asked.delete(wkpCode)
    this.askForExtras()
  }

  private askForExtras() {
    for (const wkpCode of this.inView) {
      if (this.asking >= ASKED_AT_ONCE) return
      if (this.asked.has(wkpCode)) continue
      this.asked.add(wkpCode)
      this.asking += 1
      const use = (extras: WorkspaceCardExtras) => this.set(next => void next.extras.set(wkpCode, extras))
      void this.takeLatest(wkpCode, loadWorkspaceCardExtras(wkpCode), use, console.error).finally(() => {
        this.asking -= 1
        this.askForExtras()
      })
    }
  }

  /** Done when the cloud has deleted the partner; the rest goes on, also when the page is left. */
  async deletePartner(partner: WorkspaceItem) {
    const { wkpCode } = partner
    const code = partner.code?.trim()
    if (!code) throw new Error('缺少数字人编码，无法删除数字伙伴')
    this.set(next => void next.deleting.add(wkpCode))
    try {
      await deleteInCloud(code)
      this.set(next => void next.deleted.add(wkpCode))
    } catch (error) {
      console.error('删除数字伙伴失败:', error)
      throw new Error(failureText(error, '删除数字伙伴失败'))
    } finally {
      this.set(next => void next.deleting.delete(wkpCode))
    }
    appToast.success('数字伙伴已删除')
    void finishDeletedWorkspaceCleanup(partner)
  }
}

async function listPartners() {
  await ensureDefaultDigitalHuman().catch(error => {
    console.error('初始化默认数字伙伴失败:', error)
    // The list itself has failed. A cloud that is silent would keep the user waiting as long again.
    if (workSpaceStore.state.errorMessage) throw error
  })
  await workSpaceStore.ensureFresh()
}
