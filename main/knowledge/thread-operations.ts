/*
 * Gathers the functions that may run in the knowledge thread into one table and runs them by name.
 * The table is the single source of the names: the types of requests and calls derive from it, so
 * a function added there can be asked for at once. A request carries a number, a name and the
 * arguments in order, and its answer repeats the number, with either a value or a failure.
 * Warnings travel the same way but belong to no request.
 */
import { removePublishedAuthoredKnowledge, writePublishedAuthoredKnowledge } from './authored-publication'
import { ingestKnowledgeSource } from './base/ingest'
import { lintKnowledgeBase, repairKnowledgeBase } from './base/lint'
import { answerKnowledgeQuery } from './base/query'
import { flushSearchIndexes, renewOutdatedSearchIndex } from './base/search-index'
import type { ThreadWarning } from './base/thread-warning'
import { readCachedExtraction, storeExtractedText, storeTextFile } from './extraction/extraction-cache'
import { extractMineruFullMarkdown } from './extraction/parsing-archive'
import {
  deleteUncoveredFile,
  findReusableKnowledgeSourceByOriginalFileHash,
  nameUploadedCopy,
  replacePendingKnowledgeImport,
  updateKnowledgeSourcePipelineState,
} from './import-records'
import { listKnowledgeIndexChanges } from './index-records'
import { keepReadKnowledgeSource, listOutdatedKnowledgeSources } from './rereading'
import { deleteKnowledgeSource, updateKnowledgeSourceMetadata } from './source-changes'
import { digestKnowledgeFiles } from './source-files'

/** All that the knowledge thread does. Roots are managed roots; nothing here opens the database or the log. */
export const threadOperations = {
  ingestKnowledgeSource,
  answerKnowledgeQuery,
  lintKnowledgeBase,
  repairKnowledgeBase,
  flushSearchIndexes,
  renewOutdatedSearchIndex,

  readCachedExtraction,
  storeExtractedText,
  storeTextFile,
  extractMineruFullMarkdown,

  findReusableKnowledgeSourceByOriginalFileHash,
  nameUploadedCopy,
  updateKnowledgeSourcePipelineState,
  replacePendingKnowledgeImport,
  deleteUncoveredFile,

  updateKnowledgeSourceMetadata,
  deleteKnowledgeSource,
  writePublishedAuthoredKnowledge,
  removePublishedAuthoredKnowledge,

  listKnowledgeIndexChanges,
  digestKnowledgeFiles,

  listOutdatedKnowledgeSources,
  keepReadKnowledgeSource,
}

export type ThreadOperations = typeof threadOperations
export type OperationName = keyof ThreadOperations

export interface ThreadRequest {
  id: number
  name: OperationName
  input: unknown[]
}

/**
 * The receiver tells the kinds apart by the property they have, so an answer must not carry
 * `failure` or `warning` beside its value.
 */
export type ThreadMessage = { id: number; value: unknown } | { id: number; failure: string } | ThreadWarning

/**
 * Being async, it turns an operation's immediate throw into a rejection, so callers handle both
 * alike.
 */
export const runOperation = async (name: OperationName, input: unknown[]): Promise<unknown> =>
  Reflect.apply(threadOperations[name], undefined, input)
