/*
 * Follows shell wildcards through a real folder tree in the temporary directory, while two
 * environment variables point at its "app" folders. The pattern walk reads the disk, so the
 * entries made in the setup, among them a link from "srv" into "app/security", decide which
 * results are right. The later tests pass plain strings to the name matcher, the splitter and the
 * brace expansion.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { expandShellBraceCandidates } from '../../../platform/commands/shell/brace-expansion'
import {
  compileShellPathComponentPattern,
  createEntryBudget,
  shellPatternReferencesForbiddenInjectedRoot,
  splitAbsoluteShellPattern,
} from './shell-path-patterns'

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'fence-patterns-')))
const plans = join(folder, 'app/runtime/s1/plans')
beforeAll(() => {
  for (const name of ['app/security', 'app/runtime/s1/plans', 'srv/docs', 'srv/linked']) {
    mkdirSync(join(folder, name), { recursive: true })
  }
  for (const name of ['.env', 'cert.pem', 'a.txt']) writeFileSync(join(folder, 'srv/docs', name), '')
  symlinkSync(join(folder, 'app/security'), join(folder, 'srv/linked/x'))
  // Plans lie below this folder, which is what keeps them among the session's own.
  vi.stubEnv('KORVANE_RUNTIME_HOME', join(folder, 'app/runtime'))
  vi.stubEnv('KORVANE_SECURITY_HOME', join(folder, 'app/security'))
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

// "*.txt" is refused for its fixed start, a folder around the application's, before any name is
// compared. The 65 nested names exceed the limit of 64 components, so that pattern is refused
// unread.
it.each([
  ['srv/*/*.txt', false],
  ['*.txt', true],
  ['srv/linked/*', true],
  ['srv/linked/?/auth', true],
  ['app/runtime/*/x', true],
  ['app/runtime/s1/plans/*.md', false],
  ['app/runtime/s1/pla*', true],
  [`srv/${'a/'.repeat(65)}*`, true],
])('a pattern may not lead into the folders of the application: %s', (pattern, expected) => {
  const folders = { plansFolderPath: plans }
  expect(shellPatternReferencesForbiddenInjectedRoot(join(folder, pattern), folders)).toBe(expected)
})

it('finds hidden credentials behind a pattern that begins with a dot, and lets no key file close a folder', () => {
  const reaches = (pattern: string) =>
    shellPatternReferencesForbiddenInjectedRoot(join(folder, pattern), {}, { includeUserCredentials: true })
  // "*env" fits the letters of ".env", but a shell leaves hidden names out unless the pattern
  // begins with a dot.
  expect(['srv/docs/.e*', 'srv/docs/*env', 'srv/docs/*', 'srv/docs/*.txt'].map(reaches)).toEqual([
    true,
    false,
    false,
    false,
  ])
})

it('gives up when a command has read too many entries', () => {
  // One run costs 8 to follow the folder, 8 to open it and 3 for its entries, so 1 is left and the
  // second run fails at its first step.
  const budget = { left: 20 }
  const reaches = () => shellPatternReferencesForbiddenInjectedRoot(join(folder, 'srv/docs/*.txt'), {}, { budget })
  expect([reaches(), reaches()]).toEqual([false, true])
  expect(createEntryBudget().left).toBe(65_536)
})

// "[!a]x" becomes "?x" and so accepts "ax", which a shell would not. Both ".ss[" patterns become
// ".ss*".
it.each([
  ['*.TXT', 'notes.txt', true],
  ['report-?.md', 'report-10.md', false],
  ['[!a]x', 'ax', true],
  ['.ss[]h]', '.ssh', true],
  ['.ss[[:alpha:]]', '.ssh', true],
  ['*a*b', 'aab', true],
  ['*a*b', 'aba', false],
])('%s and %s', (pattern, name, expected) => {
  expect(compileShellPathComponentPattern(pattern)(name)).toBe(expected)
})

it('splits absolute patterns', () => {
  expect(splitAbsoluteShellPattern('//server/share/dir/*.md')).toEqual({
    root: '//server/share/',
    components: ['dir', '*.md'],
  })
  expect(splitAbsoluteShellPattern('C:\\a\\*')).toEqual({ root: 'C:/', components: ['a', '*'] })
  expect(splitAbsoluteShellPattern('a/*')).toBeUndefined()
})

it('expands plain brace lists, up to 32 paths', () => {
  expect(expandShellBraceCandidates('a{b,c}{d,e}')).toEqual(['abd', 'abe', 'acd', 'ace'])
  expect(expandShellBraceCandidates('{a,b}{a,b}{a,b}{a,b}{a,b}')).toHaveLength(32)
  // The last word would give 3 × 3 × 3 × 2 = 54 paths.
  for (const word of ['{a}', '{a,}', '{1..3}', 'a{b{c,d}}', 'a}', '{a,b,c}{a,b,c}{a,b,c}{a,b}']) {
    expect(expandShellBraceCandidates(word)).toBeUndefined()
  }
})
