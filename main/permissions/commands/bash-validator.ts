/*
 * Decides whether a Bash command only reads, by parsing it and walking the tree until something is
 * refused. Whatever the walk doesn't know is refused, so a command passes only when each of its
 * nodes does. A simple command goes through redirects, assignments and expansions first, and only
 * then are its words held against the patterns. The verdicts gather in one list that travels along
 * in the `Judgement`.
 */
import { errorText } from '../../../common/error-text'
import {
  childNodes,
  parseShell,
  type ShellNode,
  type SimpleCommand,
  type Word,
} from '../../../platform/commands/shell/parser'
import type { ReadOnlyBashPattern } from '../../config/permission-rules/safe-mode-config'
import { debug } from '../../logging/debug-logger'
import type { CommandValidationResult, SubcommandResult, ValidationReason, WriteScope } from './command-validation'
import { findDangerousArgument } from './dangerous-arguments'
import { findUnsafeRedirect } from './redirect-safety'
import { checkWordForExpansions } from './word-expansions'

export type { CommandValidationResult }

/** Whether a shell command only reads. Its output may go into the folders of the write scope. */
export function validateBashCommand(
  command: string,
  patterns: readonly ReadOnlyBashPattern[],
  writeScope?: WriteScope,
): CommandValidationResult {
  // Filled by `refuseWords` during the walk, so it may only be read after `findRefusal` has
  // returned.
  const subcommandResults: SubcommandResult[] = []
  // The two kinds are split because they are compared differently. `^git branch -d a$` is an
  // approval and skips the check of the arguments, while `^awk` is a pattern and doesn't.
  const reason = findRefusal(command, {
    patterns: patterns.filter(pattern => !isApproval(pattern)),
    approvals: patterns.filter(isApproval),
    writeScope,
    subcommandResults,
  })
  return {
    allowed: reason === undefined,
    ...(reason && { reason }),
    ...(subcommandResults.length > 0 && { subcommandResults }),
  }
}

interface Judgement {
  patterns: readonly ReadOnlyBashPattern[]
  /** Patterns that admit a single command. */
  approvals: readonly ReadOnlyBashPattern[]
  writeScope: WriteScope | undefined
  subcommandResults: SubcommandResult[]
}

/**
 * Returns the first refusal in the order of the text, or undefined when nothing is refused.
 */
function findRefusal(command: string, judgement: Judgement): ValidationReason | undefined {
  let root: ShellNode
  try {
    root = parseShell(command)
  } catch (error) {
    debug('[BashValidator] Parse error:', error)
    // Text that can't be parsed can't be judged, so it is refused.
    return { type: 'parse_error', error: errorText(error) }
  }
  // The tree can be as deep as the command is long, so this doesn't call itself.
  const nodes: ShellNode[] = [root]
  for (let node = nodes.pop(); node; node = nodes.pop()) {
    const reason = refuseNode(node, judgement)
    if (reason) return reason
    // The last node pushed is the first one popped, so the children go in backwards. For `ls; rm
    // -rf x; cat y` this judges `ls` first and stops at `rm`.
    for (const child of childNodes(node).toReversed()) nodes.push(child)
  }
  return undefined
}

function refuseNode(node: ShellNode, judgement: Judgement): ValidationReason | undefined {
  switch (node.type) {
    case 'Script':
    case 'Pipeline':
    case 'LogicalExpression':
    case 'Subshell':
      // These only hold other nodes, which the walk visits next.
      return undefined
    case 'CompoundList':
      // A redirect after a group applies to the whole group and belongs to none of the commands
      // inside, so it is judged here.
      return findUnsafeRedirect(node.redirects, judgement.writeScope)
    case 'Command':
      return refuseSimpleCommand(node, judgement)
    // A kind of node that the parser learns later is refused until it gets a case of its own.
    default:
      debug('[BashValidator] Unknown node type (blocked):', node.type)
      return {
        type: 'parse_error',
        error: `Unsupported shell construct: "${node.type}". Only simple commands, pipelines, logical expressions (&&/||), and subshells are supported in Explore mode`,
      }
  }
}

function refuseSimpleCommand(command: SimpleCommand, judgement: Judgement): ValidationReason | undefined {
  if (command.async) {
    return {
      type: 'background_execution',
      explanation: 'Background execution (&) runs commands asynchronously which could hide malicious activity',
    }
  }
  const { name, prefix = [], suffix = [] } = command
  // The name goes first because the later checks take the first word for the program.
  const items = [...(name ? [name] : []), ...prefix, ...suffix]
  // Whether a here-document may pass depends on the other redirects of its command.
  const unsafeRedirect = findUnsafeRedirect(
    items.filter(item => item.type === 'Redirect'),
    judgement.writeScope,
  )
  const words: Word[] = []
  for (const item of items) {
    if (item.type === 'AssignmentWord') {
      return {
        type: 'env_assignment',
        explanation: `Environment variable assignment "${item.text}" modifies command behavior (e.g., PATH hijacking, LD_PRELOAD injection)`,
      }
    }
    if (item.type === 'Redirect') {
      // The verdict covers all redirects together but is given at the first one in the list, so an
      // expansion in a word before it is reported instead.
      if (unsafeRedirect) return unsafeRedirect
      continue
    }
    const reason = checkWordForExpansions(item)
    if (reason) return reason
    // Only plain words are kept, so neither redirects nor assignments reach the patterns.
    words.push(item)
  }
  return refuseWords(words, command.source, judgement)
}

function refuseWords(words: readonly Word[], source: string, judgement: Judgement): ValidationReason | undefined {
  // The text has its quotes resolved: `build "a b"` and `build a b` look the same here. That suits
  // the patterns, but not the approvals, which use `raw` below.
  const command = words.map(word => word.text).join(' ')
  // Besides building the reason, this adds the refusal to the list, so it must be called once for
  // each refused command.
  const refuse = (reason: string, explanation = reason): ValidationReason => {
    judgement.subcommandResults.push({ command, allowed: false, reason })
    return { type: 'unsafe_command', command, explanation }
  }
  const written = words.map(word => word.raw).join(' ')
  // An approval may fit the words joined by single blanks or the command's own source. It spares
  // the command the check of its arguments and the patterns, but not the earlier checks for
  // redirects, assignments and expansions.
  if (!judgement.approvals.some(({ regex }) => regex.test(written) || regex.test(source))) {
    const danger = findDangerousArgument(words)
    if (danger) {
      const refusal = refuse(danger.reason, danger.explanation)
      // `refuse` has already run, so the command is in the list in both cases. Only the kind of
      // reason returned differs.
      return danger.isWildcard ? { type: 'wildcard_option', explanation: danger.explanation } : refusal
    }
    // A quoted blank makes a program called "cat x" of what the patterns take for "cat" and its argument.
    const isOneName = /^\S+$/.test(words[0]?.text ?? '')
    // A missing name counts as an empty one and fails this test, so a command made of redirects
    // alone is refused.
    if (!isOneName || !judgement.patterns.some(({ regex }) => regex.test(command))) {
      return refuse('Not in read-only allowlist', 'Command is not in the read-only allowlist')
    }
  }
  judgement.subcommandResults.push({ command, allowed: true })
  return undefined
}

/** A pattern without wildcards is a command that the user approved. It admits what is written the same, quotes and all. */
export const isApproval = ({ source }: ReadOnlyBashPattern): boolean =>
  /^\^(?:[^\\.*+?^${}()|[\]]|\\\W)*\$$/.test(source)
