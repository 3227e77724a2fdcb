import { programNamed } from '../../../platform/commands/programs/programs'
import type { WordToken } from '../../../platform/commands/shell/tokens'
import type { PlacedCommand } from './fence-types'

export interface TextArguments {
  /** Messages, patterns and filters. No file is opened by them. */
  texts: ReadonlySet<WordToken>
  /** They can hold paths, and are none themselves. */
  scripts: ReadonlySet<WordToken>
  scriptFiles: readonly { path: string; isWritten: boolean }[]
}

/** The words of a command that its program takes for something else than a path. */
export function findTextArguments({ words, texts, executableIndex }: PlacedCommand): TextArguments {
  const args = words.slice(executableIndex + 1)
  // Brace lists make several words of one.
  const isClear = words.length === texts.length
  // By its name alone: a file of that name in some folder can be any program.
  const { texts: findTexts } = programNamed(texts[executableIndex] ?? '')
  const found = isClear ? findTexts?.(args.map(({ text }) => text)) : undefined
  const { texts: textPlaces = [], scripts: scriptPlaces = [], scriptFile } = found ?? {}
  const scripts = scriptPlaces.flatMap(place => args[place] ?? [])
  return {
    texts: new Set(textPlaces.flatMap(place => args[place] ?? []).filter(isOneWord)),
    scripts: new Set(scripts),
    scriptFiles: scriptFile ? scripts.flatMap(({ text }) => Array.from(text.matchAll(scriptFile), toScriptFile)) : [],
  }
}

/** The shell may make several words of one with variables or wildcards outside quotes. */
const isOneWord = ({ expansions, marks }: WordToken): boolean => expansions.length === 0 && marks.length === 0

const toScriptFile = ([, operator = '', path = '']: RegExpExecArray) => ({ path, isWritten: /[>wW]/.test(operator) })
