import { join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { knowledgeExtractionService } from '../../knowledge/file-extraction'
import { extractedIngestInput, hashKnowledgeImportFile } from '../../knowledge/import-steps'
import { callKnowledgeThread, inKnowledgeLine } from '../../knowledge/knowledge-base'
import type { OutdatedSource } from '../../knowledge/rereading'
import { log } from '../../logging/product-log'
import type { KnowledgePartner } from './knowledge-partner'

/**
 * Reads the documents of a partner anew whose texts come from older readers. Their ids and labels stay. What is cut off
 * is done at the next start, and a text is never given up for none. Answers whether anything has changed.
 */
export async function rereadDocuments({ root, wkpCode }: KnowledgePartner, signal: AbortSignal): Promise<boolean> {
  await callKnowledgeThread('renewOutdatedSearchIndex', root)
  const outdated = await callKnowledgeThread('listOutdatedKnowledgeSources', root)
  for (const source of outdated) {
    signal.throwIfAborted()
    try {
      await reread(root, source, signal)
    } catch (error) {
      signal.throwIfAborted()
      log.warn('[digital-human:knowledge] a document could not be read anew', { wkpCode, reason: errorText(error) })
    }
  }
  return outdated.length > 0
}

async function reread(root: string, source: OutdatedSource, signal: AbortSignal): Promise<void> {
  const { sourceId = source.id, originalSourcePath: uploadedPath, title, topic } = source
  // Documents of packages had none, and would stand there twice once somebody imports them.
  const originalFileHash = source.originalFileHash || (await hashKnowledgeImportFile(join(root, uploadedPath)))
  const extraction = await knowledgeExtractionService.extract(root, join(root, uploadedPath), { signal, isAnew: true })
  await inKnowledgeLine(root, async () => {
    const outdated = await callKnowledgeThread('listOutdatedKnowledgeSources', root)
    // Meanwhile it may have been deleted or labelled.
    const current = outdated.find(other => other.id === source.id)
    if (!current) return
    if (!extraction.queryable && current.extractionStatus === 'extracted') {
      return callKnowledgeThread('keepReadKnowledgeSource', root, sourceId)
    }
    const { labels = [], tags = {}, keywords = [], permissionTags = [] } = current
    const upload = { uploadedPath, originalFileHash, topic, title, labels, tags, keywords, permissionTags }
    await callKnowledgeThread('ingestKnowledgeSource', root, { ...extractedIngestInput(upload, extraction), sourceId })
  })
}
