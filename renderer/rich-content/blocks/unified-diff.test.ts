/*
 * Checks the repair of diffs from both sides: a sound one has to come back unchanged, and broken
 * ones have to become something that `parsePatch` accepts.
 */
import { parsePatch } from 'diff'
import { expect, it } from 'vitest'
import { ensureUnifiedDiffFormat } from './unified-diff'

/**
 * Holds the traps: a removed line that looks like a file name, a range of length 0, and two files.
 */
const WHOLE = `diff --git a/a.ts b/a.ts
index 1..2 100644
--- a/a.ts
+++ b/a.ts
@@ -3,3 +3,4 @@ function total() {
 a
--- b
+c
+d
 e
@@ -20 +21,0 @@
-x
diff --git a/b b/b
--- a/b
+++ b/b
@@ -1 +1 @@
-y
+z
`

it('leaves a sound diff as it is', () => {
  expect(ensureUnifiedDiffFormat(WHOLE)).toBe(WHOLE)
})

it.each([
  ['changed lines alone', '- a\n+ b\nc\n\nd', ['- a', '+ b', ' c', ' ', ' d']],
  ['a hunk without files and with wrong counts', '@@ -7,9 +7 @@\n a\n-b', [' a', '-b']],
  ['a hunk without numbers', '--- a/a\n+++ b/a\n@@ ... @@\n-b\n+c', ['-b', '+c']],
  ['files without a hunk', '--- a/a\n+++ b/a\n-b\n+c', ['-b', '+c']],
])('completes %s', (_name, text, lines) => {
  // No `others` means that the repair made one file and not several. A bare or empty line comes
  // back as context, with a space before it.
  const [file, ...others] = parsePatch(ensureUnifiedDiffFormat(text))
  expect([file?.hunks.flatMap(hunk => hunk.lines), others]).toEqual([lines, []])
})
