import {
  executableName,
  getShellSegmentExecutableIndex,
  readsCommandsFromInput,
} from '../../../platform/commands/shell/executables'
import { lexShell } from '../../../platform/commands/shell/lexer'
import {
  readShellSegment,
  type ShellSegment,
  segmentWords,
  splitShellCommandSegments,
} from '../../../platform/commands/shell/segments'
import type { LexedShell } from '../../../platform/commands/shell/tokens'
import type { PlacedCommand } from './fence-types'
import { findCommandsInScripts, findNestedCommands } from './nested-commands'
import { ShellVariables } from './shell-variables'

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
  unread: { text: string; folders: readonly string[]; isInScript?: boolean }[]
  variables: Omit<ShellVariables, 'learnFrom' | 'learnFromParenthesis'>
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

/** Every simple command of a text, also those that a shell within the shell will run. */
export function readPlacedCommands(text: string, tracking: FolderTracking): CommandReading {
  const reader = new CommandReader(tracking)
  reader.read(text, [tracking.start], 0)
  return reader
}

class CommandReader implements CommandReading {
  readonly commands: PlacedCommand[] = []
  readonly unread: CommandReading['unread'] = []
  readonly variables = new ShellVariables()
  isExcessive = false
  /** What the commands so far may print. */
  private readonly printedTexts: string[] = []
  private readonly madeFolders = new Set<string>()
  /** A shell in a function reads what the function is given. */
  private functionsReadCommands = false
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
  private readTokens(lexed: LexedShell, start: readonly string[], depth: number): Place {
    const { tokens } = lexed
    let place: Place = { now: start, afterChain: start }
    const around: Place[] = []
    let isChained = false
    let input: PlacedCommand | undefined

    for (let at = 0; at < tokens.length && !this.isExcessive; at++) {
      const token = tokens[at]
      if (token?.kind === 'operator') {
        const { operator } = token
        if (operator === '(') {
          const previous = tokens[at - 1]
          if (previous?.kind === 'word') {
            this.variables.learnFromParenthesis(previous.text, segmentWords(readShellSegment(lexed, at + 1).segment))
          }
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
      const { segment, expansions, end } = readShellSegment(lexed, at)
      at = end - 1
      for (const { inner } of expansions) if (inner) this.readTokens(inner, place.now, depth + 1)
      const next = tokens[end]
      const nextOperator = next?.kind === 'operator' ? next.operator : ''
      const isPiped = PIPES.has(nextOperator)
      const command = this.place(segment, place.now, { input, isPiped })
      this.add(command, depth)

      // In a pipeline and in the background a change of the folder ends with the command.
      const isSeparate = isPiped || nextOperator === '&'
      const change = input || isSeparate ? undefined : this.changeFolder(command)
      if (change) {
        const afterChain = isChained ? [...change.possible, ...place.afterChain] : change.possible
        place = { now: change.entered, afterChain: unique(afterChain) }
      }
      input = command
    }
    return place
  }

  private place(
    segment: ShellSegment,
    folders: readonly string[],
    pipe: Pick<PlacedCommand, 'input' | 'isPiped'>,
  ): PlacedCommand {
    const texts = segmentWords(segment)
    const workFolder = findWorkFolder(texts)
    const entered = workFolder && this.tracking.enter(folders[0] ?? '', workFolder)
    return {
      ...segment,
      ...pipe,
      texts,
      executableIndex: getShellSegmentExecutableIndex(texts),
      folders: entered ? unique([...folders, entered]) : folders,
    }
  }

  private add(command: PlacedCommand, depth: number): void {
    this.variables.learnFrom(command)
    const start = this.commands.length
    for (const text of [...findNestedCommands(command), ...this.commandsFromInput(command)]) {
      this.spendStep()
      this.read(text, command.folders, depth + 1)
    }
    if (runsElsewhere(command)) for (const nested of this.commands.slice(start)) nested.isRemote = true
    this.readScripts(command, depth)
    this.commands.push(command)
    if (this.printedTexts.length <= MAX_STEPS) this.printedTexts.push(...printableTexts(command))
  }

  private readScripts(command: PlacedCommand, depth: number): void {
    const commandStart = this.commands.length
    const unreadStart = this.unread.length
    for (const text of findCommandsInScripts(command)) {
      // A long script may start many, and nobody would think of splitting it.
      if (this.steps > MAX_STEPS / 2) break
      this.spendStep()
      this.read(text, command.folders, depth + 1)
    }
    for (const found of [...this.commands.slice(commandStart), ...this.unread.slice(unreadStart)])
      found.isInScript = true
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
    const program = texts[executableIndex] ?? ''
    const isSourced = hasSubstitution && /^(?:source|\.)$/.test(program)
    if (isSourced || readsCommandsFromInput(ownWords, executableIndex)) {
      this.functionsReadCommands ||= this.variables.hasFunctions
    } else if (!this.functionsReadCommands || !this.variables.isFunction(program)) return []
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
    const targets = target ? this.variables.substitute(target).filter(text => text !== '-') : ['~']
    const changes = targets.map(text => {
      const entered = folders.flatMap(folder => this.tracking.enter(folder, text) ?? [])
      const existing = entered.find(folder => this.madeFolders.has(folder) || this.tracking.exists(folder))
      if (existing !== undefined) return { entered: [existing], possible: [existing] }
      return { entered: entered.slice(0, 1), possible: [...entered.slice(0, 1), ...folders] }
    })
    const entered = unique(changes.flatMap(change => change.entered))
    return entered.length > 0 ? { entered, possible: unique(changes.flatMap(change => change.possible)) } : undefined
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

/** Some options of "ssh" name commands for this machine. */
const runsElsewhere = ({ texts, executableIndex }: PlacedCommand): boolean =>
  executableName(texts[executableIndex] ?? '') === 'ssh' && !texts.some(text => /command=/i.test(text))

/** Such as "tar -C build": the program looks there for what its other words name. */
function findWorkFolder(texts: readonly string[]): string | undefined {
  const at = texts.findIndex(text => /^(?:-C|--(?:directory|chdir)(?:=|$))/.test(text))
  return texts[at]?.replace(/^(?:-C|--\w+=?)/, '') || (at === -1 ? undefined : texts[at + 1])
}

const printableTexts = ({ hereDocuments, texts: words, executableIndex }: PlacedCommand): string[] => {
  const printed = words.slice(executableIndex + 1)
  const texts = [...hereDocuments, printed.join(' '), ...printed.filter(text => /\s/.test(text))]
  return texts.filter(text => text.trim() !== '').slice(0, MAX_STEPS + 1)
}

const unique = (folders: readonly string[]): string[] => [...new Set(folders)].slice(0, MAX_FOLDERS)
