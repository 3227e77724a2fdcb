import {
  executableName,
  getNestedShellText,
  getShellSegmentExecutableIndex,
  readsCommandsFromInput,
} from '../shell/executables'
import { lexShell } from '../shell/lexer'
import { quoteShellArgument } from '../shell/quote'
import { type ShellSegment, segmentWords, splitShellCommandSegments } from '../shell/segments'
import type { HereDocumentBody, LexedExpansion, LexedShell, WordToken } from '../shell/tokens'

/** A simple command and what is known about the place where it runs. */
export interface PlacedCommand extends Omit<ShellSegment, 'source'> {
  /** The words as the program gets them. */
  texts: string[]
  /** Where the program stands among them. */
  executableIndex: number
  /** The folders in which it may run, the likeliest first. */
  folders: readonly string[]
  /** The command whose output it reads. */
  input?: PlacedCommand
}

/** How the folder changes of a command are followed. */
export interface FolderTracking {
  start: string
  /** Undefined for a target that nobody can know. */
  enter(folder: string, target: string): string | undefined
  exists(folder: string): boolean
}

export interface CommandReading {
  commands: PlacedCommand[]
  /** Single commands that can't be read with certainty. */
  unread: { text: string; folders: readonly string[] }[]
  /** What the command itself gives its variables, as far as it is plain. */
  variables: ReadonlyMap<string, readonly string[]>
  /** There is more in it than can be judged at once. */
  isExcessive: boolean
}

/** The folders in which the next command may run. */
interface Place {
  now: readonly string[]
  /** A chain of "&&" may have ended before it changed the folder. */
  afterChain: readonly string[]
}

interface FolderChange {
  entered: string[]
  /** Also where the next command runs if the change fails. */
  possible: string[]
}

const PIPES = new Set(['|', '|&'])

/** Followed folder changes and texts read again. Every one of them takes time. */
const MAX_STEPS = 200
const MAX_PIECES = 1000
const MAX_DEPTH = 5
const MAX_FOLDERS = 8
const MAX_VALUES = 8

/** Every simple command of a text, also those that a shell within the shell will run. */
export function readPlacedCommands(text: string, tracking: FolderTracking): CommandReading {
  const reader = new CommandReader(tracking)
  reader.read(text, [tracking.start], 0)
  return reader
}

class CommandReader implements CommandReading {
  readonly commands: PlacedCommand[] = []
  readonly unread: CommandReading['unread'] = []
  readonly variables = new Map<string, string[]>()
  isExcessive = false
  /** What the commands so far may print. */
  private readonly printedTexts: string[] = []
  private readonly madeFolders = new Set<string>()
  private steps = 0

  constructor(private readonly tracking: FolderTracking) {}

  read(text: string, folders: readonly string[], depth: number): void {
    if (depth > MAX_DEPTH) this.isExcessive = true
    if (this.isExcessive) return
    const lexed = lexIfCertain(text)
    if (lexed) this.readTokens(lexed, folders, depth)
    else this.readPieces(text, folders, depth)
  }

  /** One construct that the lexer refuses must not hide the commands around it. */
  private readPieces(text: string, start: readonly string[], depth: number): void {
    const pieces = splitShellCommandSegments(text)
    if (pieces.length > MAX_PIECES) this.isExcessive = true
    let folders = start
    for (const piece of this.isExcessive ? [] : pieces) {
      const lexed = lexIfCertain(piece)
      if (lexed) {
        const { now, afterChain } = this.readTokens(lexed, folders, depth)
        folders = unique([...now, ...afterChain])
      } else this.unread.push({ text: piece, folders })
    }
  }

  /** Gives the place behind the last command. */
  private readTokens({ tokens }: LexedShell, start: readonly string[], depth: number): Place {
    let place: Place = { now: start, afterChain: start }
    const around: Place[] = []
    let isChained = false
    let input: PlacedCommand | undefined

    for (let at = 0; at < tokens.length && !this.isExcessive; at++) {
      const token = tokens[at]
      if (token?.kind === 'operator') {
        const { operator } = token
        if (operator === '(') {
          around.push(place)
          place = { now: place.now, afterChain: place.now }
        } else if (operator === ')') place = around.pop() ?? place
        else if (!PIPES.has(operator)) {
          isChained = operator === '&&'
          if (!isChained) place = { now: place.afterChain, afterChain: place.afterChain }
          input = undefined
        }
        continue
      }
      const { command, expansions, end } = readCommand(tokens, at, { folders: place.now, input })
      at = end - 1
      for (const { inner } of expansions) if (inner) this.readTokens(inner, place.now, depth + 1)
      this.add(command, depth)

      const next = tokens[end]
      // In a pipeline and in the background a change of the folder ends with the command.
      const isSeparate = next?.kind === 'operator' && (PIPES.has(next.operator) || next.operator === '&')
      const change = input || isSeparate ? undefined : this.changeFolder(command)
      if (change) {
        const afterChain = isChained ? [...change.possible, ...place.afterChain] : change.possible
        place = { now: change.entered, afterChain: unique(afterChain) }
      }
      input = command
    }
    return place
  }

  private add(command: PlacedCommand, depth: number): void {
    this.rememberVariables(command)
    for (const text of [...nestedTexts(command), ...this.commandsFromInput(command)]) {
      this.spendStep()
      this.read(text, command.folders, depth + 1)
    }
    this.commands.push(command)
    if (this.printedTexts.length <= MAX_STEPS) this.printedTexts.push(...printableTexts(command))
  }

  /** What a shell reads as commands: its here-documents and whatever the commands before it print. */
  private commandsFromInput({
    words,
    texts,
    executableIndex,
    redirects,
    hereDocuments,
    input,
  }: PlacedCommand): string[] {
    const hasSubstitution = words.some(word => word.expansions.some(({ type }) => type === 'ProcessSubstitution'))
    const ownWords = hasSubstitution ? texts.filter(text => !text.startsWith('<(')) : texts
    const isSourced = hasSubstitution && /^(?:source|\.)$/.test(texts[executableIndex] ?? '')
    if (!isSourced && !readsCommandsFromInput(ownWords, executableIndex)) return []
    const ownTexts = redirects.filter(({ operator }) => operator === '<<<').map(({ target }) => target.text)
    const printed = input || hasSubstitution ? this.printedTexts : []
    return [...hereDocuments, ...ownTexts, ...printed].slice(0, MAX_STEPS + 1)
  }

  private changeFolder({ words, texts, executableIndex, folders }: PlacedCommand): FolderChange | undefined {
    const name = texts[executableIndex]
    if (name === 'mkdir') {
      const made = texts.slice(executableIndex + 1).filter(text => !text.startsWith('-'))
      for (const text of made) this.madeFolders.add(this.tracking.enter(folders[0] ?? '', text) ?? '')
    }
    if (name !== 'cd' && name !== 'pushd') return undefined
    this.spendStep()
    const target = words.slice(executableIndex + 1).find(word => !/^-./.test(word.text))
    const targets = target ? substituteVariables(target, this.variables).filter(text => text !== '-') : ['~']
    const changes = targets.map(text => {
      const entered = folders.flatMap(folder => this.tracking.enter(folder, text) ?? [])
      const existing = entered.find(folder => this.madeFolders.has(folder) || this.tracking.exists(folder))
      if (existing !== undefined) return { entered: [existing], possible: [existing] }
      return { entered: entered.slice(0, 1), possible: [...entered.slice(0, 1), ...folders] }
    })
    const entered = unique(changes.flatMap(change => change.entered))
    return entered.length > 0 ? { entered, possible: unique(changes.flatMap(change => change.possible)) } : undefined
  }

  private rememberVariables({ words, texts, executableIndex }: PlacedCommand): void {
    const declares = /^(?:export|declare|local|readonly|typeset)$/.test(texts[executableIndex] ?? '')
    for (const word of declares ? words : words.slice(0, executableIndex)) {
      const [, name] = /^([A-Za-z_]\w*)\+?=/.exec(word.text) ?? []
      if (!name) continue
      for (const text of substituteVariables(word, this.variables)) {
        this.rememberValue(name, text.slice(text.indexOf('=') + 1))
      }
    }
    const [loop, variable, , ...values] = texts
    if (loop === 'for' && variable) for (const value of values) this.rememberValue(variable, value)
  }

  private rememberValue(name: string, value: string): void {
    const values = this.variables.get(name) ?? []
    if (values.length < MAX_VALUES && !values.includes(value)) this.variables.set(name, [...values, value])
  }

  private spendStep(): void {
    if (++this.steps > MAX_STEPS) this.isExcessive = true
  }
}

function lexIfCertain(text: string): LexedShell | undefined {
  try {
    return lexShell(text)
  } catch {
    return undefined
  }
}

/** Reads up to the next operator. */
function readCommand(
  tokens: LexedShell['tokens'],
  start: number,
  place: Pick<PlacedCommand, 'folders' | 'input'>,
): { command: PlacedCommand; expansions: LexedExpansion[]; end: number } {
  const words: WordToken[] = []
  const redirects: PlacedCommand['redirects'] = []
  const documents: HereDocumentBody[] = []
  let at = start
  for (let token = tokens[at]; token && token.kind !== 'operator'; token = tokens[++at]) {
    if (token.kind === 'word') {
      words.push(token)
      continue
    }
    if (token.hereDocument) documents.push(token.hereDocument)
    const target = tokens[at + 1]
    if (target?.kind !== 'word') continue
    redirects.push({ operator: token.operator, target })
    at++
  }
  const hereDocuments = documents.map(({ body }) => body)
  const expansions = [...words, ...redirects.map(({ target }) => target), ...documents].flatMap(part => part.expansions)
  const texts = segmentWords({ source: '', words, redirects, hereDocuments })
  const executableIndex = getShellSegmentExecutableIndex(texts)
  return { command: { ...place, words, redirects, hereDocuments, texts, executableIndex }, expansions, end: at }
}

/** Programs that hand an argument with blanks to a shell. */
const TEXT_RUNNERS = new Set(['script', 'ssh', 'trap', 'watch'])

/** The texts among a command's words that a shell will read again. */
function nestedTexts({ texts, executableIndex }: PlacedCommand): string[] {
  const nested = getNestedShellText(texts, executableIndex)
  const name = executableName(texts[executableIndex] ?? '')
  if (name === 'find') return executedByFind(texts.slice(executableIndex + 1))
  const runsTexts =
    TEXT_RUNNERS.has(name) || texts.slice(0, executableIndex).some(text => /^(?:-S|--split-string)/.test(text))
  return [...(nested ? [nested] : []), ...(runsTexts ? texts.filter(text => /\s/.test(text)) : [])]
}

/** The command that "find" runs, with the folders in which it looks in the place of what it finds. */
function executedByFind(args: readonly string[]): string[] {
  const at = args.findIndex(arg => /^-(?:exec|execdir|ok|okdir)$/.test(arg))
  if (at === -1) return []
  const starts = args.slice(
    0,
    args.findIndex(arg => /^[-(!]/.test(arg)),
  )
  const command = args.slice(at + 1)
  const end = command.findIndex(arg => arg === ';' || arg === '+')
  const found = command.indexOf('{}')
  const words = command
    .slice(0, end === -1 ? undefined : end)
    .flatMap((arg, index) => (index === found ? starts : [arg.replaceAll('{}', () => starts[0] ?? '.')]))
  return [words.map(quoteShellArgument).join(' ')]
}

const printableTexts = ({ hereDocuments, texts: words, executableIndex }: PlacedCommand): string[] => {
  const printed = words.slice(executableIndex + 1)
  const texts = [...hereDocuments, printed.join(' '), ...printed.filter(text => /\s/.test(text))]
  return texts.filter(text => text.trim() !== '').slice(0, MAX_STEPS + 1)
}

const unique = (folders: readonly string[]): string[] => [...new Set(folders)].slice(0, MAX_FOLDERS)

/** The texts that a word may become; none when it depends on more than the given variables. */
export function substituteVariables(word: WordToken, variables: CommandReading['variables']): string[] {
  if (word.expansions.length === 0) return [word.text]
  if (word.expansions.some(({ type }) => type !== 'ParameterExpansion')) return []
  let texts = ['']
  for (const part of word.text.split(/(\$\w+|\$\{[^}]*\})/)) {
    const values = part.startsWith('$') ? valuesOf(part, variables) : [part]
    texts = texts.flatMap(text => values.map(value => text + value)).slice(0, MAX_VALUES)
  }
  return texts
}

function valuesOf(reference: string, variables: CommandReading['variables']): readonly string[] {
  const [, name = '', replacement] =
    /^\$\{?([A-Za-z_]\w*)(?::?[-=+](.*))?\}?$/s.exec(reference.replace(/\}$/, '')) ?? []
  if (name === 'HOME') return ['$HOME']
  return [...(variables.get(name) ?? []), ...(replacement === undefined ? [] : [replacement])]
}
