/*
 * Turns the text that git prints for a diff into changed entries, line counts and hunks, without
 * running git itself. Two readers take NUL-separated output, in which git leaves paths unquoted;
 * the third goes through a patch line by line and keeps within the caller's limits.
 */
import type { DiffHunk, RevisionDiffFile } from '../../../common/content/revision-diff'
import { assertManagedPath } from './managed-names'

export type ChangedEntry = Pick<RevisionDiffFile, 'path' | 'previousPath' | 'status'>

export interface LineCounts {
  additions: number
  deletions: number
}

export const splitAtNul = (output: string): string[] => output.split('\0').filter(Boolean)

/** Reads "--name-status -z". */
export function parseNameStatus(output: string): ChangedEntry[] {
  // The loop and nextPath draw on one iterator, so a status takes its paths before the loop reads
  // the next status. The fields M, a, R100, b, c give a modified a, and c renamed from b.
  const fields = splitAtNul(output).values()
  const nextPath = () => {
    // Output that ends too soon yields an empty path, which assertManagedPath refuses.
    const path = fields.next().value ?? ''
    assertManagedPath(path)
    return path
  }
  const entries: ChangedEntry[] = []
  for (const letter of fields) {
    const path = nextPath()
    if (letter.startsWith('R')) entries.push({ path: nextPath(), previousPath: path, status: 'renamed' })
    else entries.push({ path, status: letter === 'A' ? 'added' : letter === 'D' ? 'deleted' : 'modified' })
  }
  return entries
}

/** Reads "--numstat -z --no-renames". Binary files have no lines, and are left out. */
export function parseNumstat(output: string): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>()
  for (const record of splitAtNul(output)) {
    const [added, deleted, path = ''] = record.split('\t')
    // diffCommits takes a path without counts to be binary.
    if (added !== '-') counts.set(path, { additions: Number(added), deletions: Number(deleted) })
  }
  return counts
}

/** The hunks of the first file in a patch. Others follow when a folder had, or now has, the file's name. */
export function parseHunks(patch: string, maxHunks: number, maxLines: number) {
  const hunks: DiffHunk[] = []
  let keptLines = 0
  // Lines of file text start with a plus, a minus or a space in a patch, so this separator cannot
  // occur inside them.
  const [firstFile = ''] = patch.split('\ndiff --git ', 1)
  for (const line of firstFile.split(/\r?\n/)) {
    const header = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(line)
    const hunk = hunks.at(-1)
    if (header) {
      if (hunks.length === maxHunks) return { hunks, keptLines, truncated: true }
      // Git leaves out a count of 1: "@@ -5 +5,2 @@" means one old line and two new ones.
      const at = (group: number) => Number(header[group] ?? 1)
      hunks.push({ oldStart: at(1), oldLines: at(2), newStart: at(3), newLines: at(4), lines: [], truncated: false })
    } else if (hunk && /^[-+ ]/.test(line)) {
      // Reading goes on past the limit, so later hunks still report their ranges, without lines
      // and marked as truncated.
      if (keptLines < maxLines) {
        hunk.lines.push(line)
        keptLines++
      } else hunk.truncated = true
    }
  }
  return { hunks, keptLines, truncated: hunks.some(({ truncated }) => truncated) }
}
