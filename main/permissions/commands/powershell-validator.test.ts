/*
 * Tests the PowerShell checks without a real PowerShell: a small shell script named pwsh, first on
 * the PATH, prints whatever syntax tree a test has stored. The text of a command therefore hardly
 * matters for validation; answer() and answerStatement() decide what the validator sees. Since the
 * parser keeps the path it found and its last result in module state, that state is reset around
 * each test, and commands are numbered to get a fresh parse.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { host } from '../../../platform/commands/host'
import { SAFE_MODE_CONFIG } from '../../config/permission-rules/safe-mode-config'
import { isPowerShellAvailable, parseCommand, resetPowerShell, setPowerShellValidatorRoot } from './powershell-parser'
import { looksLikePowerShell, unwrapPowerShellCommand } from './powershell-text'
import type { PowerShellNode } from './powershell-tree'
import {
  extractPowerShellReadTarget,
  extractPowerShellWriteTarget,
  validatePowerShellCommand,
} from './powershell-validator'
import { getBashRejectionReason } from './rejection'

const folder = mkdtempSync(join(tmpdir(), 'powershell-'))
const answerFile = join(folder, 'answer.json')
/**
 * Receives the last argument of a parse call, which is the encoded command.
 */
const argumentFile = join(folder, 'argument')
const { platform } = host

/** A program that answers like PowerShell: with the stored tree, and with 0 to the question whether it is there. */
beforeEach(() => {
  const program = join(folder, 'pwsh')
  // The empty loop leaves the last argument in $last. Only a parse call contains -File; the probe
  // with "exit 0" matches no case, prints nothing and ends with status 0.
  const lines = ['#!/bin/sh', 'for last; do :; done', `case "$*" in *-File*)`, `printf %s "$last" > '${argumentFile}'`]
  writeFileSync(program, [...lines, `cat '${answerFile}';; esac`].join('\n'))
  chmodSync(program, 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  // The reset also clears the validator root, so the root has to be set after it. Without the
  // reset, a path found by an earlier test would stay in use.
  resetPowerShell()
  setPowerShellValidatorRoot(folder)
})

afterEach(() => {
  vi.unstubAllEnvs()
  // Tests assign to the shared host object, and a platform left at win32 would change how later
  // tests judge their commands.
  host.platform = platform
  resetPowerShell()
})
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Adds the "Ast" ending, so callers write "Pipeline" for "PipelineAst".
 */
const node = (Type: string, Text: string, fields: Partial<PowerShellNode> = {}): PowerShellNode => ({
  Type: `${Type}Ast`,
  Text,
  ...fields,
})
const text = (value: string) => node('StringConstantExpression', value, { Value: value })
const parameter = (name: string) => node('CommandParameter', `-${name}`, { ParameterName: name })
/**
 * Plain strings become string constants. The command's own Text can stay empty because the
 * validator puts its text together from the elements.
 */
const command = (...elements: (string | PowerShellNode)[]) =>
  node('Command', '', {
    CommandElements: elements.map(element => (typeof element === 'string' ? text(element) : element)),
  })
const expression = (inner: PowerShellNode) => node('CommandExpression', inner.Text, { Expression: inner })
const fileRedirection = (target: string) => node('FileRedirection', '', { Location: text(target) })

function answer(...pipeline: PowerShellNode[]): void {
  const statement = node('Pipeline', '', { PipelineElements: pipeline })
  answerStatement(statement)
}

function answerStatement(statement: PowerShellNode, parseErrors: { Message: string }[] = []): void {
  // The same nesting that the validator and the search for the first pipeline walk through: script
  // block, end block, statements.
  const ast = node('ScriptBlock', '', { EndBlock: node('NamedBlock', '', { Statements: [statement] }) })
  writeFileSync(answerFile, JSON.stringify({ success: true, ast, parseErrors }))
}

let count = 0
/** Each text is new, since the last answer is kept. */
const judge = (patterns = SAFE_MODE_CONFIG.readOnlyBashPatterns) =>
  validatePowerShellCommand(`command ${++count}`, patterns)

/**
 * Admits every text, so a refusal in a test that uses it has to come from the tree or the
 * arguments and not from a missing pattern.
 */
const anything = [{ source: '.*', regex: /.*/ }]

describe('validatePowerShellCommand', () => {
  it('admits what the patterns admit, in any letter case', () => {
    answer(
      command('LS', 'src', parameter('Force')),
      command('cat', node('VariableExpression', '$x', { VariablePath: 'x' })),
    )
    // The second command is refused, yet the result of the first one stays in the list, since each
    // command is recorded as soon as it is judged.
    expect(judge()).toMatchObject({
      allowed: false,
      subcommandResults: [{ command: 'LS src -Force', allowed: true }, {}],
    })
  })

  // Each element stands alone in its pipeline. The third row passes a single string with quotes
  // inside, whose pieces are checked as arguments of their own; the last two hide a command in
  // parentheses, once directly and once within a list.
  it.each<[reason: string, PowerShellNode]>([
    ['unsafe_command', command('Remove-Item', 'x')],
    ['unsafe_command', command('rg', '--pre', 'x')],
    ['unsafe_command', command('rg', 'a" --pre=x "b')],
    ['redirect', { ...command('ls'), Redirections: [fileRedirection('out.txt')] }],
    ['redirect', { ...expression(text('x')), Redirections: [fileRedirection('out.txt')] }],
    ['dot_sourcing', { ...command('./x.ps1'), InvocationOperator: 'Dot' }],
    ['script_block', { ...command('notepad'), InvocationOperator: 'Ampersand' }],
    ['script_block', command('Where-Object', node('ScriptBlockExpression', '{ x }'))],
    [
      'subexpression',
      command(
        'echo',
        node('ExpandableStringExpression', '"$(x)"', { NestedExpressions: [node('SubExpression', '$(x)')] }),
      ),
    ],
    [
      'invoke_expression',
      expression(node('InvokeMemberExpression', "[IO.File]::Delete('x')", { Member: text('Delete') })),
    ],
    ['parse_error', command('ls', node('ParenExpression', '(rm x)'))],
    [
      'parse_error',
      command('ls', node('ArrayLiteral', 'a,(rm x)', { Elements: [text('a'), node('ParenExpression', '(rm x)')] })),
    ],
  ])('refuses as %s, whatever the patterns say', (type, element) => {
    answer(element)
    expect(judge(anything)).toMatchObject({ allowed: false, reason: { type } })
  })

  it('refuses statements other than pipelines, and everything that PowerShell cannot read', () => {
    answerStatement(node('AssignmentStatement', '$x = 1'))
    expect(judge(anything).reason?.type).toBe('assignment')
    answerStatement(node('IfStatement', 'if (1) { rm x }'))
    expect(judge(anything).reason?.type).toBe('parse_error')
    // An empty pipeline gives no reason for a refusal by itself, so this one can only come from
    // the parse errors, whose messages are joined.
    answerStatement(node('Pipeline', ''), [{ Message: 'One' }, { Message: 'Two' }])
    expect(judge(anything).reason).toEqual({ type: 'parse_error', error: 'One; Two' })
    // Text that is not JSON fails in the parser module, which returns a failure instead of
    // throwing.
    writeFileSync(answerFile, 'no JSON')
    expect(judge(anything).reason).toMatchObject({
      error: expect.stringContaining('Failed to parse PowerShell output'),
    })
  })

  it('lets stream merges and output into nothing pass', () => {
    // The target is compared without regard to letter case, and 2>&1 names no file.
    answer({ ...command('ls'), Redirections: [fileRedirection('$NULL'), node('MergingRedirection', '2>&1')] })
    expect(judge().allowed).toBe(true)
  })
})

it('hands any text to the parser script intact', () => {
  answer(command('ls'))
  // A leading dash, both kinds of quotes, a line break, a percent sign and a letter outside ASCII
  // would each be at risk on a plain command line.
  const command_ = '-x "a" \'b\' $(c) é\n%PATH%'
  // The availability check has to come first: parseCommand does not look for PowerShell itself and
  // fails while no path is known.
  expect(isPowerShellAvailable() && parseCommand(command_).success).toBe(true)
  expect(Buffer.from(readFileSync(argumentFile, 'utf8'), 'base64').toString()).toBe(command_)
})

it('judges by PowerShell on Windows only', () => {
  answer(command('Get-Item', 'x'))
  const config = { ...SAFE_MODE_CONFIG, readOnlyBashPatterns: [{ source: '^Get-Item', regex: /^Get-Item/ }] }
  // Backticks run a command in Bash but are the escape character in PowerShell, so the verdict on
  // the same text depends on the platform.
  const text_ = 'Get-Item `touch x`'
  expect(getBashRejectionReason(text_, config)).toMatchObject({ type: 'dangerous_substitution' })
  host.platform = 'win32'
  expect(getBashRejectionReason(text_, config)).toBeNull()
})

it('finds the file that a command writes or reads', () => {
  const writes = (...elements: (string | PowerShellNode)[]) => {
    answer(command('Get-Process'), command('Out-File', ...elements))
    // The text has to contain the cmdlet's name, or the extraction gives up before it asks for the
    // tree. The number keeps the previous tree from being used again.
    return extractPowerShellWriteTarget(`Out-File ${++count}`)
  }
  expect(writes(parameter('FilePath'), 'procs.txt')).toBe('procs.txt')
  // Neither -FilePath nor -Path is present, so the first positional argument counts: -Encoding is
  // skipped together with "utf8".
  expect(writes(parameter('Encoding'), 'utf8', 'out.txt')).toBe('out.txt')
  // -Append takes no value in PowerShell, but every parameter is treated as if it did, so
  // "out.txt" is skipped and nothing remains.
  expect(writes(parameter('Append'), 'out.txt')).toBeNull()
  answer(command('Get-Content', parameter('Path'), 'a.txt'), command('Select-Object'))
  expect(extractPowerShellReadTarget('Get-Content -Path a.txt | Select-Object')).toBe('a.txt')
})

it('recognises PowerShell by its look', () => {
  const commands = ['Get-ChildItem', 'gci', '$a | x', 'ls test-data', 'a -eq b', '@{a=1}', 'cat notes.txt', 'a@b {']
  // The first six show one sign or another. In "a@b {" the two characters of "@{" don't stand
  // together.
  expect(commands.filter(looksLikePowerShell)).toEqual(commands.slice(0, 6))
  expect(unwrapPowerShellCommand('powershell.exe -NoProfile -Command "echo \\"a\\""')).toBe('echo "a"')
  expect(unwrapPowerShellCommand("pwsh -Command 'a'")).toBeNull()
  expect(unwrapPowerShellCommand('pwsh -File "a"')).toBeNull()
})
