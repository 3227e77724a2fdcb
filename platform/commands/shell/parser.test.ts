/*
 * Pins down how command text becomes a tree: which words each simple command gets, which texts are
 * refused, which expansions a word carries and which commands count as background ones. Rows about
 * words go through readCommands, which flattens the tree, while the others inspect the nodes
 * directly. One group switches the shared host.platform, because a quoted here-document in a
 * substitution is read more strictly on macOS.
 */
import { describe, expect, it } from 'vitest'
import { host } from '../host'
import { childNodes, parseShell, type ShellNode } from './parser'

/** The words of every simple command, in the order in which they stand. */
function readCommands(text: string): string[][] {
  const commands: string[][] = []
  const nodes: ShellNode[] = [parseShell(text)]
  // Works with a stack instead of recursion. Only simple commands are collected; groups, pipelines
  // and lists just hand on their children.
  for (let node = nodes.pop(); node; node = nodes.pop()) {
    if (node.type === 'Command') {
      // The suffix mixes words with redirects, and a command of assignments alone has no name, so
      // both are filtered out by type.
      const words = [node.name, ...(node.suffix ?? [])].filter(item => item?.type === 'Word')
      commands.push(words.map(word => word.text))
    }
    // Reversed because pop takes the last one: for "a | b" the stack gets b, then a, and a comes
    // out first.
    nodes.push(...childNodes(node).toReversed())
  }
  return commands
}

describe('parseShell', () => {
  // What Bash itself hands to its commands.
  it.each<[text: string, commands: string[][]]>([
    [
      'grep "foo$" a.ts|head -5',
      [
        ['grep', 'foo$', 'a.ts'],
        ['head', '-5'],
      ],
    ],
    ['a "b c"\'d\'\\ e  f\\\ng ""', [['a', 'b cd e', 'fg', '']]],
    ['a "x\\"\\$\\y"', [['a', 'x"$\\y']]],
    ["a $'\\x2ddel\\145te\\t'", [['a', '-delete\t']]],
    ['a b#c #d', [['a', 'b#c']]],
    ['a {b,c{1..3}}x "{d,e}" {f} {} g{,h}', [['a', 'bx', 'c1x', 'c2x', 'c3x', '{d,e}', '{f}', '{}', 'g', 'gh']]],
    ['a {b,"c,d"} {e,\\,}', [['a', 'b', 'c,d', 'e', ',']]],
    ['a 2>&1 b >c d2>e', [['a', 'b', 'd2']]],
    ['(a; { b && c; }) || d &\ne', [['a'], ['b'], ['c'], ['d'], ['e']]],
    ["a <<E; b\n$x c\\\nE\nE\nc <<-'F'\nE\\\n\tF\nd", [['a'], ['b'], ['c'], ['d']]],
    ['a |& \n b', [['a'], ['b']]],
    ["a \"x $(cat <<'E'\nit's `b`\n\n$c\n\nE\n)\"", [['a', "x it's `b`\n\n$c"]]],
    ['a "$(cat <<-"E"\n\tb\n\tE\n)" "$(cat << \'E\'\nE\n)"', [['a', 'b', '']]],
  ])('reads %j', (text, commands) => {
    // In the row with "<<E" the backslash joins "c" and the first "E" into one line, so the second
    // "E" ends the document. Behind the quoted 'F' a backslash joins nothing, and the line with
    // the tab ends it.
    expect(readCommands(text)).toEqual(commands)
  })

  it.each([
    ['an open quote', ['a "b', "a 'b", 'a `b', 'a $(b', 'a ${b', "a $'b", 'a \\']],
    ['a missing part', ['a |', '&& a', 'a >', 'a;;b', '(a', '{ a', 'a)', '()', 'a & ; b', '{ }', '(a) b']],
    // Bash runs what stands behind the mark in front of the parenthesis.
    ['a document that ends earlier than it seems', ['a "$(cat <<\'E\'\nE;b)\nE\n)"', "a $(b <<'E'\nE;c)\nE\n)"]],
    ['a here-document without an end', ['a <<E', 'a <<E\nb', 'a <<E\nE\\\nF', 'a <<$(b)\nc\n$(b)']],
    [
      'what shells read in different ways',
      ['((a))', 'a $[1]', "a $'\\''", 'a {b,c}}', 'a b}', 'a[1 2]=3', 'a @(b|c)', 'a &>b c'],
    ],
    ['a target that Bash expands twice', ["a >&'$(b)'"]],
    ['an operator on two lines', ['a &\\\n& b', 'a $\\\n(b)', 'a <\\\n<E']],
    ['words with a meaning of their own', ['time a', '! a', '[[ a ]]', 'coproc a']],
  ])('refuses %s', (_, texts) => {
    const accepted = texts.filter(text => {
      try {
        // The returned tree is truthy, so a text stays in the list exactly when it parsed. A
        // failure then names the accepted texts.
        return parseShell(text)
      } catch {
        return false
      }
    })
    expect(accepted).toEqual([])
  })

  it.each([
    ['a $b', ['ParameterExpansion']],
    ['a "x$(b)`c`"', ['CommandExpansion', 'CommandExpansion']],
    [`a "\${x:-$(b)}"`, ['ParameterExpansion', 'CommandExpansion']],
    ['a <(b)', ['ProcessSubstitution']],
    ['a $((1 + (2 << 3)))', ['ArithmeticExpansion']],
    ['a $((b[$(c)]))', ['CommandExpansion', 'CommandExpansion']],
    ['a \'$b\' \\$c "\\`d\\`" $ "$"', []],
  ])('finds the expansions of %j', (text, types) => {
    const [command] = parseShell(text).commands
    const words = command?.type === 'Command' ? (command.suffix ?? []) : []
    expect(words.flatMap(word => (word.type === 'Word' ? (word.expansion ?? []) : [])).map(({ type }) => type)).toEqual(
      types,
    )
  })

  it.each([
    ['feat(ui): two words', true],
    ['a)"; touch x; echo "(b', false],
    ["it's", false],
    ['(see #1)', false],
  ])('takes the document %j for its text where the old Bash of macOS does so too: %s', (text, isText) => {
    const { platform } = host
    host.platform = 'darwin'
    const [command] = parseShell(`echo "$(cat <<'E'\n${text}\nE\n)"`).commands
    // Put back before the expectation, so that a failed match doesn't leave the later tests on
    // macOS.
    host.platform = platform
    expect(command).toMatchObject({ suffix: [isText ? { text } : { expansion: [{ type: 'CommandExpansion' }] }] })
  })

  it('marks everything that runs in the background', () => {
    const asyncNames = (text: string) => {
      // Looks one level below the top, which is enough to reach b and c inside their pipeline.
      const nodes = parseShell(text).commands.flatMap(node => [node, ...childNodes(node)])
      return nodes.flatMap(node => (node.type === 'Command' && node.async ? [node.name?.text] : []))
    }
    expect(asyncNames('a; b | c & d')).toEqual(['b', 'c'])
  })
})
