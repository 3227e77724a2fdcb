/** What the shell does to a word before the command sees it. "Arithmetic" is harmless, the others are not. */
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
  /** The words that a brace list makes of this one, when they are more or others than `text`. */
  braceWords?: string[]
}

/** NAME=value in front of a command. */
export interface AssignmentWord {
  type: 'AssignmentWord'
  text: string
}

export interface HereDocument {
  body: string
  /** False behind a quoted end mark: the shell then takes the body as it stands. */
  expands: boolean
}

export interface Redirect {
  type: 'Redirect'
  /** The operator, without a leading descriptor number. */
  op: { text: string }
  /** The target; for a here-document its end mark. */
  file: Word
  hereDocument?: HereDocument
}

export interface SimpleCommand {
  type: 'Command'
  name?: Word
  prefix?: (AssignmentWord | Redirect)[]
  suffix?: (Word | Redirect)[]
  /** Runs in the background, also when the "&" ends a pipeline or list that holds it. */
  async?: boolean
}

export interface Pipeline {
  type: 'Pipeline'
  commands: ShellNode[]
}

export interface LogicalExpression {
  type: 'LogicalExpression'
  op: '&&' | '||'
  left: ShellNode
  right: ShellNode
}

export interface Subshell {
  type: 'Subshell'
  list: CompoundList
  /** Redirects behind the closing parenthesis. */
  redirections?: Redirect[]
}

export interface CompoundList {
  type: 'CompoundList'
  commands: ShellNode[]
  /** Redirects behind the closing brace of a group. */
  redirections?: Redirect[]
}

/** A construct that is recognised by its first word and not read any further. */
export interface UnreadConstruct {
  type: 'If' | 'For' | 'While' | 'Until' | 'Case' | 'Function'
}

export interface Script {
  type: 'Script'
  commands: ShellNode[]
}

export type ShellNode =
  SimpleCommand | Pipeline | LogicalExpression | Subshell | CompoundList | UnreadConstruct | Script
