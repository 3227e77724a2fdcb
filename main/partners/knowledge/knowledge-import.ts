/*
 * Copies picked files into a partner's uploads and makes knowledge sources of them, either while
 * the caller waits or later through a queue. A file is first looked up by the hash of its content,
 * and a usable source is taken again instead of being read twice. In the background a task record
 * and a placeholder are written before the import is scheduled, and from there BackgroundImport
 * goes on with callbacks made here. Records that a shutdown left unfinished are marked as failed
 * at the next start, not resumed. Both ways use the same extraction and refresh the partner's
 * index.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rm, stat } from 'node:fs/promises'
import { join, parse, resolve } from 'node:path'
import { errorText } from '../../../common/error-text'
import type {
  KnowledgeImportItem,
  KnowledgeImportOptions,
  KnowledgeImportResult,
  KnowledgeLabelling,
  KnowledgeSourceSummary,
} from '../../../common/knowledge/records'
import type { CloudParsingSettings } from '../../../common/partners/profile'
import {
  DEFAULT_RUNTIME_PYTHON_ENV_ID,
  type RuntimePythonEnvironmentService,
} from '../../environments/python-environment'
import { stableHash } from '../../knowledge/base/identifiers'
import { isMissing, RELATIVE_PATHS } from '../../knowledge/base/layout'
import { givenLabelling, normalizeLabelling } from '../../knowledge/base/metadata'
import { createKnowledgeCloudParser, isCloudParsingOn } from '../../knowledge/cloud-parser'
import { hasMineruPreciseAccess } from '../../knowledge/cloud-parsing-settings'
import { knowledgeExtractionService } from '../../knowledge/file-extraction'
import {
  assertKnowledgeImportFileAllowed,
  createKnowledgeImportTaskId,
  extractedIngestInput,
  hashKnowledgeImportFile,
  type KnowledgeImportTask,
  type KnowledgeUpload,
  knowledgeImportItemOf,
  pendingIngestInput,
  pendingSourceIdOf,
  pipelineState,
  sanitizeLocalFileName,
} from '../../knowledge/import-steps'
import { callKnowledgeThread, ingestKnowledgeSource, inKnowledgeLine } from '../../knowledge/knowledge-base'
import {
  detectMediaType,
  isMineruPreciseRequiredFile,
  supportsCloudExtractionFallback,
} from '../../knowledge/media-type'
import { log } from '../../logging/product-log'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { copyFileDurably } from '../../store/file-assets/durable-files'
import { BackgroundImport, type ParserWrapper } from './background-import'
import { ImportQueue } from './import-queue'
import {
  listWorkspacesWithKnowledge,
  readUnfinishedImportTasks,
  upsertKnowledgeImportTask,
  writeKnowledgeAudit,
} from './import-task-rows'
import type { KnowledgeIndex } from './knowledge-index'
import type { KnowledgePartner, KnowledgePartners } from './knowledge-partner'
import { rereadDocuments } from './reread-documents'

/** Many files, or a large one, are listed before the last of them is there. */
const LISTED_AFTER_MS = 1_000
const INTERRUPTED = '导入被中断，请重新导入。'

export type PythonEnvironments = Pick<RuntimePythonEnvironmentService, 'defaultRef' | 'readHealth'>

/** What the files of one call have in common. */
interface Batch {
  id: string
  partner: KnowledgePartner
  cloudParsing: CloudParsingSettings
  topic: string
  /**
   * Holds what this call gave and nothing else, so that labels of a known source aren't lost when
   * a file is imported again.
   */
  labelling: Partial<KnowledgeLabelling>
  background: boolean
}

/** Brings files from the user's disk into a partner's knowledge base. */
export class KnowledgeImport {
  private readonly queue = new ImportQueue<BackgroundImport>()

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly partners: KnowledgePartners,
    private readonly index: KnowledgeIndex,
    private readonly python: PythonEnvironments,
  ) {}

  /** A file that fails doesn't stop the others. */
  async importKnowledgeFiles(
    wkpCode: string,
    sourcePaths: readonly string[],
    options: KnowledgeImportOptions = {},
  ): Promise<KnowledgeImportResult> {
    const partner = this.partners.find(wkpCode)
    const { knowledgeSettings, digitalHumanRoleProfile: role } = this.partners.profileOf(wkpCode)
    // A topic of blanks counts as none: then the title of the role is taken, and without that the
    // fixed default.
    const batch: Batch = {
      id: `kib_${stableHash(wkpCode, new Date().toISOString(), randomUUID())}`,
      partner,
      cloudParsing: knowledgeSettings.cloudParsing,
      topic: options.topic?.trim() || role?.title?.trim() || '职业知识',
      labelling: givenLabelling(options),
      background: options.background === true,
    }
    // The copies are first written into this folder, so it must exist before the first file.
    await mkdir(join(partner.root, RELATIVE_PATHS.uploads), { recursive: true })
    const { background } = batch
    const { enabled: cloudParsingEnabled, provider } = batch.cloudParsing
    const fileCount = sourcePaths.length
    log.info('[digital-human:knowledge] import-start', {
      wkpCode,
      fileCount,
      background,
      cloudParsingEnabled,
      provider,
    })
    this.checkPython(wkpCode, background ? 'background_import_scheduled' : 'sync_import')

    const result: KnowledgeImportResult = { imported: [], failed: [] }
    let listedAt = Date.now()
    // Blank paths are skipped without a failure, though fileCount in the log includes them. The
    // files go one after the other, so the lookup for one sees what the earlier ones have left.
    for (const sourcePath of sourcePaths.map(path => path.trim()).filter(Boolean)) {
      try {
        result.imported.push(await this.importFile(batch, resolve(sourcePath)))
      } catch (error) {
        result.failed.push({ sourcePath, message: errorText(error) })
      }
      // Measured after each file and counted anew after a refresh. With files of 400 ms each, the
      // third brings it to 1200 ms and causes a refresh; what follows is shown by the next one or
      // by the last.
      if (Date.now() - listedAt > LISTED_AFTER_MS) {
        // Should it fail, the last one says so, and no file is left out for it.
        await this.index.refresh(partner).catch(() => {})
        listedAt = Date.now()
      }
    }
    const counts = { wkpCode, importedCount: result.imported.length, failedCount: result.failed.length }
    log.info('[workspace-session] professional knowledge files imported', counts)
    log.info('[digital-human:knowledge] import-complete', { ...counts, background })
    // A file whose source was already known counts as imported too.
    if (result.imported.length > 0) this.partners.admitKnowledgeSource(wkpCode)
    await this.index.refresh(partner)
    return result
  }

  /** For a source that was deleted. */
  cancel(wkpCode: string, sourceId: string): void {
    // The task id is worked out as in register, so the source id is enough to find it. The queue
    // aborts the import before the failure is recorded, and run then writes nothing more. If no
    // such import waits or runs, nothing is recorded.
    this.queue.cancel(createKnowledgeImportTaskId(wkpCode, sourceId))?.recordFailure('导入已取消。')
  }

  /** What is left unfinished is found at the next start. */
  stop(): void {
    this.queue.stop()
  }

  /** For the start. Without such imports it reads no knowledge file. */
  async failInterruptedImports(): Promise<void> {
    const tasks = readUnfinishedImportTasks(this.database)
    // Goes partner by partner, so that several interrupted imports of one partner need a single
    // refresh.
    for (const wkpCode of new Set(tasks.map(task => task.wkpCode))) {
      const partner = this.partners.find(wkpCode)
      const { cloudParsing } = this.partners.profileOf(wkpCode).knowledgeSettings
      for (const task of tasks.filter(task => task.wkpCode === wkpCode)) {
        // The object is made just for its fail method and is never put into the queue.
        await this.backgroundImportOf({ partner, cloudParsing }, task).fail(INTERRUPTED)
      }
      await this.index.refresh(partner)
    }
  }

  /** For a while after the start, beside all else. */
  async rereadDocuments(): Promise<void> {
    for (const id of listWorkspacesWithKnowledge(this.database)) {
      const partner = this.partners.find(id)
      // Calls the imported function of the same name, not this method. The index is refreshed only
      // for a partner where that function reports true, and the queue's signal lets it end when
      // the program quits.
      if (await rereadDocuments(partner, this.queue.signal)) await this.index.refresh(partner)
    }
  }

  private async importFile(batch: Batch, path: string): Promise<KnowledgeImportItem> {
    const { partner, cloudParsing, topic, labelling } = batch
    const { root } = partner
    // Once the queue is stopped, the remaining files of a running call fail here before anything
    // is copied.
    this.queue.signal.throwIfAborted()
    const stats = await stat(path).catch(error => {
      throw isMissing(error) ? new Error('文件已被移动或删除', { cause: error }) : error
    })
    if (!stats.isFile()) throw new Error('只能导入文件，不能导入文件夹')
    assertKnowledgeImportFileAllowed(path, cloudParsing)
    // The hash depends on the content, so a file that was renamed or moved is still recognized.
    const originalFileHash = await hashKnowledgeImportFile(path)
    const known = await callKnowledgeThread('findReusableKnowledgeSourceByOriginalFileHash', root, originalFileHash)
    // The reason of a reference may have told the user to set up the parser and import again.
    const mayGetText = isCloudParsingOn(cloudParsing) && supportsCloudExtractionFallback(detectMediaType(path))
    const isBeingRead = known?.extractionStatus === 'processing'
    // A known source is replaced if its extraction failed, or if it can't be queried although the
    // cloud parser might now get its text. One that is still being read isn't queryable yet
    // either, but is kept, since its import is under way. Without a known source the value may be
    // true as well, which is why the next line asks for known first.
    const isUseless = known?.extractionStatus === 'failed' || (mayGetText && !known?.queryable && !isBeingRead)
    if (known && !isUseless) return knowledgeImportItemOf(path, await this.reuse(batch, known))

    const { uploadedPath, size } = await copyIntoUploads(root, path, known)
    const { name: title } = parse(uploadedPath)
    // Labels of the replaced source are kept unless this call gives others, because the later
    // spread wins.
    const upload = { uploadedPath, originalFileHash, topic, title, ...normalizeLabelling({ ...known, ...labelling }) }
    if (batch.background) return this.register(batch, path, upload, size)
    // There is no placeholder here, so a random id stands for the source in the parser and its
    // audit events. The signal is the one for quitting, because a single file of a waiting call
    // can't be cancelled.
    const extraction = await this.extract(batch, uploadedPath, randomUUID(), this.queue.signal)
    const { source } = await ingestKnowledgeSource(root, extractedIngestInput(upload, extraction))
    return knowledgeImportItemOf(path, source)
  }

  private async reuse({ partner, labelling }: Batch, known: KnowledgeSourceSummary): Promise<KnowledgeSourceSummary> {
    // Without new labels the source is returned at once, with no wait for other work on this
    // knowledge base.
    if (Object.keys(labelling).length === 0) return known
    return inKnowledgeLine(partner.root, root =>
      callKnowledgeThread('updateKnowledgeSourceMetadata', root, known.id, labelling),
    )
  }

  private async register(batch: Batch, path: string, upload: KnowledgeUpload, size: number) {
    const { wkpCode, workspaceId, root } = batch.partner
    // Known before the placeholder is stored, so the record can name it. It has to be the
    // placeholder's own id, since the later steps find it by the sourceId of the task.
    const sourceId = pendingSourceIdOf(upload.uploadedPath, size)
    const cloudParserEnabled = isCloudParsingOn(batch.cloudParsing)
    const now = new Date().toISOString()
    const task: KnowledgeImportTask = {
      taskId: createKnowledgeImportTaskId(wkpCode, sourceId),
      batchId: batch.id,
      wkpCode,
      workspaceRootHash: stableHash(root),
      sourceId,
      status: 'pending',
      stage: 'registered',
      originalSourcePath: path,
      ...upload,
      cloudParserEnabled,
      ...(cloudParserEnabled && { cloudParsingProvider: batch.cloudParsing.provider }),
      createdAt: now,
      updatedAt: now,
    }
    // Saved before the placeholder: if the program ends between the two, the next start still
    // finds an unfinished record.
    upsertKnowledgeImportTask(this.database, workspaceId, task)
    const backgroundImport = this.backgroundImportOf(batch, task)
    try {
      const { source } = await ingestKnowledgeSource(root, pendingIngestInput(upload))
      backgroundImport.logStep('info', 'registered', pipelineState('uploaded'))
      // Only after the placeholder is stored, because the run changes its state and fails if it
      // isn't there.
      this.queue.schedule(task.taskId, backgroundImport)
      backgroundImport.logStep('info', 'scheduled')
      return knowledgeImportItemOf(path, source)
    } catch (error) {
      // Record and placeholder are marked first. The error then goes on, so that the file appears
      // among the failed ones of the result.
      await backgroundImport.fail(errorText(error))
      throw error
    }
  }

  private backgroundImportOf(batch: Pick<Batch, 'partner' | 'cloudParsing'>, task: KnowledgeImportTask) {
    const { partner } = batch
    // The callbacks keep the partner and the parser settings of the batch, so the import needs no
    // access to either service.
    return new BackgroundImport(task, {
      root: partner.root,
      saveTask: changed => upsertKnowledgeImportTask(this.database, partner.workspaceId, changed),
      // Called for its failure alone; the partner it finds isn't used.
      requirePartner: () => this.partners.find(partner.wkpCode),
      checkPython: phase => this.checkPython(partner.wkpCode, phase),
      extract: (signal, wrap) => this.extract(batch, task.uploadedPath, task.sourceId, signal, wrap),
      refresh: () => this.index.refresh(partner),
    })
  }

  private extract(
    { partner, cloudParsing }: Pick<Batch, 'partner' | 'cloudParsing'>,
    uploadedPath: string,
    sourceId: string,
    signal: AbortSignal,
    wrap: ParserWrapper = parser => parser,
  ) {
    // Where this gives no parser, the extraction gets none and the wrapper isn't called. The
    // wrapper is left out in the foreground, where there is no stage to show.
    const parser = createKnowledgeCloudParser(cloudParsing, {
      sourceId,
      signal,
      writeAudit: event => writeKnowledgeAudit(this.database, partner.workspaceId, event),
    })
    // The stored path is relative to the partner's root, so it is joined to it here.
    return knowledgeExtractionService.extract(partner.root, join(partner.root, uploadedPath), {
      cloudParser: parser && wrap(parser),
      preferCloudParser: hasMineruPreciseAccess(cloudParsing) && isMineruPreciseRequiredFile(uploadedPath),
      signal,
    })
  }

  /** Only for the log. It takes what the last check found, since a new one writes files. */
  private checkPython(wkpCode: string, phase: string): void {
    // If there is no earlier check, the fields are logged as undefined and the import goes on.
    const { status, venvReady, basePythonReady, createAttempted, created } =
      this.python.readHealth(DEFAULT_RUNTIME_PYTHON_ENV_ID) ?? {}
    const health = { status, venvReady, basePythonReady, createAttempted, created }
    log.info('[digital-human:knowledge] python-env-check', { wkpCode, phase, ref: this.python.defaultRef(), ...health })
  }
}

/** The source that is replaced goes only when the copy is complete: the picked file may be its own upload. */
async function copyIntoUploads(root: string, path: string, replaced: KnowledgeSourceSummary | undefined) {
  // The random name keeps copies that are made at the same time apart.
  const temporaryPath = join(root, RELATIVE_PATHS.uploads, `${randomUUID()}.tmp`)
  try {
    const { size } = await copyFileDurably(path, temporaryPath)
    const uploadedPath = await inKnowledgeLine(root, async () => {
      // Deleting and naming share one turn in the line, so no other work on this knowledge base
      // comes between them. If the copying fails, this point isn't reached and the old source
      // remains.
      if (replaced) await callKnowledgeThread('deleteKnowledgeSource', root, replaced.id)
      return callKnowledgeThread('nameUploadedCopy', root, temporaryPath, sanitizeLocalFileName(path))
    })
    return { uploadedPath, size }
  } finally {
    // With force a missing file is no error, so this can run after success as well as after a copy
    // that broke off.
    await rm(temporaryPath, { force: true })
  }
}
