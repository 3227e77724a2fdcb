import { parsePatch, type StructuredPatch } from 'diff'

export interface DiffStats {
  additions: number
  deletions: number
}

/** The lines that a change of one file adds and removes, without the unchanged ones around them. */
export function getDiffStats({ hunks }: Pick<StructuredPatch, 'hunks'>): DiffStats {
  const lines = hunks.flatMap(hunk => hunk.lines)
  const count = (mark: string) => lines.filter(line => line.startsWith(mark)).length
  return { additions: count('+'), deletions: count('-') }
}

/** The first file of a diff. One that begins with its first hunk belongs to `path`. */
export function parseUnifiedDiff(diff: string | undefined, path: string): StructuredPatch | undefined {
  if (!diff?.trim()) return undefined
  const whole = /^(?:---|diff )/.test(diff) ? diff : `--- a/${path}\n+++ b/${path}\n${diff}`
  try {
    return parsePatch(whole)[0]
  } catch (error) {
    console.warn('[UnifiedDiffViewer] Failed to parse unified diff:', error)
    return undefined
  }
}

export function getUnifiedDiffStats(diff: string | undefined, path = 'file'): DiffStats | undefined {
  const fileDiff = parseUnifiedDiff(diff, path)
  return fileDiff && getDiffStats(fileDiff)
}
