import { useEffect } from 'react'
import { useBlocker } from 'react-router'
import { utility } from '../../../common/ipc/channels/system'
import { call } from '../../shell/bridge/call'
import { confirm } from '../../shell/feedback/confirm-requests'
import { draftKeyOf } from '../../shell/flow-drafts'
import { parseDocument } from './app-roads'
import { previewTaskDocument } from './build-document'
import { flowStore } from './flow-store'
import { taskStore } from './task-store'

/** Shorter than the time that an expired login leaves before the program starts anew. */
const DRAFT_DELAY = 3000

/** Watches over the open app from the moment it is loaded, so that work on it isn't lost by accident. */
export class UnsavedChanges {
  private saved = currentWork()
  private readonly draftKey: string
  private timer?: ReturnType<typeof setTimeout>
  /** Rises whenever a draft that is being sealed has become pointless. */
  private revision = 0
  private readonly visit = new AbortController()
  private unsubscribe: (() => void)[] = []

  constructor(private readonly newAppId: string | null = null) {
    this.draftKey = draftKeyOf({ appCode: taskStore.state.appInfo.appCode, newAppId })
  }

  hasUnsavedChanges(): boolean {
    return documentText(currentWork(), ANY_TIME) !== documentText(this.saved, ANY_TIME)
  }

  /** Offers what an earlier visit left behind, and from then on keeps a draft. */
  async start() {
    await this.offerDraft()
    if (this.visit.signal.aborted) return
    let { nodeList } = flowStore.state
    this.unsubscribe = [
      taskStore.subscribe(() => this.scheduleDraft()),
      flowStore.subscribe(() => {
        if (nodeList !== flowStore.state.nodeList) this.scheduleDraft()
        nodeList = flowStore.state.nodeList
      }),
    ]
  }

  stop() {
    this.visit.abort()
    clearTimeout(this.timer)
    for (const end of this.unsubscribe) end()
  }

  /** The work as it stands has been saved, or given up. */
  settle() {
    this.saved = currentWork()
    this.removeDraft()
  }

  private scheduleDraft() {
    clearTimeout(this.timer)
    this.timer = setTimeout(
      () => this.writeDraft().catch(error => console.error('Write flow draft error:', error)),
      DRAFT_DELAY,
    )
  }

  private async writeDraft() {
    if (!this.hasUnsavedChanges()) return this.removeDraft()
    const revision = ++this.revision
    // A flow holds what its steps type, passwords too.
    const sealed = await call(utility.encrypt, documentText(currentWork(), new Date()))
    if (revision === this.revision) localStorage.setItem(this.draftKey, sealed)
  }

  private removeDraft() {
    this.revision += 1
    localStorage.removeItem(this.draftKey)
  }

  private async offerDraft() {
    const sealed = localStorage.getItem(this.draftKey)
    if (!sealed) return
    try {
      const draft = parseDocument(await call(utility.decrypt, sealed))
      if (this.visit.signal.aborted) return
      // A new app is nowhere else: whoever opens it by its id goes on with it.
      const wanted = this.newAppId !== null || (await this.askForDraft(draft.name))
      if (this.visit.signal.aborted) return
      if (!wanted) return this.removeDraft()
      // What was released would win over the draft's own run configuration.
      taskStore.loadTask(draft, { ...taskStore.state.appInfo, name: draft.name ?? '', runParams: '' })
    } catch (error) {
      console.error('Read flow draft error:', error)
    }
  }

  private askForDraft(name?: string): Promise<boolean> {
    return confirm({
      title: '恢复未保存的修改？',
      description: `上次编辑${name ? `“${name}”` : '流程'}时，有修改还没有保存。`,
      confirmLabel: '恢复',
      cancelLabel: '丢弃',
      mustAnswer: true,
      signal: this.visit.signal,
    })
  }
}

/** The stores' states never change in place, so keeping them costs nothing. */
const currentWork = () => ({ nodeList: flowStore.state.nodeList, task: taskStore.state })

const ANY_TIME = new Date(0)

const documentText = ({ nodeList, task }: ReturnType<typeof currentWork>, now: Date) =>
  JSON.stringify(previewTaskDocument(nodeList, task, now))

/** Asks before the page is left with changes, whichever way it is left. */
export function useLeaveQuestion(changes: UnsavedChanges | undefined) {
  const blocker = useBlocker(() => changes?.hasUnsavedChanges() ?? false)
  const { state, proceed, reset } = blocker
  // biome-ignore lint/correctness/useExhaustiveDependencies: one question each time that leaving is held up.
  useEffect(() => {
    if (state !== 'blocked') return
    // A save that ends meanwhile leaves the page by itself.
    const question = new AbortController()
    void confirm({
      title: '放弃未保存的修改？',
      description: '离开后，这次对流程的修改将会丢失。',
      confirmLabel: '放弃修改',
      cancelLabel: '继续编辑',
      intent: 'destructive',
      signal: question.signal,
    }).then(leave => {
      if (question.signal.aborted) return
      if (!leave) return reset()
      changes?.settle()
      proceed()
    })
    return () => question.abort()
  }, [state])
}
