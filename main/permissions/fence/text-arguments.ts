import type { WordToken } from '../shell/tokens'
import type { PlacedCommand } from './fence-types'

interface MessageRule {
  action: RegExp
  /** Stands in front of the message, or is one word with it. */
  option: RegExp
}

const MESSAGES: Readonly<Record<string, MessageRule>> = {
  git: { action: /^(?:commit|merge|notes|stash|tag)$/, option: /^(?:-[aenpqsv]*m|--message(?:=|$))/ },
  gh: { action: /^(?:issue|pr|release)$/, option: /^(?:-[bnt]$|--(?:body|notes|title)(?:=|$))/ },
}

interface ScriptRule {
  /** With any other option nobody knows where the script stands. */
  plain: RegExp
  /** The next word belongs to it. */
  withValue?: RegExp
  /** How the script names a file that it reads or writes. */
  file?: RegExp
}

const AWK: ScriptRule = { plain: /^-[Fv]/, withValue: /^-[Fv]$/, file: /([<>])\s*"([^"]+)"/g }

const SCRIPTS: Readonly<Record<string, ScriptRule>> = {
  awk: AWK,
  gawk: AWK,
  grep: { plain: /^-(?!-regexp|-file|[A-Za-z]*f$)/, withValue: /^-[ABCdm]$/ },
  rg: { plain: /^-(?!-regexp|-file|[A-Za-z]*f$)/, withValue: /^-[ABCEMTdgjmrt]$/ },
  sed: {
    plain: /^-(?:[nErsuz]*(?:e|i|i\.\w+|ie)?|-(?:in-place|quiet|regexp-extended))$/,
    file: /(?<![A-Za-z_])[giIMp\d]*([rRwW])[ \t]+([^\n]+)/g,
  },
}

export interface TextArguments {
  /** For people, such as the message of a commit. No file is opened by it. */
  messages: ReadonlySet<WordToken>
  /** Patterns and scripts, such as "/x/d" for "sed". They can hold paths, and are none themselves. */
  scripts: ReadonlySet<WordToken>
  scriptFiles: readonly { path: string; isWritten: boolean }[]
}

/** The words of a command that its program takes for something else than a path. */
export function findTextArguments({ words, texts, executableIndex }: PlacedCommand): TextArguments {
  const name = texts[executableIndex] ?? ''
  const args = words.slice(executableIndex + 1).filter(({ text }) => text !== '')
  // Brace lists make several words of one.
  const isClear = words.length === texts.length
  const scriptRule = isClear && Object.hasOwn(SCRIPTS, name) ? SCRIPTS[name] : undefined
  const scripts = scriptRule ? findScripts(args, scriptRule) : []
  const { file } = scriptRule ?? {}
  return {
    messages: new Set(isClear && Object.hasOwn(MESSAGES, name) ? findMessages(args, MESSAGES[name]) : []),
    scripts: new Set(scripts),
    scriptFiles: file ? scripts.flatMap(({ text }) => Array.from(text.matchAll(file), toScriptFile)) : [],
  }
}

const toScriptFile = ([, operator = '', path = '']: RegExpExecArray) => ({ path, isWritten: /[>wW]/.test(operator) })

function findMessages(args: readonly WordToken[], rule: MessageRule | undefined): WordToken[] {
  const action = args.find(({ text }, index) => !text.startsWith('-') && !/^-[cC]$/.test(args[index - 1]?.text ?? ''))
  if (!rule?.action.test(action?.text ?? '')) return []
  return args.flatMap((word, index) => {
    const option = rule.option.exec(word.text)?.[0]
    if (option === undefined) return []
    const message = option === word.text && !option.endsWith('=') ? args[index + 1] : word
    // The shell may make several words of one with variables or wildcards outside quotes.
    return message?.expansions.length === 0 && message.marks.length === 0 ? [message] : []
  })
}

function findScripts(args: readonly WordToken[], { plain, withValue }: ScriptRule): WordToken[] {
  if (args.some(({ text }) => text.startsWith('-') && !plain.test(text))) return []
  const follows = (index: number, option: RegExp | undefined) => option?.test(args[index - 1]?.text ?? '') ?? false
  const named = args.filter((_, index) => follows(index, /^-[A-Za-z]*e$/))
  if (named.length > 0) return named
  return args.filter(({ text }, index) => !text.startsWith('-') && !follows(index, withValue)).slice(0, 1)
}
