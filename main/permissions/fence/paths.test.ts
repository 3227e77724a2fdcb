/*
 * Checks how a path named by a tool is expanded, made absolute and compared with folders and
 * scopes. The cases on names and scopes compare text, while the one on links builds real ones in a
 * temporary folder. The tests share `host`, whose home folder and platform some of them replace in
 * place and which is put back after each test.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { host } from '../../../platform/commands/host'
import {
  getEffectiveWriteRoots,
  getWorkspaceRelativePath,
  isPathWithinCanonicalFence,
  isPathWithinFence,
  matchesPathScope,
  resolveRealFencePath,
  resolveWorkspaceFencePath,
  toWorkspaceFenceRelativePath,
} from './paths'

/**
 * Read at import, before a test replaces them. The functions ask `host` at each call, so assigning
 * to the same object is enough.
 */
const { homeDir, platform } = host
afterEach(() => Object.assign(host, { homeDir, platform }))

describe('a path that a tool names', () => {
  it.each([
    ['~', '/home/u'],
    ['~/notes.md', '/home/u/notes.md'],
    ['$HOME/x', '/home/u/x'],
    [`\${HOME}/x`, '/home/u/x'],
    ['a/../b', '/ws/sub/b'],
    ['costs $5/x', '/ws/sub/costs $5/x'],
    ['/d/data', '/d/data'],
    ['~bob/x', 'Path uses unsupported home-directory expansion and cannot be safely resolved: ~bob/x'],
    [
      '$HOMEDIR/x',
      'Path uses shell variable expansion and cannot be safely resolved by the workspace fence: $HOMEDIR/x',
    ],
    [
      `a/\${X:-b}/c`,
      `Path uses shell variable expansion and cannot be safely resolved by the workspace fence: a/\${X:-b}/c`,
    ],
    ['$(pwd)/x', 'Path uses shell command substitution and cannot be safely resolved by the workspace fence: $(pwd)/x'],
  ])('%s', (path, expected) => {
    host.homeDir = () => '/home/u'
    // With the base "/ws/sub", "a/../b" becomes "/ws/sub/b". "$5" stays as it is, since only a
    // letter, "_" or "{" after "$" counts as a variable.
    const resolution = resolveWorkspaceFencePath(path, '/ws', '/ws/sub')
    expect(resolution.ok ? resolution.path : resolution.message).toBe(expected)
  })

  it.each([
    ['/d/data/x', 'D:/data/x'],
    ['/cygdrive/d/data/x', 'D:/data/x'],
    ['C:\\..\\Windows\\x', 'C:/Windows/x'],
    ['..\\x', 'C:/x'],
  ])('%s, with a Windows workspace', (path, expected) => {
    // The drive letter of the workspace is what turns "/d/data/x" into "D:/data/x". ".." stops at
    // the root of the drive, so "..\x" from "C:\ws" gives "C:/x".
    expect(resolveWorkspaceFencePath(path, 'C:\\ws')).toEqual({ ok: true, path: expected })
  })
})

it('lies inside a folder by whole names, in the letter case of the system', () => {
  host.platform = 'linux'
  // "/ws2/a" begins with "/ws" but not with "/ws/", which is what gets compared.
  expect([isPathWithinFence('/ws', '/ws2/a'), isPathWithinFence('/ws', '/WS/a')]).toEqual([false, false])
  // A root that already ends in a slash gets no second one. Drive paths ignore letter case even on
  // Linux.
  expect([isPathWithinFence('/', '/etc'), isPathWithinFence('C:\\', 'c:/x')]).toEqual([true, true])
  host.platform = 'darwin'
  expect(isPathWithinFence('/ws', '/WS/a')).toBe(true)
  expect(toWorkspaceFenceRelativePath('/', '/etc/hosts')).toBe('etc/hosts')
  // An empty text means the root itself; outside it would be undefined.
  expect(toWorkspaceFenceRelativePath('/ws', '/ws/')).toBe('')
})

it('follows links, also those to files that are not there yet', () => {
  // The temporary folder may itself lie behind a link, which would spoil the expected paths.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'fence-paths-')))
  mkdirSync(join(folder, 'secret'))
  symlinkSync('secret', join(folder, 'link'))
  symlinkSync('secret/new.txt', join(folder, 'dangling'))
  symlinkSync('loop', join(folder, 'loop'))
  expect(resolveRealFencePath(join(folder, 'link/a/b'))).toBe(join(folder, 'secret/a/b'))
  expect(resolveRealFencePath(join(folder, 'dangling'))).toBe(join(folder, 'secret/new.txt'))
  // A link to itself has no real path, so the lookup fails and gives undefined.
  expect(resolveRealFencePath(join(folder, 'loop'))).toBeUndefined()
  expect(isPathWithinCanonicalFence(join(folder, 'secret'), join(folder, 'link/x'))).toBe(true)
  rmSync(folder, { recursive: true })
})

it('counts the folders that may be written, each once', () => {
  const trusted = [
    { path: '/shared', access: 'read-write' as const },
    { path: '/books', access: 'read' as const },
  ]
  // "/ws/" compares equal to "/ws", and the first spelling stays. Blank entries and folders with
  // read access drop out.
  expect(getEffectiveWriteRoots('/ws', '/ws/', trusted, ['/plans', undefined, ' '])).toEqual([
    '/ws',
    '/plans',
    '/shared',
  ])
})

it('compares paths of the workspace with scopes', () => {
  expect(getWorkspaceRelativePath('labels/a', '/ws')).toBe('labels/a')
  expect(getWorkspaceRelativePath('../x', '/ws', '/ws/sub')).toBe('x')
  expect(getWorkspaceRelativePath('/ws', '/ws')).toBeUndefined()
  const inScope = (scope: string, paths: string[]) => paths.filter(path => matchesPathScope(path, scope))
  expect(inScope('labels/**', ['labels', 'labels/a/b', 'labelsx'])).toEqual(['labels', 'labels/a/b'])
  // "*" stands for one or more characters without a slash, so neither an empty name nor "a/b"
  // fits.
  expect(
    inScope('sources/*/config.json', ['sources/a/config.json', 'sources//config.json', 'sources/a/b/config.json']),
  ).toEqual(['sources/a/config.json'])
})
