/*
 * Checks the verdicts on whole Bash commands, with the reasons and the list of judged parts, and
 * then the path matching that decides where output may go. The commands are only parsed, never
 * run. The path cases replace `host.homeDir`, which the tests share, and touch the disk only to
 * try a symbolic link.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { host } from '../../../platform/commands/host'
import { processorTimeOf } from '../../../tests/processor-time'
import { SAFE_MODE_CONFIG } from '../../config/permission-rules/safe-mode-config'
import { validateBashCommand } from './bash-validator'
import { isPathWithinDirectory, matchesAllowedWritePath } from './write-paths'

/**
 * Extra patterns come on top of the read-only ones. Whether one counts as a pattern or as an
 * approved command depends on its text alone.
 */
const validate = (command: string, ...patterns: string[]) =>
  validateBashCommand(command, [
    ...SAFE_MODE_CONFIG.readOnlyBashPatterns,
    ...patterns.map(source => ({ source, regex: new RegExp(source) })),
  ])

describe('validateBashCommand', () => {
  it('names what it judged, up to the first refusal', () => {
    expect(validate('ls -la | grep foo')).toEqual({
      allowed: true,
      subcommandResults: [
        { command: 'ls -la', allowed: true },
        { command: 'grep foo', allowed: true },
      ],
    })
    // `cat y` is missing from the results because judging ends at the first refusal.
    expect(validate('ls; rm -rf x; cat y')).toEqual({
      allowed: false,
      reason: {
        type: 'unsafe_command',
        command: 'rm -rf x',
        explanation: 'Command is not in the read-only allowlist',
      },
      subcommandResults: [
        { command: 'ls', allowed: true },
        { command: 'rm -rf x', allowed: false, reason: 'Not in read-only allowlist' },
      ],
    })
  })

  it.each([
    ['sleep 1 &', { type: 'background_execution' }],
    ['FOO=1 ls', { type: 'env_assignment', explanation: expect.stringContaining('"FOO=1"') }],
    ['ls > out.txt', { type: 'redirect', op: '>', explanation: 'overwrites file contents', target: 'out.txt' }],
    ['cat <<E\nx\nE', { type: 'redirect', op: '<<' }],
    ['cat < $(cmd)', { type: 'command_expansion' }],
    [
      'echo $(whoami)',
      { type: 'command_expansion', explanation: expect.stringMatching(/\(found in: \$\(whoami\)\)$/) },
    ],
    ['echo $HOME', { type: 'parameter_expansion' }],
    ['diff <(ls) a', { type: 'process_substitution' }],
    [
      'if true; then ls; fi',
      { type: 'parse_error', error: expect.stringContaining('Unsupported shell construct: "If"') },
    ],
    [
      'find . -name x -delete',
      {
        type: 'unsafe_command',
        explanation: '"-delete" allows arbitrary command execution or file modification within "find"',
      },
    ],
    ['FIND . -exec ls', { type: 'unsafe_command', explanation: expect.stringContaining('"-exec"') }],
  ])('says why it refuses %j', (command, reason) => {
    // `toMatchObject` compares only the fields given, so a row may leave out the explanation.
    expect(validate(command).reason).toMatchObject(reason)
  })

  it.each([
    '{ system("id") }',
    '{ "id" | getline }',
    '{ print $1, "};" > "x" }',
    '{ c = "sh"; print $1 | c }',
    '{ print "id" |& "sh" }',
    '{ f = "system"; @f("id") }',
  ])('refuses the awk program %s whatever the patterns say', program => {
    // `^awk` has no closing `$`, so it is a pattern and not an approval, and the arguments are
    // still examined after the name matches.
    expect(validate(`awk '${program}' a`, '^awk')).toMatchObject({ allowed: false, reason: { type: 'unsafe_command' } })
    // Here `>` compares and `||` joins two conditions. Neither may be mistaken for a redirect or a
    // pipe.
    expect(validate("awk -F: '$3 > 5 || /a/ { print $1 }' a", '^awk').allowed).toBe(true)
  })

  it('admits an approved command only as it was approved', () => {
    // With both anchors and no wildcard this counts as an approval, which is held against the
    // command as written.
    const approved = '^npm run build "a b"$'
    expect(validate('npm run build "a b"', approved).allowed).toBe(true)
    // Without the quotes the program gets two arguments instead of one, so the approval doesn't
    // cover it.
    expect(validate('npm run build a b', approved).allowed).toBe(false)
    // Each simple command is judged by itself: `ls` passes by the read-only patterns, the other by
    // its approval. `2>&1` is judged as a redirect and isn't part of the text compared.
    expect(validate('ls && npm run build "a b" 2>&1', approved).allowed).toBe(true)
    expect(validate('git branch -d a', '^git branch -d a$').allowed).toBe(true)
    expect(validate('git branch -D a', '^git branch -d a$').allowed).toBe(false)
  })

  it('judges the longest commands without keeping the application waiting', () => {
    // These are openings, nestings and quotes that tempt a parser or a pattern to go back over its
    // text. Each is repeated to about 100,000 characters.
    const worst = [
      'ls;',
      'a ',
      '$(',
      '`a`',
      '{a,b}',
      '"a" ',
      '\\"',
      '<<E ',
      'print ',
      '{',
      '( ',
      '-name a ',
      'a[',
      '* ',
    ]
    const time = processorTimeOf(() => {
      for (const part of worst) validate(`find ${part.repeat(100_000 / part.length)}`)
    })
    // A check that takes more than linear time needs seconds.
    expect(time).toBeLessThan(1500)
  })
})

describe('write paths', () => {
  const folder = mkdtempSync(join(tmpdir(), 'write-paths-'))
  // Keeps the real function, since `host` is one object for the whole process and has to be put
  // back after each test.
  const { homeDir } = host
  afterEach(() => {
    host.homeDir = homeDir
  })

  it('match globs, relative ones below the base folder', () => {
    host.homeDir = () => '/home/u'
    const matches = (path: string, pattern: string) => matchesAllowedWritePath(path, [pattern], '/run')
    expect(matches('/home/u/notes/a/b.md', '~/notes/**')).toBe(true)
    // "~" is expanded in the path as well as in the pattern, so the two meet whichever side uses
    // it.
    expect(matches('~/notes/a.md', '/home/u/notes/?.md')).toBe(true)
    expect(matches('/run/plans/a/b', 'plans/**')).toBe(true)
    // A single `*` stops at a slash, and `a/b` has one.
    expect(matches('/run/plans/a/b', 'plans/*')).toBe(false)
    // The path is resolved first and becomes `/run/x`, which lies outside `plans`.
    expect(matches('/run/plans/../x', 'plans/**')).toBe(false)
    expect(matches('/work/plans/a', 'plans/**')).toBe(false)
    // Without a base folder the relative pattern isn't taken to start at the root of the disk.
    expect(matchesAllowedWritePath('/plans/a', ['plans/**'])).toBe(false)
  })

  it('lie in a folder only when no link leads out of it', () => {
    mkdirSync(join(folder, 'base'))
    // The link sits inside `base` but leads to the folder above the whole test folder.
    symlinkSync(tmpdir(), join(folder, 'base', 'link'))
    const isWithin = (path: string) => isPathWithinDirectory(join(folder, path), join(folder, 'base'))
    // `base/new/a` doesn't exist and still counts as inside. `base-other` merely begins with the
    // same letters.
    expect(['base', 'base/new/a', 'base/link/a', 'base-other/a'].map(isWithin)).toEqual([true, true, false, false])
    rmSync(folder, { recursive: true })
  })
})
