/*
 * Checks what the helpers say about a whole command: its simple commands, the program that each
 * starts, whether a shell runs within the shell, whether wildcards change and which files are
 * written. Many rows differ only in quoting, letter case or position, and so fix the border
 * between two answers. For text that can't be read with certainty, the splitter is expected to
 * give too many parts rather than miss one.
 */
import { describe, expect, it } from 'vitest'
import {
  changesShellGlobSemantics,
  getShellSegmentExecutableIndex,
  splitShellCommandSegments,
  tokenizeShellSegment,
  usesNestedShellEvaluation,
} from './segments'
import { extractBashWriteTarget, extractBashWriteTargets, looksLikePotentialWrite } from './write-targets'

describe('splitShellCommandSegments', () => {
  it.each([
    ["a 'b;c' | d && e\nf &", ["a 'b;c'", 'd', 'e', 'f']],
    ['(a) || { b; }', ['a', '{ b', '}']],
    ['a "$(b; c `d`)"', ['a "$(b; c `d`)"', 'b', 'c `d`', 'd']],
    ["bash <<'E'\na; b\nE", ["bash <<'E'", 'a', 'b']],
    ["cat <<'E'\na; b\nE", ["cat <<'E'"]],
    ["echo 'a b' | sh -s", ["echo 'a b'", 'sh -s', 'a b']],
  ])('takes %j apart', (command, segments) => {
    // The order counts: commands inside substitutions come behind all those of the text around
    // them, and what a shell may read from its input comes last.
    expect(splitShellCommandSegments(command)).toEqual(segments)
  })

  it('gives every possible command of a text that no shell could read for certain', () => {
    // Taken for a here-document, "<<2" would swallow the "rm" line up to the "2"; taken for
    // arithmetic, it leaves that line a command.
    expect(splitShellCommandSegments('((1<<2))\nrm -rf /\n2')).toContain('rm -rf /')
    expect(splitShellCommandSegments('echo "a; rm -rf /')).toContain('rm -rf /')
  })
})

it.each([
  ['A=1 B="x y" ls', 'ls'],
  ['sudo -nu root -- rm x', 'rm'],
  ['env -i -u A B=1 nohup timeout -k 5 10 rm x', 'rm'],
  ['{rm x', 'rm'],
  ['xargs -n 1 -I{} rm {}', 'rm'],
])('finds the program of %j', (segment, program) => {
  const words = tokenizeShellSegment(segment)
  expect(words[getShellSegmentExecutableIndex(words)]).toBe(program)
})

it.each([
  ['echo "a $(b)"', true],
  ["echo 'a $(b)'", false],
  ['bash -lc ls', true],
  ['/bin/zsh -c ls', true],
  ['pwsh -Command Get-Date', true],
  ['cmd /C dir', true],
  ['e"val" $X', true],
  ['bash script.sh', false],
  ['bash -C x', false],
  ["find . -name x -exec sh -c 'ls' ';'", true],
  ['ls | xargs bash -c ls', true],
  ['find . -name eval', true],
])('knows whether %j runs a shell within the shell', (command, nested) => {
  // "find . -name eval" shows that the answer leans towards true: the word counts even as a mere
  // argument.
  expect(usesNestedShellEvaluation(command)).toBe(nested)
})

it.each([
  ['shopt -s globstar; ls **/*.md', true],
  ['setopt globdots', true],
  ['GLOBIGNORE=x; cat *', true],
  ['shopt -s histappend', false],
  ['echo shopt globstar', false],
])('knows whether %j changes wildcards', (command, changes) => {
  expect(changesShellGlobSemantics(command)).toBe(changes)
})

describe('write targets', () => {
  it.each([
    ['echo hi > "/tmp/a b.txt"', '/tmp/a b.txt'],
    ['echo hi >> log.txt', 'log.txt'],
    ["bash -c 'echo hi > out.txt'", 'out.txt'],
    ['ls 2>&1', null],
    ['echo hi > /dev/null', null],
    ['echo "a > b"', null],
    ["Set-Content -Path 'C:\\x.txt'", 'C:\\x.txt'],
    ['powershell -Command "Get-Process | Out-File -FilePath \\"a b.txt\\""', 'a b.txt'],
  ])('of %j is %j', (command, target) => {
    expect(extractBashWriteTarget(command)).toBe(target)
  })

  it('are all found', () => {
    expect(extractBashWriteTargets('a > /dev/null 2> b; (c) > d &> "e f"')).toEqual(['b', 'd', 'e f'])
  })

  it('are guessed from the look of a command', () => {
    // This is only a guess, so "ls 2>&1" counts here although no target is extracted from it
    // above.
    const looks = ['ls 2>&1', 'a >b', 'x | Out-File y', 'a >= b', 'a >>> b', 'ls'].map(looksLikePotentialWrite)
    expect(looks).toEqual([true, true, true, false, false, false])
  })
})
