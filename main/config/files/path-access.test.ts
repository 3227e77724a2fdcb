/*
 * Checks path validation against a real folder tree with links, and file name cleaning against
 * plain strings. The tree is built once and shared, with the home and temporary folders redirected
 * into it through the environment, so the validator's own allowed folders lie under the test's
 * root. A case expects either the real path below that root or one of the three refusal messages.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { sanitizeFileName, validateFilePath } from './path-access'

const RELATIVE = 'Only absolute file paths are allowed'
const OUTSIDE = 'Access denied: file path is outside allowed directories'
const SENSITIVE = 'Access denied: cannot read sensitive files'

let root: string

beforeAll(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  // Validation answers with real paths, so the root must be one too: a temporary folder reached
  // through a link would make the expected paths differ.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-paths-')))
  // "annex" begins with "ann" on purpose: a prefix comparison without the separator would count it
  // as part of the home folder.
  for (const file of ['ann/notes.txt', 'ann/app/security/store', 'annex/x.txt', 'team/plan.md']) {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), '')
  }
  symlinkSync(join(root, 'annex/x.txt'), join(root, 'ann/way-out'))
  symlinkSync(join(root, 'ann'), join(root, 'home'))
  vi.stubEnv('HOME', join(root, 'home'))
  // The usual temporary folder contains the root and would allow every path in the tree, so the
  // cases that expect a refusal as outside would fail.
  vi.stubEnv('TMPDIR', join(root, 'tmp'))
  vi.stubEnv('KORVANE_SECURITY_HOME', join(root, 'ann/app/security'))
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(root, { recursive: true })
})

it.each([
  ['~/notes.txt', 'ann/notes.txt'],
  ['/ann/../ann/notes.txt', 'ann/notes.txt'],
  ['/home', 'ann'],
  ['/team/plan.md', 'team/plan.md'],
  ['~/x.KEY', 'home/x.KEY'],
  ['notes.txt', RELATIVE],
  ['/annex/x.txt', OUTSIDE],
  ['~/way-out', OUTSIDE],
  ['~/../annex/x.txt', RELATIVE],
  ['~/.ssh/config', SENSITIVE],
  ['~/project/.env.local', SENSITIVE],
  ['~/Secrets.txt', SENSITIVE],
  ['~/app/security/store', SENSITIVE],
])('answers %s with %s', async (path, expected) => {
  // The empty entry stands for a folder that isn't set and must be dropped from the allowed ones.
  const checked = validateFilePath(path.startsWith('/') ? root + path : path, [join(root, 'team'), ''])
  // The refusal messages contain blanks and the expected paths don't, which tells the two kinds of
  // case apart.
  if (expected.includes(' ')) await expect(checked).rejects.toThrow(expected)
  else await expect(checked).resolves.toBe(join(root, expected))
})

it('takes a network path only from a folder that is allowed as it is written', async () => {
  await expect(validateFilePath(`/${root}/team/plan.md`, [join(root, 'team')])).resolves.toBe(
    join(root, 'team/plan.md'),
  )
  // The link leads into the allowed folder, yet the path is refused: with two leading separators
  // the spelling is judged before any link is resolved.
  symlinkSync(join(root, 'team'), join(root, 'share'))
  await expect(validateFilePath(`/${root}/share/plan.md`, [join(root, 'team')])).rejects.toThrow(OUTSIDE)
})

// In the second case the control character goes first, then double dots shrink to one, and only
// then are the ends trimmed, which leaves "report.v2".
it.each([
  ['a/b\\c:d?.txt', 'a_b_c_d_.txt'],
  [' ..report..v2\u0007. ', 'report.v2'],
  ['. .', 'unnamed'],
])('makes %j safe', (name, safe) => expect(sanitizeFileName(name)).toBe(safe))
