import { fileURLToPath } from 'node:url'
import { host } from '../../../platform/commands/host'
import { executableName, PRINTS_ITS_WORDS, programOf } from '../../../platform/commands/shell/executables'
import { scanPlainWords } from '../../../platform/commands/shell/plain-words'
import { ASSIGNMENT, type WordToken } from '../../../platform/commands/shell/tokens'
import { extractBashWriteTargets, isOutputDevice } from '../../../platform/commands/shell/write-targets'
import { looksLikePowerShell } from '../commands/powershell-text'
import type { PlacedCommand, SessionFolders } from './fence-types'
import {
  getInjectedRoots,
  isExistingFolder,
  normalizePathForFence,
  resolveRealFencePath,
  resolveWorkspaceFencePath,
} from './paths'
import { type CommandReading, readPlacedCommands } from './placed-commands'
import { isAroundInjectedRoot } from './sensitive-paths'
import { findTextArguments } from './text-arguments'

/** A part of a command that names a path, or could. */
export interface PathCandidate {
  /** Without quotes. */
  text: string
  /** Where it starts if it is relative. */
  folder: string
  /**
   * A "word" is taken for a path, even one that can't be resolved. A "part" of a word (the value of an option, a side of
   * a colon) and a "mention" inside a longer text count only when they lead somewhere forbidden; a mention only when
   * that belongs to the application.
   */
  kind: 'word' | 'part' | 'mention'
  /** Dollar signs in it stand for themselves. */
  isPlain: boolean
  /** It has unquoted braces. */
  hasBraces: boolean
  /** The shell puts the names of matching files in its place. */
  hasWildcard: boolean
  /** The command writes it by redirecting its output. */
  isRedirectTarget?: boolean
  /** It belongs to an option that names an output. */
  isOutputOption?: boolean
  /** The command goes through everything in it. */
  isWholeFolder?: boolean
}

export interface BashPathCandidates {
  candidates: PathCandidate[]
  /** There are more paths than can be judged at once. */
  isExcessive: boolean
}

const MAX_CANDIDATES = 1000

let last: { key: string; found: BashPathCandidates } | undefined

/** The paths that a command names, in the order in which they stand. */
export function extractBashPathCandidates(command: string, context: SessionFolders): BashPathCandidates {
  const { workspaceRootPath } = context
  const start = context.toolCwd ?? context.workingDirectory ?? workspaceRootPath
  const key = [workspaceRootPath, start, command].join('\0')
  if (last?.key !== key) {
    last = { key, found: findCandidates(command, workspaceRootPath, start) }
    // The fence and the question behind it share the answer. By the next call the folders may have changed.
    queueMicrotask(() => {
      last = undefined
    })
  }
  return last.found
}

function findCandidates(command: string, workspaceRootPath: string, start: string): BashPathCandidates {
  // PowerShell, which runs such a command there, knows no escapes by backslash.
  const isPowerShell = host.platform === 'win32' && looksLikePowerShell(command)
  const reading = readPlacedCommands(isPowerShell ? command.replaceAll('\\', '/') : command, {
    start,
    enter(folder, target) {
      const resolution = resolveWorkspaceFencePath(target, workspaceRootPath, folder)
      return resolution.ok ? resolution.path : undefined
    },
    exists: isExistingFolder,
  })
  const collector = new CandidateCollector(reading.variables)
  for (const placed of reading.commands) collector.addCommand(placed)
  for (const { text, folders, isInScript } of reading.unread) collector.addUnread(text, folders, isInScript)
  for (const text of findInternalMentions(command)) collector.add({ ...PLAIN, text, kind: 'mention' }, [start])
  for (const text of extractBashWriteTargets(command)) collector.addWriteTarget(text, start)
  const candidates = [...collector.candidates.values()]
  const isExcessive = reading.isExcessive || reading.variables.isExhausted || candidates.length > MAX_CANDIDATES
  return { candidates, isExcessive }
}

const PLAIN = { isPlain: true, hasBraces: false, hasWildcard: false }
const UNREAD = { isPlain: false, hasBraces: false, hasWildcard: false }
const FILE_ENDINGS = 'json|jsonl|txt|md|csv|tsv|xls|xlsx|pdf|png|jpg|jpeg|webp|zip|tar|gz|env|pem|key|token|secret'
const FILE_NAME = new RegExp(`(?:^|\\.)(?:${FILE_ENDINGS})$`, 'i')
const FILE_NAME_WITH_ENDING = new RegExp(`\\.(?:${FILE_ENDINGS})$`, 'i')
const URL_START = /^[a-z][a-z0-9+.-]*:\/\//i
/** "--name=value", "name=value" and short options with their value, as in "-Isrc" and "-sSo/tmp/x". */
const NAMED_VALUE = /^(--?[\w-]+=|-[A-Za-z]+(?=[^\w-])|-[A-Za-z]|[A-Za-z_]\w*\+?=)(.+)$/s
const OUTPUT_OPTION =
  /^(?:of|-[A-Za-z]*[oO]|-C|-t|--output(?:-\w+)*|--directory(?:-prefix)?|--target(?:-dir|-directory)?)$/
/** What they are given is left out, not read. */
const EXCLUDING_OPTION = /^--(?:exclude|exclude-dir|ignore|ignore-path)$/

const CURRENT_FOLDER = /^\$(?:PWD|\{PWD\})(?=$|[/:])/

const looksLikePath = (text: string): boolean =>
  /[/\\]/.test(text) || /^[.~]/.test(text) || /^\$(?:HOME|\{HOME\})$/.test(text) || FILE_NAME.test(text)

/** Naming it writes nothing there. */
const SYSTEM_PROGRAM = /^\/(?:usr\/(?:local\/)?|opt\/homebrew\/)?s?bin\/[\w.+-]+$/

interface WordRole {
  kind?: PathCandidate['kind']
  /** What the program replaces in it by the names of files. */
  placeholder?: string
  /** The target of a redirect is a path however it looks. */
  isTarget?: boolean
  isRedirectTarget?: boolean
}

class CandidateCollector {
  readonly candidates = new Map<string, PathCandidate>()
  private readonly foldersAroundInternal = new Map<string, boolean>()

  constructor(private readonly variables: CommandReading['variables']) {}

  add(candidate: Omit<PathCandidate, 'folder'>, folders: readonly string[]): void {
    if (this.candidates.size > MAX_CANDIDATES || isOutputDevice(candidate.text)) return
    for (const folder of folders) {
      const { kind, isOutputOption = '', isWholeFolder = '', text } = candidate
      const key = `${kind} ${isOutputOption} ${isWholeFolder} ${folder}\0${text}`
      if (!this.candidates.has(key)) this.candidates.set(key, { ...candidate, folder })
    }
  }

  addCommand(command: PlacedCommand): void {
    if (command.isRemote) return
    const { words, redirects, texts, executableIndex, folders } = command
    const name = executableName(texts[executableIndex] ?? '')
    const onlyPrints = executableIndex === 0 && PRINTS_ITS_WORDS.test(name) && !command.isPiped
    // Without a target it goes home.
    if (name === 'cd' && texts.length === executableIndex + 1) this.add({ ...PLAIN, text: '~', kind: 'word' }, folders)
    if (name === 'ps' && showsEnvironments(texts.slice(executableIndex + 1))) {
      this.add({ ...PLAIN, text: '/proc/self/environ', kind: 'mention' }, folders)
    }
    const placeholder = findPlaceholder(texts, executableIndex)
    const foldersAroundInternal = folders.filter(folder => this.containsInternal(folder))
    // A function may do something else with them than the program of its name.
    const known = this.variables.hasFunctions ? undefined : findTextArguments(command)
    for (const { path: text, isWritten } of known?.scriptFiles ?? []) {
      this.add({ ...PLAIN, text, kind: isWritten ? 'word' : 'part' }, folders)
    }
    for (const word of words) {
      if (command.isInScript && /[{}$%]/.test(word.text)) {
        this.add({ ...UNREAD, text: word.text, kind: 'part' }, folders)
        continue
      }
      if (known?.texts.has(word) || (word === words[executableIndex] && SYSTEM_PROGRAM.test(word.raw))) continue
      if (onlyPrints && /^[.~${}\w]*$/.test(word.text) && !FILE_NAME.test(word.text)) continue
      this.addWord(word, folders, { kind: known?.scripts.has(word) ? 'part' : 'word', placeholder })
      // There a single name can lead into the application's own folders.
      if (!looksLikePath(word.text)) this.add({ ...PLAIN, text: word.text, kind: 'mention' }, foldersAroundInternal)
    }
    const wordsByText = new Map(words.map(word => [word.text, word]))
    for (const path of programOf(texts[executableIndex]).wholeFolders?.(texts.slice(executableIndex + 1)) ?? []) {
      const word = wordsByText.get(path)
      for (const text of word ? this.variables.substituteUnsetAsEmpty(word) : [path]) {
        this.add({ ...UNREAD, text, kind: 'mention', isWholeFolder: true }, folders)
      }
    }
    for (const { operator, target } of redirects) {
      const isMark = operator === '<<' || operator === '<<-'
      const isDescriptor = /^[<>]&$/.test(operator) && /^(?:\d+-?|-)$/.test(target.text)
      if (isMark || isDescriptor) continue
      this.addWord(target, folders, { isTarget: operator !== '<<<', isRedirectTarget: operator.includes('>') })
    }
  }

  addWriteTarget(text: string, folder: string): void {
    const isKnown = [...this.candidates.values()].some(known => known.isRedirectTarget && known.text === text)
    if (!isKnown) this.add({ ...UNREAD, text, kind: 'word', isRedirectTarget: true }, [folder])
  }

  /** Reads a command that the lexer refuses: between quotes everything is one word. */
  addUnread(text: string, folders: readonly string[], isInScript = false): void {
    // Quotes inside a word would part it.
    const withoutQuotes = text.replace(/['"\\]/g, '').split(/[\s;|&()<>]+/)
    for (const word of new Set(withoutQuotes)) {
      const hasWildcard = /[*?[]/.test(word)
      if (hasWildcard || looksLikePath(word)) this.add({ ...UNREAD, text: word, kind: 'part', hasWildcard }, folders)
    }
    if (isInScript) return
    for (const word of new Set(scanPlainWords(text))) {
      const hasWildcard = /[*?[]/.test(word)
      if (ASSIGNMENT.test(word) || word.startsWith('-') || URL_START.test(word))
        this.addParts(word, folders, hasWildcard)
      else if (looksLikePath(word))
        this.add({ text: word, kind: 'word', isPlain: false, hasBraces: /[{}]/.test(word), hasWildcard }, folders)
    }
  }

  private containsInternal(folder: string): boolean {
    const known = this.foldersAroundInternal.get(folder)
    if (known !== undefined) return known
    const contains = isAroundInjectedRoot(folder)
    this.foldersAroundInternal.set(folder, contains)
    return contains
  }

  private addWord(
    word: WordToken,
    folders: readonly string[],
    { kind: wordKind = 'word', placeholder, isTarget = false, isRedirectTarget = false }: WordRole,
  ): void {
    if (placeholder && word.text !== placeholder && word.text.includes(placeholder)) {
      // Any name can come there.
      const text = word.text.replaceAll(placeholder, '*')
      this.addParts(text, folders, true)
      if (looksLikePath(text)) this.add({ ...UNREAD, text, kind: wordKind, hasWildcard: true }, folders)
      return
    }
    if (!isTarget && /^[\w-]*$/.test(word.raw) && !FILE_NAME.test(word.raw)) return
    // The commands of a substitution are read by themselves.
    if (word.expansions.some(({ type }) => type === 'ProcessSubstitution')) return
    const marks = word.marks.map(at => word.text[at]).join('')
    const hasWildcard = /[*?]|\[.*\]/.test(marks)
    const hasBraces = /[{}]/.test(marks)
    const text = word.expansions.length > 0 ? word.text.replace(CURRENT_FOLDER, '.') : word.text
    const written = { text, isPlain: word.expansions.length === 0, hasBraces, hasWildcard }
    for (const form of [{ ...written, kind: wordKind }, ...this.readVariables(word)]) {
      const { text, kind } = form
      const isQuotedTilde = word.quotedFrom === 0 && /^~[^/]/.test(text)
      if (text.trim() === '' || isQuotedTilde) continue
      this.addParts(text, folders, form.hasWildcard)
      if (!isTarget && (text.startsWith('-') || ASSIGNMENT.test(text) || URL_START.test(text))) continue
      const isPath = hasBraces ? text.split(/[{},]/).some(looksLikePath) : looksLikePath(text)
      if (isTarget || form.hasWildcard || isPath) {
        this.add({ ...form, ...(isRedirectTarget && kind === 'word' && { isRedirectTarget }) }, folders)
      }
    }
  }

  /** What the word is with the values that the command gives its variables. One without a value may be empty. */
  private readVariables(word: WordToken): Omit<PathCandidate, 'folder'>[] {
    if (word.expansions.length === 0) return []
    const whole = this.variables.substitute(word)
    // Outside quotes the shell parts a value at its blanks.
    const parts = word.raw.startsWith('"') ? [] : whole.flatMap(text => (/\s/.test(text) ? text.split(/\s+/) : []))
    const known = [...new Set([...whole, ...parts])]
    const possible = this.variables.substituteUnsetAsEmpty(word).filter(text => !whole.includes(text))
    const read = (kind: PathCandidate['kind']) => (text: string) => {
      return { ...UNREAD, text, kind, hasWildcard: /[*?[]/.test(text) }
    }
    return [...known.map(read('word')), ...possible.map(read('part'))]
  }

  /** Paths that are only a part of a word, as in "--file=a/b", "-Ia/b", "X=a/b", "a/b:/c", "x=@a/b" and "file:///a/b". */
  private addParts(word: string, folders: readonly string[], hasWildcard: boolean): void {
    const filePath = /^file:/i.test(word) ? readFileUrl(word) : undefined
    if (filePath !== undefined) this.add({ ...PLAIN, text: filePath, kind: 'word' }, folders)
    if (URL_START.test(word)) return
    const [, name = '', value = word] = NAMED_VALUE.exec(word) ?? []
    const option = name.replace(/\+?=$/, '')
    if (EXCLUDING_OPTION.test(option)) return
    const isOutputOption = OUTPUT_OPTION.test(option)
    if (name && URL_START.test(value)) {
      this.addParts(value, folders, hasWildcard)
      return
    }
    // Behind a colon with a blank a sentence goes on, not a list of paths.
    for (const part of /^[A-Za-z]:[/\\]/.test(value) ? [value] : value.split(/[:,;](?!\s|$)/)) {
      const text = part.replace(/^(?:[\w-]+=[@<]?|[\w-]*[@<])/, '')
      if (text === word || !(/[/\\]/.test(text) || /^[.~]/.test(text) || FILE_NAME_WITH_ENDING.test(text))) continue
      this.add({ ...UNREAD, text, kind: 'part', hasWildcard, ...(isOutputOption && { isOutputOption }) }, folders)
    }
  }
}

/** Such as "{}", behind "xargs" or "find". */
const findPlaceholder = (texts: readonly string[], executableIndex: number): string | undefined => {
  for (const [index, text] of texts.slice(0, executableIndex + 1).entries()) {
    const { placeholder } = programOf(text)
    if (placeholder) return placeholder(texts.slice(index + 1))
  }
  return undefined
}

/** "ps e" prints the variables of every process, "ps -e" does not. */
const showsEnvironments = (args: readonly string[]): boolean =>
  args.some((arg, index) => /^(?:(?=.*e)[acefghjlmrsuvwx]+|-E)$/.test(arg) && !args[index - 1]?.startsWith('-'))

function readFileUrl(url: string): string | undefined {
  try {
    return fileURLToPath(`file://${new URL(url).pathname}`)
  } catch {
    return undefined
  }
}

/** The places inside a text where a folder of the application is named, up to the next blank, quote or operator. */
function findInternalMentions(text: string): string[] {
  const slashed = text.replaceAll('\\', '/')
  // Where paths have no letter case, the mentions may lose theirs too.
  const isCaseless = normalizePathForFence('/A') === '/a'
  const haystack = isCaseless ? slashed.toLowerCase() : slashed
  const roots = getInjectedRoots().flatMap(root => [root, resolveRealFencePath(root) ?? root])
  const mentions = new Set<string>()
  for (const needle of new Set(roots.map(normalizePathForFence))) {
    for (let at = haystack.indexOf(needle); at !== -1; at = haystack.indexOf(needle, at + needle.length)) {
      const rest = /^[^\s'"`;|&()<>,]*/.exec(haystack.slice(at + needle.length, at + needle.length + 4096))?.[0] ?? ''
      mentions.add(needle + rest)
    }
  }
  for (const [path] of haystack.matchAll(/\/proc\/[^/\s]+\/(?:task\/[^/\s]+\/)?environ\b/g)) mentions.add(path)
  return [...mentions]
}
