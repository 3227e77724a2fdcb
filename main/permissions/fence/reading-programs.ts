import { listPrograms } from '../../../platform/commands/programs/programs'
import type { ReadOnlyBashPattern } from '../../config/permission-rules/safe-mode-config'
import { escapeRegexLiteral } from '../../config/regex-safety'

/**
 * Programs that write no file, in addition to those that the rules of Explore name. Nobody needs to be asked whether
 * they may write somewhere; whether they run at all is not decided here.
 */
export const READING_PROGRAMS: readonly ReadOnlyBashPattern[] = [...listPrograms()].flatMap(([name, { reads }]) => {
  if (reads === undefined) return []
  const source = escapeRegexLiteral(name) + reads
  return { source, regex: new RegExp(`^(?:${source})$`, 's') }
})
