/*
 * Decides from PowerShell's syntax tree whether a command may run as read-only, and finds the file
 * that a command reads or writes. For the verdict, the tree is walked from the script block down
 * to the single command, and the first reason for a refusal ends the walk. Node types that are not
 * known are refused, so new syntax has to be admitted explicitly. Commands whose structure passes
 * are put back together as text, which must then get past the dangerous cmdlets, the dangerous
 * arguments and finally the patterns. Both halves must ask for availability before they parse,
 * because that check finds the path the parser uses.
 */
import type { ReadOnlyBashPattern } from '../../config/permission-rules/safe-mode-config'
import { debug } from '../../logging/debug-logger'
import type { CommandValidationResult, SubcommandResult, ValidationReason } from './command-validation'
import { findDangerousArgument } from './dangerous-arguments'
import { isPowerShellAvailable, parseCommand } from './powershell-parser'
import { unwrapPowerShellCommand } from './powershell-text'
import {
  extractFirstPositionalArg,
  extractParameterValue,
  findFirstPipelineCommand,
  findLastPipelineCommand,
  getCommandName,
  type PowerShellNode,
} from './powershell-tree'

/** Aliases only as far as they stand here. */
const DANGEROUS_CMDLETS: ReadonlySet<string> = new Set([
  ...['out-file', 'set-content', 'add-content', 'new-item', 'copy-item', 'move-item', 'remove-item', 'rename-item'],
  ...['clear-content', 'invoke-expression', 'iex', 'invoke-command', 'icm', 'start-process', 'start', 'saps'],
  ...['invoke-item', 'ii', 'invoke-webrequest', 'iwr', 'invoke-restmethod', 'irm'],
  ...['set-itemproperty', 'new-itemproperty', 'remove-itemproperty'],
  ...['stop-process', 'kill', 'stop-service', 'start-service', 'restart-service', 'set-service'],
  ...['del', 'rd', 'rm', 'rmdir', 'erase', 'ri', 'mi', 'ni', 'sp'],
])

/**
 * The entries of the set are in lower case; one with a capital letter would never be found.
 */
export const isDangerousCmdlet = (name: string): boolean => DANGEROUS_CMDLETS.has(name.toLowerCase())

/** Whether a PowerShell command only reads, by PowerShell's own syntax tree. */
export function validatePowerShellCommand(
  command: string,
  patterns: readonly ReadOnlyBashPattern[],
): CommandValidationResult {
  if (!isPowerShellAvailable()) {
    const explanation = 'PowerShell is not available on this system'
    return { allowed: false, reason: { type: 'powershell_unavailable', explanation } }
  }
  const { success, ast, error, parseErrors } = parseCommand(command)
  if (!success || !ast)
    return { allowed: false, reason: { type: 'parse_error', error: error ?? 'Unknown parse error' } }
  // PowerShell's parser can deliver a tree for faulty text as well, so a tree with errors is not
  // judged at all.
  if (parseErrors?.length) {
    const messages = parseErrors.map(problem => problem.Message).join('; ')
    return { allowed: false, reason: { type: 'parse_error', error: messages } }
  }
  const subcommandResults: SubcommandResult[] = []
  // The walk appends to subcommandResults as it goes. It stops at the first refusal, so commands
  // behind that point are missing from the list.
  const reason = refuseNode(ast, { patterns, subcommandResults })
  return {
    allowed: reason === undefined,
    ...(reason && { reason }),
    ...(subcommandResults.length > 0 && { subcommandResults }),
  }
}

/**
 * Handed down through the whole walk: the patterns are only read, while the results are collected
 * in the one shared array.
 */
interface Judgement {
  patterns: readonly ReadOnlyBashPattern[]
  subcommandResults: SubcommandResult[]
}

type Refusal = ValidationReason | undefined

/**
 * Takes the nodes in order and stops at the first refusal. Blocks that a script doesn't have
 * arrive as null or undefined and are skipped.
 */
function refuseFirst(nodes: readonly (PowerShellNode | null | undefined)[], judgement: Judgement): Refusal {
  for (const node of nodes) {
    const reason = node && refuseNode(node, judgement)
    if (reason) return reason
  }
  return undefined
}

/**
 * Handles the nodes that give a script its structure and passes the rest to
 * checkForDangerousConstructs, which refuses unknown types. That is how an if statement ends as a
 * parse_error without a case of its own.
 */
function refuseNode(node: PowerShellNode, judgement: Judgement): Refusal {
  switch (node.Type) {
    case 'ScriptBlockAst':
      // Parameters, attributes and the like can run code but are not part of the three blocks, so
      // the walk below would not meet them.
      if (node.HasDeclarations) return refuseUnsupported('declaration in front of a script')
      return refuseFirst([node.BeginBlock, node.ProcessBlock, node.EndBlock], judgement)
    case 'NamedBlockAst':
      return node.HasDeclarations ? refuseUnsupported('trap') : refuseFirst(node.Statements ?? [], judgement)
    case 'PipelineAst':
      if (node.Background) {
        const explanation = 'Background execution (&) could hide malicious activity'
        return { type: 'background_execution', explanation }
      }
      return refuseFirst(node.PipelineElements ?? [], judgement)
    case 'CommandAst':
      return refuseCommand(node, judgement)
    case 'CommandExpressionAst':
      // An expression can write a file without any command, as in "x" > out.txt, so its
      // redirections are checked before its value.
      return refuseRedirections(node) ?? (node.Expression ? refuseNode(node.Expression, judgement) : undefined)
    case 'AssignmentStatementAst':
      return { type: 'assignment', explanation: 'Variable assignment could modify state' }
    case 'SubExpressionAst':
      return { type: 'subexpression', explanation: '$(...) subexpressions execute embedded commands' }
    case 'ScriptBlockExpressionAst':
      return { type: 'script_block', explanation: 'Script blocks { } can execute arbitrary code' }
    default:
      return checkForDangerousConstructs(node)
  }
}

const refuseUnsupported = (construct: string): ValidationReason => ({
  type: 'parse_error',
  error: `Unsupported PowerShell construct: ${construct}`,
})

function refuseRedirections({ Redirections }: PowerShellNode): Refusal {
  for (const redirection of Redirections ?? []) {
    const target = redirection.Location?.Text ?? 'unknown'
    // Merges such as 2>&1 and output into $null create no file. A file redirection without a known
    // location counts as one to "unknown" and is refused.
    if (redirection.Type !== 'FileRedirectionAst' || target.toLowerCase() === '$null') continue
    return { type: 'redirect', target, explanation: `File redirection to "${target}" writes to filesystem` }
  }
  return undefined
}

/**
 * Looks at the structure first: the operator in front, the redirections, then each element. Only
 * when none of them objects is the command's text built and judged by refuseParts. Refusals made
 * here add nothing to subcommandResults.
 */
function refuseCommand(node: PowerShellNode, judgement: Judgement): Refusal {
  if (node.InvocationOperator === 'Dot') {
    return { type: 'dot_sourcing', explanation: 'Dot-sourcing (.) executes scripts in current scope' }
  }
  if (node.InvocationOperator === 'Ampersand') {
    return { type: 'script_block', explanation: 'Call operator (&) executes commands/scripts' }
  }
  const redirection = refuseRedirections(node)
  if (redirection) return redirection
  const parts: string[] = []
  for (const element of node.CommandElements ?? []) {
    // This has to precede the use of the element's text, since a pattern could match the text of
    // an element that holds a command, such as (rm x).
    const reason = checkForDangerousConstructs(element)
    if (reason) return reason
    const text = getElementText(element)
    // An empty argument is left out of the text that the patterns see.
    if (text) parts.push(text)
  }
  return refuseParts(parts, judgement)
}

/**
 * The three checks run from strict to permissive: a dangerous cmdlet or argument is refused before
 * the patterns are asked, so not even a pattern that matches everything can admit it. Each way out
 * records one result for the command.
 */
function refuseParts(parts: readonly string[], judgement: Judgement): Refusal {
  const command = parts.join(' ')
  const [name = ''] = parts
  const refuse = (reason: string, explanation = reason): ValidationReason => {
    judgement.subcommandResults.push({ command, allowed: false, reason })
    return { type: 'unsafe_command', command, explanation }
  }
  if (isDangerousCmdlet(name)) return refuse(`Cmdlet "${name}" can modify system state`)
  // Behind "--%", and around a double quote, programs get several arguments for what is one text here.
  const args = parts.flatMap(part => (/["\s]/.test(part) ? [part, ...part.split(/["\s]+/)] : [part]))
  // The single part a" --pre=x "b is checked as a whole and also as a, --pre=x and b, so an option
  // inside it is seen.
  const danger = findDangerousArgument(args.map(text => ({ text })))
  if (danger) return refuse(danger.reason, danger.explanation)
  // Joining with spaces loses the borders between parts. A program whose name is the one string
  // "git status" would look like git with a subcommand, so a name with whitespace is refused, and
  // so is an empty one.
  if (!/^\S+$/.test(name) || !judgement.patterns.some(pattern => matchesIgnoringCase(pattern, command))) {
    return refuse('Not in read-only allowlist', 'Command is not in the read-only allowlist')
  }
  judgement.subcommandResults.push({ command, allowed: true })
  return undefined
}

/** PowerShell knows its commands in any letter case. */
const matchesIgnoringCase = ({ regex }: ReadOnlyBashPattern, command: string): boolean =>
  regex.test(command) || (!regex.ignoreCase && new RegExp(regex.source, `${regex.flags}i`).test(command))

/**
 * Strings lose their quotes here, so 'ls' in quotes is judged like plain ls. Variables are written
 * as $name, and other elements keep their source text.
 */
function getElementText({ Type, Text, Value, VariablePath }: PowerShellNode): string {
  if (Type === 'StringConstantExpressionAst') return Value ?? ''
  return Type === 'VariableExpressionAst' ? `$${VariablePath ?? ''}` : Text
}

const CODE_METHOD = 'Method invocation could execute code'

/** Only what is known to be a plain value passes: every other node can hold commands of its own. */
function checkForDangerousConstructs(node: PowerShellNode): Refusal {
  const found = `(found: ${node.Text})`
  switch (node.Type) {
    case 'StringConstantExpressionAst':
    case 'ConstantExpressionAst':
    case 'VariableExpressionAst':
      return undefined
    case 'CommandParameterAst':
      // With a colon, as in -Path:(rm x), the value sits inside the parameter node and would
      // otherwise go unchecked.
      return node.Argument ? checkForDangerousConstructs(node.Argument) : undefined
    case 'ArrayLiteralAst':
      // Without its elements nobody can tell what is in the list.
      if (!node.Elements) return refuseUnsupported(node.Type)
      // Elements are judged by the same rules, so a,(rm x) is refused because of its parentheses.
      return node.Elements.map(checkForDangerousConstructs).find(reason => reason)
    case 'ExpandableStringExpressionAst':
      // Looked for first, so that the explanation shows the whole string. Other nested expressions
      // are judged one by one: "$x" passes, while a method call inside the string is refused.
      if (node.NestedExpressions?.some(nested => nested.Type === 'SubExpressionAst')) {
        return { type: 'subexpression', explanation: `String contains $(...) subexpression ${found}` }
      }
      return node.NestedExpressions?.map(checkForDangerousConstructs).find(reason => reason)
    case 'SubExpressionAst':
      return { type: 'subexpression', explanation: `$(...) subexpression executes embedded commands ${found}` }
    case 'ScriptBlockExpressionAst':
      return { type: 'script_block', explanation: `Script block { } can execute arbitrary code ${found}` }
    case 'InvokeMemberExpressionAst':
      return { type: 'invoke_expression', explanation: `${CODE_METHOD} ${found}` }
    // Parentheses, casts, hashtables and whatever else has no case above end here.
    default:
      return refuseUnsupported(node.Type)
  }
}

/**
 * Both lists are compared with text in lower case and must be written that way.
 */
const WRITE_CMDLETS = ['out-file', 'set-content', 'add-content']
const READ_CMDLETS = ['get-content', 'gc', 'type']

/** The file that the last command of the first pipeline writes. */
export function extractPowerShellWriteTarget(command: string): string | null {
  const target = extractTarget(command, WRITE_CMDLETS, findLastPipelineCommand, ['filepath', 'path'])
  if (target) debug('[PowerShellValidator] Extracted write target:', target)
  return target
}

/** The file that the first command of the first pipeline reads. */
export const extractPowerShellReadTarget = (command: string): string | null =>
  extractTarget(command, READ_CMDLETS, findFirstPipelineCommand, ['path', 'literalpath'])

/**
 * Narrows down in steps: a text search, the tree, the name of the found command, then its
 * arguments. Null means that no file was found, whether PowerShell is absent, the parse failed or
 * the command is another one.
 */
function extractTarget(
  command: string,
  cmdlets: readonly string[],
  find: typeof findFirstPipelineCommand,
  parameters: readonly string[],
): string | null {
  // The tree of an outer powershell call would show the script as a mere string, so the script is
  // taken out and parsed by itself.
  const script = unwrapPowerShellCommand(command) ?? command
  const lowerCase = script.toLowerCase()
  // Most commands name none of them, and asking PowerShell costs a process.
  if (!cmdlets.some(cmdlet => lowerCase.includes(cmdlet)) || !isPowerShellAvailable()) return null
  const found = find(parseCommand(script).ast)
  // The text search also hits arguments, as in "echo out-file", so the name in the tree has the
  // last word. A failed parse has no tree and ends here too.
  if (!found || !cmdlets.includes(getCommandName(found)?.toLowerCase() ?? '')) return null
  // A named parameter wins over position. For Out-File -Encoding utf8 out.txt there is none of the
  // wanted names, so the fallback skips the parameter with its value and returns "out.txt".
  return extractParameterValue(found, parameters) ?? extractFirstPositionalArg(found)
}
