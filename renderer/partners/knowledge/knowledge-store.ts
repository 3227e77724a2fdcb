/*
 * Keeps the state of one partner's knowledge page: profile, library, dialog, running work and the
 * open document. Changes go through `change`, which does the request, reads the library again and
 * then reports; dialogs wrap it in `submit`, deletions mark what they work on. A timer keeps
 * reading while files are copied or parsed. A document is edited in a session of its own, which is
 * made and dropped in `edit` and calls back to refresh the library.
 */
import { type PageProfile, partnerKnowledge, workspaceSession } from '../../../common/ipc/channels/partners'
import type {
  KnowledgeDocument,
  KnowledgeDocumentSummary,
  KnowledgeFolder,
  KnowledgeOverview,
  KnowledgeSourceRow,
} from '../../../common/knowledge/records'
import type { CloudParsingSettings } from '../../../common/partners/profile'
import { call } from '../../shell/bridge/call'
import { safeWorkspaceBridgeErrorMessage, safeWorkspaceKnowledgeErrorMessage } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { LiveStore } from '../../shell/stores/live-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import type { KnowledgeDocumentLayer } from './document/document-layer'
import { KnowledgeDocumentSession } from './document/document-session'
import { confirmKnowledgeCloudParsingUpload, importKnowledgeFiles, tellImportResult } from './import-files'
import { keepUnchanged } from './keep-unchanged'
import { type KnowledgeLogFields, logKnowledge, logKnowledgeFailure, tellFailure } from './knowledge-log'

/**
 * The pause after an answer, not a fixed beat: the next timer starts when the last reading has
 * ended.
 */
const KNOWLEDGE_POLL_INTERVAL_MS = 2000
const DIALOG_GONE_MS = 50

export type KnowledgeNaming =
  | { mode: 'create-folder' | 'create-document'; parentId: string | null }
  | { mode: 'rename-folder'; folder: KnowledgeFolder }

/** Without a source, the labels are those of the next import. */
export type KnowledgeDialog = KnowledgeNaming | { mode: 'labels'; source?: KnowledgeSourceRow } | { mode: 'settings' }

interface KnowledgeState {
  loading: boolean
  /** Why there is nothing to show. */
  error: string
  /**
   * Null until the first load succeeds; importFiles does nothing before that.
   */
  profile: PageProfile | null
  library: KnowledgeOverview | null
  /** Somebody picks files. The next ones can be picked as soon as the first of these are listed. */
  importing: boolean
  /** Folders and documents that are being deleted or fetched. */
  busyIds: Set<string>
  deletingSourceId?: string
  dialog?: KnowledgeDialog
  /** The open dialog's request runs. */
  saving: boolean
  /**
   * Names the document in `session`. The session is outside the state, so this field is what tells
   * the page about a change.
   */
  openDocumentId?: string
}

/** What a partner knows, and all that people do with it but writing. */
export class KnowledgeStore extends LiveStore<KnowledgeState> {
  /** The open document. It is a store of its own, so page and tree never see a key. */
  session?: KnowledgeDocumentSession
  /**
   * One timer at most: it is cleared before another is set.
   */
  private poll?: ReturnType<typeof setTimeout>
  /** Imports that still copy files. */
  private openImports = 0
  /**
   * Loaded on first need and kept. Both ways to a session load it first.
   */
  DocumentLayer?: typeof KnowledgeDocumentLayer
  /**
   * Set while a document is fetched. A click on another document meanwhile is dropped, not queued.
   */
  private isOpening = false

  constructor(private readonly wkpCode: string) {
    super({
      loading: true,
      error: '',
      profile: null,
      library: null,
      importing: false,
      busyIds: new Set(),
      saving: false,
    })
  }

  /**
   * When the store's life ends, the timer must go too, or it would go on reading for a page that
   * is gone.
   */
  protected begin(life: AbortSignal) {
    life.addEventListener('abort', () => {
      clearTimeout(this.poll)
      this.session?.end()
    })
    void this.load()
  }

  /**
   * Also the way to try again, as it clears the last error. Both answers are needed: if either
   * request fails, neither is shown.
   */
  readonly load = () => {
    this.update({ loading: true, error: '' })
    return this.take(
      Promise.all([
        call(workspaceSession.get, this.wkpCode),
        call(partnerKnowledge.listKnowledgeOverview, this.wkpCode),
      ]),
      ([profile, library]) => {
        this.update({ profile, loading: false })
        this.show(library)
      },
      failure => {
        logKnowledgeFailure('load', { wkpCode: this.wkpCode }, failure)
        const error = safeWorkspaceBridgeErrorMessage(failure, '当前无法加载知识库，请稍后重试')
        this.update({ loading: false, error })
      },
    )
  }

  /** Reads the library again, without a sign of work and without a word when it fails. */
  private readonly refresh = () =>
    this.takeLatest('library', call(partnerKnowledge.listKnowledgeOverview, this.wkpCode), this.show, failure => {
      // A failed reading must set the timer again, or one lost answer would end the polling while
      // files are still being parsed.
      logKnowledgeFailure('load', { wkpCode: this.wkpCode }, failure)
      this.pollWhileProcessing()
    })

  /**
   * Takes in a fresh library and decides from it whether to go on polling. Folders, documents and
   * sources that did not change keep their old objects.
   */
  private readonly show = (fresh: KnowledgeOverview) => {
    const old = this.state.library
    const library = {
      ...fresh,
      folders: keepUnchanged(old?.folders, fresh.folders),
      documents: keepUnchanged(old?.documents, fresh.documents),
      uploaded: { ...fresh.uploaded, sources: keepUnchanged(old?.uploaded.sources, fresh.uploaded.sources) },
    }
    // More sources than before means that the picked files have begun to arrive: from 0 to 1 ends
    // `importing`, though the copying goes on. With no growth the key is left out of the update,
    // so `importing` stays as it is.
    const hasNewFiles = fresh.uploaded.sources.length > (old?.uploaded.sources.length ?? 0)
    this.update({ library, ...(hasNewFiles && { importing: false }) })
    this.pollWhileProcessing()
  }

  private pollWhileProcessing() {
    clearTimeout(this.poll)
    const { sources = [] } = this.state.library?.uploaded ?? {}
    // Files still being copied may not be listed yet, so an open import is a reason to poll even
    // when no source is processing.
    if (this.openImports > 0 || sources.some(({ extractionStatus }) => extractionStatus === 'processing'))
      this.poll = setTimeout(this.refresh, KNOWLEDGE_POLL_INTERVAL_MS)
  }

  openDialog(dialog: KnowledgeDialog) {
    this.update({ dialog })
  }

  readonly closeDialog = () => this.update({ dialog: undefined })

  /**
   * Runs one import from the question to the toast. Several can overlap, which is why they are
   * counted and not just flagged.
   */
  async importFiles(labels: string[]) {
    const { wkpCode } = this
    const { profile } = this.state
    // Closed before the cloud question, so that the two dialogs do not stand over each other.
    this.closeDialog()
    if (!profile) return
    const { enabled, provider } = profile.knowledgeSettings.cloudParsing
    // Asked before anything is marked as running, so a refusal has nothing to undo.
    if (enabled && !(await confirmKnowledgeCloudParsingUpload(provider))) return
    const partner = workSpaceStore.state.workspaceItems.find(item => item.wkpCode === wkpCode)
    // The first name that is not empty wins: the partner's, then the role's title, then a general
    // word.
    const topic = partner?.wkpName || profile.digitalHumanRoleProfile?.title || '知识库'
    this.update({ importing: true })
    // Must come before the call below, which sets no timer when there are no open imports and
    // nothing is processing.
    this.openImports += 1
    this.pollWhileProcessing()
    logKnowledge('import-start', { wkpCode, cloudParsingEnabled: enabled, cloudParsingProvider: provider })
    try {
      const result = await importKnowledgeFiles(wkpCode, topic, labels)
      const counts = { importedCount: result.imported.length, failedCount: result.failed.length }
      // Nothing imported and nothing failed, as when no file was picked: no toast, but `finally`
      // still runs.
      if (counts.importedCount + counts.failedCount === 0) return
      // Awaited, so that the list is up to date when the toast speaks of it. This import still
      // counts as open here, so one more poll follows, and that one decides whether to go on.
      await this.refresh()
      logKnowledge('import-complete', { wkpCode, ...counts })
      tellImportResult(result)
    } catch (failure) {
      logKnowledgeFailure('import', { wkpCode }, failure)
      appToast.error(safeWorkspaceKnowledgeErrorMessage(failure))
    } finally {
      this.openImports -= 1
      this.update({ importing: false })
    }
  }

  saveLabels(sourceId: string, labels: string[]) {
    return this.submit('metadata-update', { sourceId }, '当前无法保存知识标签，请稍后重试', async () => {
      await call(partnerKnowledge.updateKnowledgeSourceMetadata, this.wkpCode, sourceId, { labels })
      return '知识标签已保存'
    })
  }

  saveSettings(cloudParsing: CloudParsingSettings) {
    // For the log: whether an endpoint is set, not the endpoint itself.
    const fields = {
      cloudParsingEnabled: cloudParsing.enabled,
      cloudParsingProvider: cloudParsing.provider,
      hasCloudParsingEndpoint: cloudParsing.endpoint !== '',
    }
    return this.submit('settings-save', fields, '当前无法保存知识库设置，请稍后重试', async () => {
      // The answer replaces the whole profile, from which the next import reads whether to ask
      // about cloud parsing.
      this.update({ profile: await call(workspaceSession.setKnowledgeSettings, this.wkpCode, { cloudParsing }) })
      return '知识库设置已保存'
    })
  }

  async saveName(naming: KnowledgeNaming, name: string) {
    const { wkpCode } = this
    // Filled inside the work below. It stays undefined for folders and after a failure, and then
    // no editor opens.
    let created: KnowledgeDocument | undefined
    await this.submit('authored-create', { mode: naming.mode }, '当前无法修改知识库，请稍后重试', async () => {
      if (naming.mode === 'rename-folder') {
        await call(partnerKnowledge.updateKnowledgeFolder, wkpCode, naming.folder.id, { name })
        return '文件夹已重命名'
      }
      if (naming.mode === 'create-folder') {
        await call(partnerKnowledge.createKnowledgeFolder, wkpCode, { name, parentId: naming.parentId })
        return '文件夹已创建'
      }
      // Before the create request on purpose: if the editor's code cannot be loaded, no document
      // has been made yet.
      await this.loadDocumentLayer()
      created = await call(partnerKnowledge.createKnowledgeDocument, wkpCode, {
        title: name,
        folderId: naming.parentId,
      })
      return '文件已创建'
    })
    // Only when the dialog is gone and has given the focus back: two modal layers would fight for it.
    const document = created
    if (document) setTimeout(() => this.edit(document), DIALOG_GONE_MS)
  }

  async openDocument(documentId: string) {
    // Covers the whole store, not one id, so two quick clicks cannot race to set the session.
    if (this.isOpening) return
    this.isOpening = true
    const fetchDocument = () => call(partnerKnowledge.getKnowledgeDocument, this.wkpCode, documentId)
    await this.whileBusy(documentId, () =>
      this.take(this.loadDocumentLayer().then(fetchDocument), this.edit, failure => {
        logKnowledgeFailure('authored-open', { wkpCode: this.wkpCode, documentId }, failure)
        tellFailure(failure, '当前无法打开知识库文档，请稍后重试')
      }),
    )
    this.isOpening = false
  }

  /** Before a document shows: a frame without its editor would take the first keys into the title. */
  private async loadDocumentLayer() {
    // Does nothing after the first success. A failed load leaves the field empty, so the next call
    // goes through the import again.
    this.DocumentLayer ??= (await import('./document/document-layer')).KnowledgeDocumentLayer
  }

  /**
   * The one place where the session changes. It is set before the update, so whoever reacts to the
   * new id finds the matching session. Without a document it clears both.
   */
  private readonly edit = (document?: KnowledgeDocument) => {
    this.session = document && new KnowledgeDocumentSession(this.wkpCode, document, this.refresh)
    this.update({ openDocumentId: document?.id })
  }

  readonly closeDocument = async () => {
    // The document stays open if the session declines to close; with no session there is nothing
    // to do.
    if (!(await this.session?.close())) return
    this.edit(undefined)
    // A document that could not be saved may be gone.
    void this.refresh()
  }

  deleteFolder({ id, name }: KnowledgeFolder) {
    return this.whileBusy(id, () =>
      this.change('authored-folder-delete', { folderId: id }, '当前无法删除知识库文件夹，请稍后重试', async () => {
        await call(partnerKnowledge.deleteKnowledgeFolder, this.wkpCode, id)
        return `已删除文件夹：${name}`
      }),
    )
  }

  deleteDocument({ id, title }: KnowledgeDocumentSummary) {
    return this.whileBusy(id, () =>
      this.change('authored-delete', { documentId: id }, '当前无法删除知识库文档，请稍后重试', async () => {
        await call(partnerKnowledge.deleteKnowledgeDocument, this.wkpCode, id)
        // The open document no longer exists, so its editor goes at once, without the `close()`
        // that closeDocument waits for.
        if (this.state.openDocumentId === id) this.edit(undefined)
        return `已删除文档：${title}`
      }),
    )
  }

  async deleteSource({ id, title }: KnowledgeSourceRow) {
    this.update({ deletingSourceId: id })
    // Shared with `change`, which copies it only when it logs. The counts added below therefore
    // appear in the log of a success, while a failed request logs the id alone.
    const fields: KnowledgeLogFields = { sourceId: id }
    await this.change('delete', fields, '当前无法删除本地知识，请稍后重试', async () => {
      const { removedPaths, missingPaths } = await call(partnerKnowledge.deleteKnowledgeSource, this.wkpCode, id)
      Object.assign(fields, { removedCount: removedPaths.length, missingCount: missingPaths.length })
      return `已删除本地知识：${title}`
    })
    this.update({ deletingSourceId: undefined })
  }

  /** The change of the open dialog, which stays with what was typed when it fails. */
  private async submit(...change: Parameters<KnowledgeStore['change']>) {
    this.update({ saving: true })
    // On success the dialog closes before `saving` ends, so its form does not become usable again
    // in between.
    if (await this.change(...change)) this.closeDialog()
    this.update({ saving: false })
  }

  /** `work` answers with the notice of its success, which comes when the library shows it. */
  private async change(event: string, fields: KnowledgeLogFields, fallback: string, work: () => Promise<string>) {
    // Failures end here as a log line, a toast and `false`. Callers therefore need no catch, and
    // `submit` reads the result to decide whether to close the dialog.
    try {
      const notice = await work()
      // Read before the notice, so that the toast does not run ahead of the list.
      await this.refresh()
      logKnowledge(event, { wkpCode: this.wkpCode, ...fields })
      appToast.success(notice)
      return true
    } catch (failure) {
      logKnowledgeFailure(event, { wkpCode: this.wkpCode, ...fields }, failure)
      tellFailure(failure, fallback)
      return false
    }
  }

  /**
   * Marks the id for as long as `work` runs. `work` must not reject, as the mark is taken away
   * only after it returns; the callers here pass work that handles its own failures.
   */
  private async whileBusy(id: string, work: () => Promise<unknown>) {
    // `void` keeps the Set that `add` returns from becoming the callback's result.
    this.set(next => void next.busyIds.add(id))
    await work()
    this.set(next => void next.busyIds.delete(id))
  }

  /**
   * Merges the given keys and leaves the others alone. A key given as undefined is still copied,
   * and that is how `dialog` and `openDocumentId` are cleared.
   */
  private update(part: Partial<KnowledgeState>) {
    this.set(next => void Object.assign(next, part))
  }
}
