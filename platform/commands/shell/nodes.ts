/** What the shell does to a word before the command sees it. Arithmetic is harmless, the others are not. */
export interface Expansion {
  type: 'CommandExpansion' | 'ProcessSubstitution' | 'ParameterExpansion' | 'ArithmeticExpansion'
}

export interface Word {
  type: 'Word'
  /** Without quotes and escapes. A word with an expansion keeps its raw text. */
  text: string
  /** As written. */
  raw: string
  expansion?: Expansion[]
  /** Whether the shell puts the names of matching files in its place. */
  hasWildcard?: boolean
}

/** NAME=value in front of a command. */
export interface AssignmentWord {
  type: 'AssignmentWord'
  text: string
}

export interface Redirect {
  type: 'Redirect'
  /** The operator, without a leading descriptor number. */
  op: { text: string }
  /** The target; for a here-document its end mark. */
  file: Word
  /** Whether the target is one fixed path. */
  isLiteral: boolean
  /** Whether the shell expands anything in the text of a here-document. */
  hereDocumentExpands?: boolean
}

export interface SimpleCommand {
  type: 'Command'
  name?: Word
  prefix?: (AssignmentWord | Redirect)[]
  /** Brace lists stand as the words that they make. */
  suffix?: (Word | Redirect)[]
  /** Runs in the background, also when the "&" ends a pipeline or list that holds it. */
  async?: boolean
  /** As written. */
  source: string
}

export interface Pipeline {
  type: 'Pipeline'
  commands: ShellNode[]
}

export interface LogicalExpression {
  type: 'LogicalExpression'
  left: ShellNode
  right: ShellNode
}

export interface Subshell {
  type: 'Subshell'
  list: CompoundList
}

/** The commands of a group or subshell, with the redirects behind it. */
export interface CompoundList {
  type: 'CompoundList'
  commands: ShellNode[]
  redirects: Redirect[]
}

/** A construct that is recognised by its first word. It and what follows are not read. */
export interface UnreadConstruct {
  type: 'If' | 'For' | 'While' | 'Until' | 'Case' | 'Function'
}

export interface Script {
  type: 'Script'
  commands: ShellNode[]
}

export type ShellNode =
  SimpleCommand | Pipeline | LogicalExpression | Subshell | CompoundList | UnreadConstruct | Script
