import { fileKindOf, isOfficeKind } from '../../../common/file-kinds'
import type { KnowledgeSourceRecord } from './manifest'

/** Only in Markdown does a line such as "# more" begin a section. */
export type TextForm = 'markdown' | 'plain' | 'separated-cells'

type Origin = Partial<Pick<KnowledgeSourceRecord, 'originalSourcePath' | 'sourcePath' | 'extractionStatus'>>

/** What the text of a source is written in. Our readers of office documents and the parsing services write Markdown. */
export function textFormOf({ originalSourcePath, sourcePath = '', extractionStatus }: Origin): TextForm {
  const kind = fileKindOf(originalSourcePath ?? sourcePath)
  if (extractionStatus === 'cloud_extracted' || !kind || isOfficeKind(kind)) return 'markdown'
  if (kind.family === 'spreadsheet') return 'separated-cells'
  return kind.type === 'text/markdown' || kind.type === 'text/html' ? 'markdown' : 'plain'
}
