/*
 * Relabels, deletes and locates sources that a partner's knowledge base already holds. Both
 * changes run on the knowledge thread within the base's line. They refresh the index only after
 * leaving that line, because the refresh joins it too and would otherwise wait for itself.
 * Locating an original changes nothing: it reads the index and then looks at the disk.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { typeAmong } from '../../../common/file-kinds'
import type {
  KnowledgeDeletionResult,
  KnowledgeLabelling,
  KnowledgeSourceSummary,
} from '../../../common/knowledge/records'
import { callKnowledgeThread, inKnowledgeLine } from '../../knowledge/knowledge-base'
import { log } from '../../logging/product-log'
import { realPathInside } from '../../store/path-containment'
import type { KnowledgeImport } from './knowledge-import'
import type { KnowledgeIndex } from './knowledge-index'
import type { KnowledgePartners } from './knowledge-partner'

const originalType = typeAmong('csv doc docx json md pdf ppt pptx txt xls xlsx')

export interface KnowledgeSourceOriginal {
  source: KnowledgeSourceSummary
  absolutePath: string
  mimeType: string
}

/** What is done with a source after its import. It is named by its id or by any of its paths. */
export class SourceUpkeep {
  constructor(
    private readonly partners: KnowledgePartners,
    private readonly index: KnowledgeIndex,
    private readonly imports: Pick<KnowledgeImport, 'cancel'>,
  ) {}

  async updateMetadata(wkpCode: string, identifier: string, patch: Partial<KnowledgeLabelling>) {
    const partner = this.partners.find(wkpCode)
    const summary = await inKnowledgeLine(partner.root, root =>
      callKnowledgeThread('updateKnowledgeSourceMetadata', root, identifier, patch),
    )
    // The log gets the numbers of labels and words, not their texts. Tags default to an empty
    // object because Object.keys fails on undefined.
    const { sourceId, labels, tags = {}, keywords, permissionTags } = summary
    log.info('[workspace-session] knowledge source metadata updated', {
      wkpCode,
      sourceId,
      labelCount: labels?.length,
      tagFieldCount: Object.keys(tags).length,
      keywordCount: keywords?.length,
      permissionTagCount: permissionTags?.length,
    })
    log.info('[digital-human:knowledge] metadata-update', { wkpCode, sourceId })
    await this.index.refresh(partner)
    return summary
  }

  async delete(wkpCode: string, identifier: string): Promise<KnowledgeDeletionResult> {
    const partner = this.partners.find(wkpCode)
    const { sourceId, ...result } = await inKnowledgeLine(partner.root, async root => {
      const deleted = await callKnowledgeThread('deleteKnowledgeSource', root, identifier)
      // Cancelled within the same turn of the line, so that no other work on this base comes
      // between the deletion and the cancelling.
      this.imports.cancel(wkpCode, deleted.id)
      return deleted
    })
    const details = {
      wkpCode,
      sourceId,
      removedCount: result.removedPaths.length,
      missingCount: result.missingPaths.length,
    }
    // Without a sourceId only the second entry is written. The caller's result leaves that id out
    // either way.
    if (sourceId) log.info('[workspace-session] professional knowledge source deleted', details)
    log.info('[digital-human:knowledge] delete', details)
    await this.index.refresh(partner)
    return result
  }

  /** The file that a turn gets when the source is mentioned. */
  async resolveOriginal(wkpCode: string, sourceId: string): Promise<KnowledgeSourceOriginal | null> {
    const { root, workspaceId } = this.partners.find(wkpCode)
    const { sources } = await this.index.readKnowledgeFiles(workspaceId)
    const source = sources.find(candidate => candidate.id === sourceId || candidate.sourceId === sourceId)
    // The first path that is not empty wins, in this order. Sources of another type than file have
    // no original to hand out.
    const path = source?.sourceType === 'file' && (source.sourcePath || source.rawPath || source.originalSourcePath)
    if (!source || !path) return null
    const absolutePath = realPathInside(resolve(root, path), root)
    // An error and not null: null stands for an unknown source, one without a path, or a path with
    // no plain file.
    if (!absolutePath) throw new Error('知识源原文件路径超出工作空间')
    // A failing stat counts as no file, so an original that has vanished gives null.
    const isFile = (await stat(absolutePath).catch(() => undefined))?.isFile()
    return isFile ? { source, absolutePath, mimeType: originalType(absolutePath) } : null
  }
}
