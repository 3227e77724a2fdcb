/*
 * Checks that changed lines are counted over all hunks of the first file, and that blank or
 * unparsable text gives undefined.
 */
import { expect, it, vi } from 'vitest'
import { getUnifiedDiffStats } from './diff-stats'

it('counts the changed lines of the first file', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const hunk = '@@ -1,4 +1,5 @@\n a\n-b\n+c\n+d\n e\n f\n'
  expect(getUnifiedDiffStats(hunk)).toEqual({ additions: 2, deletions: 1 })
  expect(getUnifiedDiffStats(`${hunk}@@ -9 +10,0 @@\n-x\n`)).toEqual({ additions: 2, deletions: 2 })
  expect(
    getUnifiedDiffStats(
      `diff --git a/a b/a\n--- a/a\n+++ b/a\n${hunk}diff --git a/b b/b\n--- a/b\n+++ b/b\n@@ -1 +0,0 @@\n-x\n`,
    ),
  ).toEqual({ additions: 2, deletions: 1 })
  expect(getUnifiedDiffStats(' \n')).toBeUndefined()
  // The header announces nine old lines but one follows, so parsing fails and logs the warning
  // silenced above.
  expect(getUnifiedDiffStats('@@ -1,9 +1 @@\n a\n')).toBeUndefined()
})
