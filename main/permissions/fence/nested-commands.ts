import { getNestedShellText, programOf } from '../../../platform/commands/shell/executables'
import { quoteShellArgument } from '../../../platform/commands/shell/quote'
import type { PlacedCommand } from './fence-types'

const BEFORE_TEXT = /^(?:-S|(?:-{0,2}[\w.-]+=)+!?)/

/** Variables whose value other programs run. */
const COMMAND_VARIABLE = /^\w*(?:ASKPASS|BROWSER|COMMAND|EDITOR|EXTERNAL_DIFF|LESSOPEN|PAGER|VISUAL)=./

/** The texts among a command's words that a shell will read again. */
export function findNestedCommands({ texts, executableIndex }: PlacedCommand): Set<string> {
  const program = programOf(texts[executableIndex])
  const args = texts.slice(executableIndex + 1)
  const nested = getNestedShellText(texts, executableIndex)
  const found = program.runsForFound?.(args)
  const split = texts
    .slice(0, executableIndex)
    .filter((text, index) => /\s/.test(text) && (texts[index - 1] === '-S' || /^(?:-S|--split-string)/.test(text)))
  const handedOn = [...split, ...(program.findCommandTexts?.(args) ?? [])]
  return new Set([
    ...(nested ? [nested] : []),
    ...handedOn.flatMap(text => [text, text.replace(BEFORE_TEXT, '')]),
    // The assignment itself would be read without end.
    ...texts.filter(text => COMMAND_VARIABLE.test(text)).map(text => text.replace(BEFORE_TEXT, '')),
    ...(found ? [found.map(quoteShellArgument).join(' ')] : []),
  ])
}

/** The commands in the scripts that an interpreter is given, among its words or in what it reads. */
export function findCommandsInScripts(command: PlacedCommand): Set<string> {
  const { texts, executableIndex, redirects, hereDocuments, input } = command
  const { findScriptCommands, readsScriptFromInput } = programOf(texts[executableIndex])
  if (!findScriptCommands) return new Set()
  const scripts = texts.slice(executableIndex + 1)
  if (readsScriptFromInput) {
    const given = redirects.filter(({ operator }) => operator === '<<<').map(({ target }) => target.text)
    scripts.push(...hereDocuments, ...given, ...(input?.texts.slice(input.executableIndex + 1) ?? []))
  }
  return new Set(scripts.flatMap(script => findScriptCommands(script)))
}
