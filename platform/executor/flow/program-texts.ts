import { operandsOf } from '../../commands/programs/program'
import {
  executableName,
  getShellSegmentExecutableIndex,
  PRINTS_ITS_WORDS,
  programOf,
  readsCommandsFromInput,
} from '../../commands/shell/executables'
import { readShellSegments } from '../../commands/shell/segments'
import type { WordToken } from '../../commands/shell/tokens'

/** How the variables are named that hold what a web page says. */
export const FIELD_VARIABLE = 'KORVANE_FIELD_'

/** The outer shell puts the value in. Behind a backslash that is left to whoever reads the text again. */
const VALUE = new RegExp(String.raw`(?<=(?:^|[^\\])(?:\\\\)*)\$\{${FIELD_VARIABLE}`)

const hasValue = ({ raw, expansions }: WordToken): boolean => expansions.length > 0 && VALUE.test(raw)

/** Options behind which many programs take a command. */
const COMMAND_OPTION = /^(?:-[eFI]|-x|--(?:exec|rsh|rsync-path|to-command|use-compress-program|\w+-filter))$/
/** The same with the text in one word, as in "perl -ne'…'". */
const TEXT_IN_OPTION = /^(?:-\w*[ceEpr]['"$]|--(?:eval|exec|print|rsh|to-command|use-compress-program)=)/

/**
 * The program for which a value would be a part of its own text, such as python3 in `python3 -c "print('…')"`: what a web
 * page says would run there. Undefined when all values stay values.
 */
export function findProgramRunningValues(command: string, isReadAgain = false): string | undefined {
  const segments = readShellSegments(command)
  if (!segments) return VALUE.test(command) ? command.split(/[\s'"`();|&]+/).find(runsTexts) : undefined
  const isPrinted = segments.some(
    ({ words, redirects, hereDocuments }) =>
      hereDocuments.some(text => VALUE.test(text)) ||
      redirects.some(({ operator, target }) => operator === '<<<' && hasValue(target)) ||
      (words.some(({ text }) => PRINTS_ITS_WORDS.test(text)) && words.some(hasValue)),
  )
  for (const { words } of segments) {
    const texts = words.map(({ text }) => text)
    const program = words[getShellSegmentExecutableIndex(texts)]
    if (isReadAgain && program && hasValue(program)) return 'sh'
    if (PRINTS_ITS_WORDS.test(program?.text ?? '')) continue
    // Any word may be the program: others run it, as in "docker exec box python3 -c …".
    for (const [index, name = ''] of texts.entries()) {
      if (isPrinted && readsProgramFromInput(texts, index)) return name
      const shellText = findShellText(words, index)
      if (shellText && hasValue(shellText)) return name
      const ownTexts = findOwnTexts(words, index)
      if (ownTexts.some(({ text }) => text.includes(FIELD_VARIABLE))) return name
      const placeholder = isPrinted && findInputPlaceholder(texts.slice(0, index))
      if (placeholder && [...ownTexts, shellText].some(word => word?.text.includes(placeholder))) return name
      const inside = shellText && findProgramRunningValues(shellText.text, true)
      if (inside) return inside
    }
  }
  return undefined
}

/** The word that a program such as "xargs" replaces by its input in the command that it runs. */
function findInputPlaceholder(before: readonly string[]): string | undefined {
  const index = before.findIndex(word => programOf(word).takesArgumentsFromInput)
  return programOf(before[index]).placeholder?.(before.slice(index + 1))
}

function runsTexts(word: string): boolean {
  const { shell, findScriptCommands, readsWordsAgain } = programOf(word)
  return Boolean(shell || findScriptCommands || readsWordsAgain) || word === 'eval'
}

/** What a shell finds behind its switch. The words after it are arguments. */
function findShellText(words: readonly WordToken[], index: number): WordToken | undefined {
  const name = executableName(words[index]?.text ?? '')
  const rest = words.slice(index + 1)
  if (name === 'eval') return rest.length === 1 ? rest[0] : undefined
  const { shell } = programOf(name)
  const at = shell && !shell.takesWords ? rest.findIndex(({ text }) => shell.commandSwitch.test(text)) : -1
  return at === -1 ? undefined : rest[at + 1]
}

/** The words that a program takes for code of its own language, or hands to a shell that reads them again. */
function findOwnTexts(words: readonly WordToken[], index: number): WordToken[] {
  const name = executableName(words[index]?.text ?? '')
  const rest = words.slice(index + 1)
  const { shell, texts, findScriptCommands, findCommandTexts, readsWordsAgain } = programOf(name)
  if (readsWordsAgain || shell?.takesWords || (name === 'eval' && rest.length > 1)) return rest
  if (findScriptCommands) {
    const scripts = texts ? texts(rest.map(({ text }) => text)).scripts : rest.keys()
    return [...(scripts ? Array.from(scripts, at => rest[at] ?? []).flat() : rest), ...rest.filter(isOptionWithText)]
  }
  if (!findCommandTexts) return []
  return rest.filter((word, at) => isOptionWithText(word) || COMMAND_OPTION.test(rest[at - 1]?.text ?? ''))
}

const isOptionWithText = ({ raw }: WordToken): boolean => TEXT_IN_OPTION.test(raw)

function readsProgramFromInput(words: readonly string[], index: number): boolean {
  if (readsCommandsFromInput(words, index)) return true
  const rest = words.slice(index + 1)
  const { readsScriptFromInput, readsWordsAgain } = programOf(words[index])
  const files = operandsOf(rest).length
  // With the name of a machine alone, "ssh" has a shell there read the input.
  return readsWordsAgain ? files === 1 : readsScriptFromInput === true && (files === 0 || rest.includes('-'))
}
