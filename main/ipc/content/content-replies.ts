/*
 * Cuts service results down to what a page is given. Each function takes the internal parts out by
 * destructuring and passes the rest on, except for sources, which list the fields to keep.
 */
import type { RevisionDiff } from '../../../common/content/revision-diff'
import type { SourceContent } from '../../../common/content/worksets'
import type { ContentRefusal, InspectionPassed } from '../../../common/ipc/channels/workspace-content'
import type { InspectionFailure, WorkspaceContentInspectionResult } from '../../content/inspection/records'

// Pages get ids and counts, never the records behind them or the hashes of files.

export const publicSource = ({ path, encoding, content }: SourceContent) => ({ path, encoding, content })

export const publicDiff = (diff: RevisionDiff): RevisionDiff => ({
  ...diff,
  files: diff.files.map(file => {
    // Text changes pass through untouched. For a binary one only the two hashes go, so its media
    // type and byte counts remain.
    if (!file.binaryChange) return file
    const { beforeHash: _before, afterHash: _after, ...binaryChange } = file.binaryChange
    return { ...file, binaryChange }
  }),
})

/**
 * An absent file or observation adds no member at all, since spreading undefined adds nothing.
 */
export const publicRefusal = ({ derivedFile, observation, ...refusal }: InspectionFailure): ContentRefusal => ({
  ...refusal,
  ...(derivedFile && { candidateDerivedFileId: derivedFile.id }),
  ...(observation && { observationId: observation.id }),
})

/**
 * A passed inspection has both records, so their ids are set without a test; a failed one may lack
 * either.
 */
export function publicInspection(result: WorkspaceContentInspectionResult): InspectionPassed | ContentRefusal {
  if (!result.ok) return publicRefusal(result)
  const { derivedFile, observation, ...passed } = result
  return { ...passed, candidateDerivedFileId: derivedFile.id, observationId: observation.id }
}
