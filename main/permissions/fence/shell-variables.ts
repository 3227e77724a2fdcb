import { getNestedShellText, programOf } from '../../../platform/commands/shell/executables'
import type { LexedShell, WordToken } from '../../../platform/commands/shell/tokens'
import type { PlacedCommand } from './fence-types'

/** More are not looked at. */
const MAX_VALUES = 8
/** How many characters of values all words together can take in. */
const MAX_INSERTED = 100_000

const REFERENCE = /(\$(?:[A-Za-z_]\w*|[0-9@*!])|\$\{[^}]*\})/
const REFERENCE_PARTS = /^\$\{?([A-Za-z_]\w*|[0-9@*!])(?:\[[^\]]*\])?(?::?([-=+?])(.*))?/s

/** "$1" and "$@" can be any of the arguments. */
const ARGUMENTS = '@'

/** Every command finds these set, and the checks know them by these names. */
const GIVEN_VALUES: ReadonlyMap<string, string> = new Map([
  ['HOME', '$HOME'],
  ['PWD', '.'],
  ['TMPDIR', '$TMPDIR'],
])

/** They run a shell in an environment of their own. */
const OTHER_ENVIRONMENT = /^(?:doas|env|pkexec|runuser|su|sudo)$/

type ValuesOf = (name: string) => readonly string[]

/** What a text itself gives its variables, as far as it is plain. Each can have had several values. */
export class ShellVariables {
  private readonly values = new Map<string, string[]>()
  private readonly functionNames = new Set<string>()
  /** Where the names were searched that a variable holds. */
  private readonly searches = new Map<string, readonly string[]>()
  /** What "read" fills. Its input can stand behind the loop around it. */
  private readonly readNames = new Set<string>()
  private inserted = 0

  /** A parenthesis behind a word begins a list of values, as in "a=(x y)", or a function. */
  learnFromParenthesis(word: string, inside: readonly string[]): void {
    const [, name] = /^([A-Za-z_]\w*)\+?=$/.exec(word) ?? []
    if (name) this.set(name, inside)
    else this.functionNames.add(word)
  }

  /** Then a program may be something else than its name says. */
  get hasFunctions(): boolean {
    return this.functionNames.size > 0
  }

  isFunction(name: string): boolean {
    return this.functionNames.has(name)
  }

  learnFrom({ words, texts, executableIndex, redirects, input }: PlacedCommand): void {
    const program = texts[executableIndex] ?? ''
    const args = texts.slice(executableIndex + 1)
    const declares = /^(?:export|declare|local|readonly|typeset)$/.test(program)
    for (const word of declares ? words : words.slice(0, executableIndex)) {
      const [assignment, name] = /^([A-Za-z_]\w*)\+?=/.exec(word.text) ?? []
      if (assignment && name)
        this.set(
          name,
          this.substitute(word).map(text => text.slice(assignment.length)),
        )
      if (name) this.addSearch([name], this.searchedFolders([word]))
    }
    const [keyword, name] = texts
    if (keyword === 'for' && name) {
      const changing = words.slice(3).filter(word => word.expansions.length > 0)
      const written = new Set(changing.map(word => word.text))
      const plain = texts.slice(3).filter(text => !written.has(text))
      this.set(name, [...plain, ...changing.flatMap(word => this.substitute(word))])
      this.addSearch([name], this.searchedFolders(changing))
    }
    if (program === 'unset') for (const arg of args) this.set(arg, [''])
    if (keyword === 'function' && name) this.functionNames.add(name)
    if (program === 'alias') for (const arg of args) this.functionNames.add(arg.replace(/=.*$/s, ''))
    const runsShell = getNestedShellText(texts, executableIndex) !== undefined
    if (program === 'set' || this.functionNames.has(program) || runsShell) this.set(ARGUMENTS, args)
    const isShell = runsShell || programOf(program).shell !== undefined
    const isElsewhere = isShell && texts.slice(0, executableIndex + 1).some(text => OTHER_ENVIRONMENT.test(text))
    if (isElsewhere) this.set('TMPDIR', [''])
    const redirected = this.searchedFolders(redirects.map(({ target }) => target))
    if (keyword === 'done') this.addSearch([...this.readNames], redirected)
    if (/^(?:read|mapfile|readarray)$/.test(program)) {
      const given = redirects.filter(({ operator }) => operator === '<<<').map(({ target }) => target.text)
      const printed = input?.texts.slice(input.executableIndex + 1) ?? []
      const names = args.filter(arg => /^[A-Za-z_]\w*$/.test(arg))
      for (const name of names) {
        this.set(name, [...given, ...printed])
        this.readNames.add(name)
      }
      this.addSearch(names, [...redirected, ...foldersSearchedBy(input)])
    }
  }

  /**
   * The folders below which a search has found the names in these words, as in "$(find /)" and in a variable that was
   * read from it.
   */
  searchedFolders(words: readonly WordToken[]): string[] {
    return words.flatMap(word => [
      ...word.expansions.flatMap(({ inner }) => foldersSearchedIn(inner)),
      ...(word.expansions.length > 0 ? word.text.split(REFERENCE) : []).flatMap(
        part => this.searches.get(REFERENCE_PARTS.exec(part)?.[1] ?? '') ?? [],
      ),
    ])
  }

  private addSearch(names: readonly string[], folders: readonly string[]): void {
    if (folders.length === 0) return
    for (const name of names) {
      this.searches.set(name, [...new Set([...(this.searches.get(name) ?? []), ...folders])].slice(0, MAX_VALUES))
    }
  }

  /** The texts that a word may become; none when it depends on more than these variables. */
  substitute(word: WordToken): string[] {
    return this.combine(word, name => this.valuesOf(name, []))
  }

  /** The same when the variables that nothing has set are empty: "$a/" is "/" then. */
  substituteUnsetAsEmpty(word: WordToken): string[] {
    return this.combine(word, name => this.valuesOf(name, ['']))
  }

  private valuesOf(name: string, unset: readonly string[]): readonly string[] {
    const given = GIVEN_VALUES.get(name)
    const own = this.values.get(name)
    return given === undefined ? (own ?? unset) : [given, ...(own ?? [])]
  }

  /** From here on words are given as if their variables had no value. */
  get isExhausted(): boolean {
    return this.inserted > MAX_INSERTED
  }

  private combine(word: WordToken, valuesOf: ValuesOf): string[] {
    if (word.expansions.length === 0) return [word.text]
    if (word.expansions.some(({ type }) => type !== 'ParameterExpansion')) return []
    let texts = ['']
    for (const [index, part] of word.text.split(REFERENCE).entries()) {
      if (this.isExhausted) return []
      // Every second part is a reference.
      const values = index % 2 === 1 ? readReference(part, valuesOf) : [part]
      texts = texts.flatMap(text => values.map(value => text + value)).slice(0, MAX_VALUES)
      if (index % 2 === 1) for (const value of values) this.inserted += value.length * Math.max(texts.length, 1)
    }
    return texts
  }

  /** Without values the variable is only known to be set. */
  private set(name: string, values: readonly string[]): void {
    const known = this.values.get(name) ?? []
    this.values.set(name, [...new Set([...known, ...values])].slice(0, MAX_VALUES))
  }
}

/** Programs between the search and its reader, such as "sort", pass the names on. */
export function foldersSearchedBy(command: PlacedCommand | undefined): readonly string[] {
  for (let at = command; at; at = at.input) {
    const folders = programOf(at.texts[at.executableIndex]).searchesBelow?.(at.texts.slice(at.executableIndex + 1))
    if (folders) return folders
  }
  return []
}

function foldersSearchedIn(lexed: LexedShell | undefined): readonly string[] {
  const [name, ...args] = lexed?.tokens.flatMap(token => (token.kind === 'word' ? token.text : [])) ?? []
  return programOf(name).searchesBelow?.(args) ?? []
}

function readReference(reference: string, valuesOf: ValuesOf): readonly string[] {
  const [, name, operator, replacement = ''] = REFERENCE_PARTS.exec(reference.replace(/\}$/, '')) ?? []
  if (!name) return []
  const values = valuesOf(/^[0-9*]$/.test(name) ? ARGUMENTS : name)
  if (!operator) return values
  // With "?" the command ends when there is no value.
  return [...values.filter(value => value !== ''), ...(operator === '?' ? [] : [replacement])]
}
