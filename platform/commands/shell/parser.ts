import { lexShell } from './lexer'
import type {
  AssignmentWord,
  CompoundList,
  Redirect,
  Script,
  ShellNode,
  SimpleCommand,
  UnreadConstruct,
  Word,
} from './nodes'
import {
  ASSIGNMENT,
  type LexedShell,
  type RedirectToken,
  ShellSyntaxError,
  type ShellToken,
  type WordToken,
} from './tokens'
import { expandWordBraces } from './word-braces'

export type * from './nodes'

/**
 * Reads a command into a tree of simple commands, pipelines, lists and groups. Whatever it doesn't know for certain is
 * a ShellSyntaxError.
 */
export const parseShell = (command: string): Script => new Parser(lexShell(command)).readScript()

const UNREAD_CONSTRUCTS: Readonly<Record<string, UnreadConstruct['type']>> = {
  if: 'If',
  for: 'For',
  select: 'For',
  while: 'While',
  until: 'Until',
  case: 'Case',
  function: 'Function',
}

const UNSUPPORTED_WORDS = new Set(
  ['!', '((', '[[', ']]', '}', 'coproc', 'do', 'done', 'elif', 'else', 'esac', 'fi', 'in', 'then', 'time'].concat(
    // Words of zsh that stand before a command or open a construct.
    ['-', 'foreach', 'end', 'nocorrect', 'noglob', 'repeat'],
  ),
)

const MAX_DEPTH = 50

class Parser {
  private readonly text: string
  private readonly tokens: readonly ShellToken[]
  private at = 0
  private depth = 0
  /** Set behind a construct that is not read. */
  private hasStopped = false

  constructor(lexed: LexedShell) {
    this.text = lexed.text
    this.tokens = lexed.tokens
  }

  readScript(): Script {
    const commands = this.readList()
    if (this.at < this.tokens.length) this.refuseToken()
    return { type: 'Script', commands }
  }

  /** Reads up to the end, or to what closes the group around the list. */
  private readList(): ShellNode[] {
    const commands: ShellNode[] = []
    for (;;) {
      this.skipLineBreaks()
      if (this.at >= this.tokens.length || this.isOperator(')') || this.isPlainWord('}')) return commands
      const command = this.readLogicalExpression()
      commands.push(command)
      if (this.skipOperator('&')) markAsync(command)
      else if (!this.skipOperator(';') && !this.isOperator('\n')) return commands
    }
  }

  private readLogicalExpression(): ShellNode {
    let left = this.readPipeline()
    while (this.skipOperator('&&') || this.skipOperator('||')) {
      this.skipLineBreaks()
      left = { type: 'LogicalExpression', left, right: this.readPipeline() }
    }
    return left
  }

  private readPipeline(): ShellNode {
    const first = this.readCommand()
    const commands = [first]
    while (this.skipOperator('|') || this.skipOperator('|&')) {
      this.skipLineBreaks()
      commands.push(this.readCommand())
    }
    return commands.length === 1 ? first : { type: 'Pipeline', commands }
  }

  private readCommand(): ShellNode {
    if (this.skipOperator('(')) return { type: 'Subshell', list: this.readGroup(() => this.skipOperator(')')) }
    const token = this.tokens[this.at]
    if (token?.kind !== 'word' || token.quotedFrom !== undefined) return this.readSimpleCommand()
    if (this.skipPlainWord('{')) return this.readGroup(() => this.skipPlainWord('}'))
    if (Object.hasOwn(UNREAD_CONSTRUCTS, token.text)) return this.readConstruct(UNREAD_CONSTRUCTS[token.text])
    if (UNSUPPORTED_WORDS.has(token.text)) throw new ShellSyntaxError(`"${token.text}" is not supported here`)
    const next = this.tokens[this.at + 1]
    if (next?.kind === 'operator' && next.operator === '(') return this.readConstruct('Function')
    return this.readSimpleCommand()
  }

  private readGroup(close: () => boolean): CompoundList {
    if (++this.depth > MAX_DEPTH) throw new ShellSyntaxError('Groups are nested too deeply')
    const commands = this.readList()
    this.depth--
    if (!close() && !this.hasStopped) throw new ShellSyntaxError('A group is not closed')
    if (commands.length === 0) throw new ShellSyntaxError('A group is empty')
    const redirects: Redirect[] = []
    for (let token = this.tokens[this.at]; token?.kind === 'redirect'; token = this.tokens[this.at]) {
      redirects.push(this.readRedirect(token))
    }
    const next = this.tokens[this.at]
    if (next && (next.kind !== 'operator' || next.operator === '(')) this.refuseToken()
    return { type: 'CompoundList', commands, redirects }
  }

  /** Nobody runs a command that holds one of these, so there is no need to know where it ends. */
  private readConstruct(type: UnreadConstruct['type'] = 'Function'): UnreadConstruct {
    this.at = this.tokens.length
    this.hasStopped = true
    return { type }
  }

  private readSimpleCommand(): SimpleCommand {
    const start = this.tokens[this.at]
    const prefix: (AssignmentWord | Redirect)[] = []
    const suffix: (Word | Redirect)[] = []
    let name: Word | undefined
    for (let token = this.tokens[this.at]; token && token.kind !== 'operator'; token = this.tokens[this.at]) {
      if (token.kind === 'redirect') {
        ;(name ? suffix : prefix).push(this.readRedirect(token))
        continue
      }
      this.at++
      if (!name && isAssignment(token)) {
        prefix.push({ type: 'AssignmentWord', text: token.raw })
        continue
      }
      const words = toWords(token)
      if (!name) name = words.shift()
      suffix.push(...words)
    }
    const end = this.tokens[this.at - 1]
    if (!start || !end || (!name && prefix.length === 0)) this.refuseToken()
    if (this.isOperator('(')) this.refuseToken()
    return {
      type: 'Command',
      ...(name && { name }),
      ...(prefix.length > 0 && { prefix }),
      ...(suffix.length > 0 && { suffix }),
      source: this.text.slice(start.start, end.end),
    }
  }

  private readRedirect(redirect: RedirectToken): Redirect {
    const target = this.tokens[this.at + 1]
    if (target?.kind !== 'word') throw new ShellSyntaxError(`"${redirect.operator}" has no target`)
    this.at += 2
    const { hereDocument } = redirect
    return {
      type: 'Redirect',
      op: { text: redirect.operator },
      file: toWord(target, target.text),
      isLiteral: isLiteral(target),
      ...(hereDocument && { hereDocumentExpands: hereDocument.expansions.length > 0 }),
    }
  }

  private isOperator(operator: string): boolean {
    const token = this.tokens[this.at]
    return token?.kind === 'operator' && token.operator === operator
  }

  private skipOperator(operator: string): boolean {
    const isThere = this.isOperator(operator)
    if (isThere) this.at++
    return isThere
  }

  private skipLineBreaks(): void {
    while (this.skipOperator('\n')) {
      // Each turn skips one.
    }
  }

  private isPlainWord(text: string): boolean {
    const token = this.tokens[this.at]
    return token?.kind === 'word' && token.raw === text
  }

  private skipPlainWord(text: string): boolean {
    const isThere = this.isPlainWord(text)
    if (isThere) this.at++
    return isThere
  }

  private refuseToken(): never {
    const token = this.tokens[this.at]
    if (!token) throw new ShellSyntaxError('The command ends too early')
    throw new ShellSyntaxError(`Unexpected ${JSON.stringify(this.text.slice(token.start, token.end))}`)
  }
}

const isAssignment = ({ text, quotedFrom = text.length }: WordToken): boolean =>
  ASSIGNMENT.test(text.slice(0, quotedFrom))

/** One word, or as many as its brace lists make. */
function toWords(token: WordToken): Word[] {
  if (token.expansions.length > 0) return [toWord(token, token.raw)]
  const texts = expandWordBraces(token)
  // An alternative without text leaves no argument behind, unlike a pair of quotes.
  return texts.filter(text => text !== '' || token.quotedFrom !== undefined).map(text => toWord(token, text))
}

function toWord({ raw, text: plainText, marks, expansions }: WordToken, text: string): Word {
  const hasWildcard = marks.some(at => '*?['.includes(plainText[at] ?? ''))
  return {
    type: 'Word',
    text,
    raw,
    ...(expansions.length > 0 && { expansion: expansions.map(({ type }) => ({ type })) }),
    ...(hasWildcard && { hasWildcard }),
  }
}

/** A leading "~" is plain only as the user's own home folder. */
const isLiteral = ({ text, marks, expansions, quotedFrom = 2 }: WordToken): boolean =>
  expansions.length === 0 &&
  marks.every(at => text[at] === ',') &&
  (!text.startsWith('~') || (text.startsWith('~/') && quotedFrom >= 2))

/** The tree can be as deep as the command is long, so this doesn't call itself. */
function markAsync(root: ShellNode): void {
  const nodes = [root]
  for (let node = nodes.pop(); node; node = nodes.pop()) {
    if (node.type === 'Command') node.async = true
    else nodes.push(...childNodes(node))
  }
}

/** The nodes directly below a node, in the order in which they stand. */
export function childNodes(node: ShellNode): readonly ShellNode[] {
  switch (node.type) {
    case 'Script':
    case 'Pipeline':
    case 'CompoundList':
      return node.commands
    case 'LogicalExpression':
      return [node.left, node.right]
    case 'Subshell':
      return [node.list]
    default:
      return []
  }
}
