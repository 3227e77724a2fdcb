import { errorText } from '../../../../common/error-text'
import { partnerKnowledge } from '../../../../common/ipc/channels/partners'
import type { KnowledgeDocument, KnowledgeDocumentPatch } from '../../../../common/knowledge/records'
import { call } from '../../../shell/bridge/call'
import { confirm } from '../../../shell/feedback/confirm'
import { appToast } from '../../../shell/feedback/toast'
import { PageStore } from '../../../shell/stores/page-store'
import { logKnowledgeFailure, tellFailure } from '../knowledge-log'
import {
  type EditorSnapshot,
  type KnowledgeDocumentDetails,
  type KnowledgeDocumentDraft,
  knowledgeDocumentDraftSignature,
  normalizeKnowledgeDocumentDraft,
} from './document-draft'

/** From the first unsaved change: the most that a crash costs. */
const AUTOSAVE_MS = 30_000
/** Writing down a long text takes longer than a key may. */
const READ_INTERVAL_MS = 300
const CHANGED_ELSEWHERE = '文档已在别处修改'

export type KnowledgeDocumentSaveStatus = 'saved' | 'dirty' | 'saving' | 'error'

interface DocumentState {
  /** As it was last fetched or stored. */
  document: KnowledgeDocument
  draft: KnowledgeDocumentDraft
  saveStatus: KnowledgeDocumentSaveStatus
  lastSavedAt: string
  syncing: boolean
  closing: boolean
}

interface SaveOptions {
  /** Also when nothing has changed. */
  force?: boolean
  /** Nobody will try again later, so the question about overwriting is put even if it was declined before. */
  decisive?: boolean
  /** A failure is told in a toast, not only by the save mark. */
  loud?: boolean
}

/** One open document. It lives until its last save has ended, also when its page is gone by then. */
export class KnowledgeDocumentSession extends PageStore<DocumentState> {
  private savedSignature: string
  private unread?: () => EditorSnapshot
  private readTimer?: ReturnType<typeof setTimeout>
  private saveTimer?: ReturnType<typeof setTimeout>
  /** The last of the saves that run or wait. */
  private request?: Promise<boolean>
  private overwriteDeclined = false
  private ended = false

  constructor(
    private readonly wkpCode: string,
    document: KnowledgeDocument,
    private readonly onStored: () => unknown,
  ) {
    const draft = normalizeKnowledgeDocumentDraft(document)
    super({ document, draft, saveStatus: 'saved', lastSavedAt: document.updatedAt, syncing: false, closing: false })
    this.savedSignature = knowledgeDocumentDraftSignature(draft)
  }

  change(part: Partial<KnowledgeDocumentDetails>) {
    this.set(next => void Object.assign(next.draft, part))
    this.mark(this.isUnsaved())
  }

  /** `read` has to work after the editor is gone, too. */
  readonly contentChanged = (read: () => EditorSnapshot) => {
    this.unread = read
    this.mark(true)
    this.readTimer ??= setTimeout(() => this.mark(this.isUnsaved()), READ_INTERVAL_MS)
  }

  /** One request at a time: a later call waits, then sends what is new, or nothing. The first goes out at once. */
  save(options: SaveOptions = {}): Promise<boolean> {
    const send = () => this.send(options)
    const request = (this.request ? this.request.then(send) : send()).finally(() => {
      if (this.request === request) this.request = undefined
    })
    this.request = request
    return request
  }

  /** Lets the partner know the document as it is now. */
  async sync() {
    if (this.state.syncing || this.state.closing) return
    this.update({ syncing: true })
    try {
      if (!(await this.save({ force: true, decisive: true, loud: true }))) return
      const { id, updatedAt } = this.state.document
      const document = await call(partnerKnowledge.syncKnowledgeDocument, this.wkpCode, id, {
        baseUpdatedAt: updatedAt,
      })
      this.update({ document, lastSavedAt: document.updatedAt })
      await this.onStored()
      appToast.success('已同步到知识库，AI 问答现在可以检索到这份文档')
    } catch (failure) {
      this.logFailure('authored-sync', failure)
      tellFailure(failure, '当前无法同步知识库，请稍后重试')
      await this.catchUp()
    } finally {
      this.update({ syncing: false })
    }
  }

  /** False: the text is not saved, and the editor stays open. */
  async close(): Promise<boolean> {
    if (this.state.syncing || this.state.closing) return false
    this.update({ closing: true })
    const wasUnsaved = this.isUnsaved()
    const isSaved = await this.save({ decisive: true, loud: true })
    if (isSaved && wasUnsaved) appToast.success('文档已保存')
    const isClosed =
      isSaved ||
      (await confirm({
        title: '文档未能保存，放弃修改并关闭？',
        confirmLabel: '放弃修改',
        cancelLabel: '继续编辑',
        intent: 'destructive',
      }))
    if (isClosed) this.stopTimer()
    else this.update({ closing: false })
    return isClosed
  }

  /** The window is hidden, or about to close. */
  readonly leave = () => void this.save({ loud: true })

  /** The page is gone: this is the last save. */
  end() {
    this.ended = true
    if (!this.state.closing) void this.save({ decisive: true, loud: true })
  }

  private async send({ force, decisive, loud }: SaveOptions): Promise<boolean> {
    this.stopTimer()
    if (!this.isUnsaved() && !force) {
      this.update({ saveStatus: 'saved' })
      return true
    }
    const sent = normalizeKnowledgeDocumentDraft(this.state.draft)
    // The mark of a failure stays until a save has succeeded.
    if (this.state.saveStatus !== 'error') this.update({ saveStatus: 'saving' })
    try {
      this.accept(sent, await this.store(sent, decisive))
      void this.onStored()
      return true
    } catch (failure) {
      this.logFailure('authored-save', failure)
      this.update({ saveStatus: 'error' })
      this.mark(true)
      if (loud) tellFailure(failure, '当前无法保存文档，请稍后重试')
      return false
    }
  }

  private async store(draft: KnowledgeDocumentDraft, decisive = false): Promise<KnowledgeDocument> {
    const { id, updatedAt } = this.state.document
    const put = (patch: KnowledgeDocumentPatch) => call(partnerKnowledge.saveKnowledgeDocument, this.wkpCode, id, patch)
    try {
      return await put({ ...draft, baseUpdatedAt: updatedAt })
    } catch (failure) {
      if (!errorText(failure).includes(CHANGED_ELSEWHERE) || (this.overwriteDeclined && !decisive)) throw failure
      this.overwriteDeclined = !(await confirm({
        title: CHANGED_ELSEWHERE,
        description: '要用这里的内容覆盖别处的修改吗？',
        confirmLabel: '覆盖',
        intent: 'destructive',
      }))
      if (this.overwriteDeclined) throw failure
      return put(draft)
    }
  }

  /** Where the main process has changed title, folder or labels, that shows; but never over what was typed since. */
  private accept(sent: KnowledgeDocumentDraft, document: KnowledgeDocument) {
    const stored = { title: document.title, folderId: document.folderId, labels: document.labels }
    const current = normalizeKnowledgeDocumentDraft(this.state.draft)
    const isSame = (left: unknown, right: unknown) => JSON.stringify(left) === JSON.stringify(right)
    this.savedSignature = knowledgeDocumentDraftSignature({ ...sent, ...stored })
    this.set(next => {
      for (const field of ['title', 'folderId', 'labels'] as const) {
        if (isSame(current[field], sent[field]) && !isSame(stored[field], sent[field]))
          Object.assign(next.draft, { [field]: stored[field] })
      }
    })
    this.update({ document, lastSavedAt: document.updatedAt, saveStatus: 'saved' })
    this.mark(this.isUnsaved())
  }

  /** A synchronisation that failed half-way has moved the document's time on; that is nobody else's change. */
  private async catchUp() {
    const { id } = this.state.document
    const document = await call(partnerKnowledge.getKnowledgeDocument, this.wkpCode, id).catch(() => undefined)
    if (document && knowledgeDocumentDraftSignature(document) === this.savedSignature) this.update({ document })
  }

  /** Takes the editor's latest text into the draft first. */
  private isUnsaved(): boolean {
    clearTimeout(this.readTimer)
    this.readTimer = undefined
    if (this.unread) this.update({ draft: { ...this.state.draft, ...this.unread() } })
    this.unread = undefined
    return knowledgeDocumentDraftSignature(this.state.draft) !== this.savedSignature
  }

  private mark(isUnsaved: boolean) {
    const { saveStatus } = this.state
    if (saveStatus === 'saved' || saveStatus === 'dirty') this.update({ saveStatus: isUnsaved ? 'dirty' : 'saved' })
    if (isUnsaved && !this.ended) this.saveTimer ??= setTimeout(() => void this.save(), AUTOSAVE_MS)
  }

  private stopTimer() {
    clearTimeout(this.saveTimer)
    this.saveTimer = undefined
  }

  private logFailure(event: string, failure: unknown) {
    logKnowledgeFailure(event, { wkpCode: this.wkpCode, documentId: this.state.document.id }, failure)
  }

  private update(part: Partial<DocumentState>) {
    this.set(next => void Object.assign(next, part))
  }
}
