/*
 * Carries one registered file through local parsing, cloud parsing if the extraction calls for it,
 * and indexing, until its placeholder is replaced by the real source. Each stage is entered
 * through one method, which writes the task record first and then the placeholder. The callbacks
 * in the surroundings do the saving, extracting and refreshing, so this code knows neither the
 * database nor the index. An abort is checked between the steps and ends the run without a failure
 * being recorded here.
 */
import { extname } from 'node:path'
import { errorText } from '../../../common/error-text'
import type { KnowledgeExtractionStage } from '../../../common/knowledge/records'
import type { KnowledgeCloudParser } from '../../knowledge/cloud-parser'
import type { KnowledgeExtractionResult } from '../../knowledge/file-extraction'
import {
  extractedIngestInput,
  type KnowledgeImportTask,
  pipelineState,
  sanitizeKnowledgeImportPipelineDetails,
} from '../../knowledge/import-steps'
import { callKnowledgeThread, inKnowledgeLine } from '../../knowledge/knowledge-base'
import { log } from '../../logging/product-log'
import { saveOnceThereIsRoom } from '../../store/full-disk'

const LONG_STEP_MS = 1_000
/**
 * The keys are the stages that enter accepts, the values the names under which their start is
 * logged.
 */
const STEPS = {
  local_parsing: 'local_parse_started',
  cloud_parsing: 'cloud_parse_started',
  indexing: 'indexing_started',
}

export type ParserWrapper = (parser: KnowledgeCloudParser) => KnowledgeCloudParser

export interface ImportSurroundings {
  root: string
  saveTask(task: KnowledgeImportTask): void
  /** Fails when the partner is gone. */
  requirePartner(): void
  checkPython(phase: string): void
  /**
   * The import passes its own wrapper, so that it notices when the extraction turns to the cloud
   * parser.
   */
  extract(signal: AbortSignal, wrap: ParserWrapper): Promise<KnowledgeExtractionResult>
  refresh(): Promise<void>
}

/** The import of one file, from its placeholder to its source. Record and placeholder show how far it is. */
export class BackgroundImport {
  constructor(
    private task: KnowledgeImportTask,
    private readonly surroundings: ImportSurroundings,
  ) {}

  /** Whoever aborts it says what became of it. */
  async run(signal: AbortSignal): Promise<void> {
    // The inner block deals with a failed import, the outer one with a failure to record or show
    // the result. Neither lets an error out, as the queue requires: its chain of promises would
    // break and later imports would not run.
    try {
      try {
        await this.importFile(signal)
      } catch (error) {
        if (signal.aborted) return
        this.logStep('warn', 'failed', { extractionStage: this.stage, error })
        // The signal is asked again inside the callback, because an abort may have come in the
        // meantime. A failure written then would cover what the canceller recorded.
        await saveOnceThereIsRoom(() => signal.aborted || this.fail(errorText(error)))
      }
      // The function is passed on by itself, so it must work without its object. This refresh
      // follows success and failure alike, but not an abort.
      await saveOnceThereIsRoom(this.surroundings.refresh)
    } catch (error) {
      this.logStep('warn', 'queue_task_failed', { error })
    }
  }

  /** The placeholder first: only an unfinished record makes the next start look at it. */
  async fail(reason: string): Promise<void> {
    // The result is ignored: the record has to become failed even if the placeholder is no longer
    // there.
    await this.showState(this.stage, reason)
    this.recordFailure(reason)
  }

  /**
   * Leaves the placeholder alone and needs no waiting, which suits a cancelled import whose source
   * is being deleted.
   */
  recordFailure(failureReason: string): void {
    this.record({ status: 'failed', stage: this.stage, failureReason })
  }

  logStep(level: 'info' | 'warn', step: string, details: object = {}): void {
    const { wkpCode, sourceId, uploadedPath, cloudParserEnabled, cloudParsingProvider } = this.task
    log[level]('[workspace-session] knowledge import pipeline step', {
      wkpCode,
      step,
      sourceId,
      extension: extname(uploadedPath).toLowerCase(),
      cloudParserEnabled,
      cloudParsingProvider,
      ...sanitizeKnowledgeImportPipelineDetails(details),
    })
  }

  private get stage(): KnowledgeExtractionStage {
    const { stage } = this.task
    // The record knows two stages that the placeholder doesn't. An import interrupted while still
    // registered therefore fails at uploaded.
    return stage === 'registered' ? 'uploaded' : stage === 'completed' ? 'indexing' : stage
  }

  private async importFile(signal: AbortSignal): Promise<void> {
    const { root, checkPython, extract } = this.surroundings
    this.logStep('info', 'started', { extractionStage: 'uploaded' })
    this.record({ status: 'processing', stage: 'uploaded', startedAt: new Date().toISOString() })
    checkPython('background_local_parsing')
    await this.enter('local_parsing', signal)
    // The wrapped parser may move the task to cloud_parsing while this step is still running.
    const extraction = await this.showIfLong(extract(signal, parser => this.watched(parser, signal)))
    const { status: extractionStatus, extractor: extractionExtractor, mediaType, textChars, cacheHit } = extraction
    const outcome = { extractionStatus, queryable: extraction.queryable }
    this.logStep('info', 'local_parse_completed', { ...outcome, mediaType, extractionExtractor, textChars, cacheHit })

    const { sourceId, uploadedPath, originalFileHash, topic, title, labels, tags, keywords, permissionTags } = this.task
    const upload = { uploadedPath, originalFileHash, topic, title, labels, tags, keywords, permissionTags }
    try {
      await this.enter('indexing', signal)
      await inKnowledgeLine(root, () => {
        // A deletion stops the task in this same line, so a deleted source never comes back.
        signal.throwIfAborted()
        // Uses the extraction together with the upload data from the task record, so nothing has
        // to be looked up again.
        const input = extractedIngestInput(upload, extraction)
        return callKnowledgeThread('replacePendingKnowledgeImport', root, sourceId, input)
      })
    } catch (error) {
      // The extraction may have left a text file that no source refers to now. This also happens
      // on an abort, after which run doesn't refresh, so the refresh has to be done here.
      const text = extraction.extractedRelativePath
      if (text) {
        await inKnowledgeLine(root, () => callKnowledgeThread('deleteUncoveredFile', root, text))
        await this.surroundings.refresh()
      }
      throw error
    }
    this.logStep('info', 'indexing_completed', outcome)
    this.logStep('info', 'pending_record_removed')
    this.logStep('info', 'completed', outcome)
    // Written last: until the source is in place the record stays unfinished, and the next start
    // can find it.
    this.record({ status: 'done', stage: 'completed', completedAt: new Date().toISOString() })
  }

  /** The page sees only what the database says. For each of many small files that would cost more than the reading. */
  private async showIfLong<Result>(step: Promise<Result>): Promise<Result> {
    // Should it fail, the one at the end says so.
    const timer = setTimeout(() => void this.surroundings.refresh().catch(() => {}), LONG_STEP_MS)
    try {
      return await step
    } finally {
      // A step that ends within a second causes no refresh. A longer one causes a single refresh,
      // however long it takes.
      clearTimeout(timer)
    }
  }

  private watched(parser: KnowledgeCloudParser, signal: AbortSignal): KnowledgeCloudParser {
    return {
      parse: async (path, mediaType) => {
        // Stands outside the try block: if the import was aborted or the partner is gone, the
        // parser isn't called and no parser failure is logged.
        await this.enter('cloud_parsing', signal)
        try {
          const markdown = await parser.parse(path, mediaType)
          this.logStep('info', 'cloud_parse_completed', { mediaType, textChars: markdown.length })
          return markdown
        } catch (error) {
          this.logStep('warn', 'cloud_parse_failed', { error })
          // The extraction must still learn of the failure and decide what follows from it.
          throw error
        }
      },
    }
  }

  private async enter(stage: keyof typeof STEPS, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    this.surroundings.requirePartner()
    // Overwrites startedAt at each stage, so it tells when the present stage began, not the whole
    // import.
    this.record({ status: 'processing', stage, startedAt: new Date().toISOString() })
    const manifestUpdated = await this.showState(stage)
    this.logStep(manifestUpdated ? 'info' : 'warn', STEPS[stage], { ...pipelineState(stage), manifestUpdated })
    // A missing placeholder means that there is nothing left to replace, so the import ends before
    // the costly work of this stage.
    if (!manifestUpdated) throw new Error('未找到正在导入的本地知识')
    // It may take minutes.
    if (stage === 'cloud_parsing') await this.surroundings.refresh()
  }

  private showState(stage: KnowledgeExtractionStage, failure?: string): Promise<boolean> {
    const state = pipelineState(stage, failure)
    return inKnowledgeLine(this.surroundings.root, root =>
      callKnowledgeThread('updateKnowledgeSourcePipelineState', root, this.task.sourceId, state),
    )
  }

  private record(patch: Partial<KnowledgeImportTask>): void {
    // The new state replaces the old object and is saved at once. Later steps and log lines read
    // it from here.
    this.task = { ...this.task, ...patch, updatedAt: new Date().toISOString() }
    this.surroundings.saveTask(this.task)
  }
}
