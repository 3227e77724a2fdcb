import type { Program } from '../programs/program'
import { programNamed } from '../programs/programs'
import { ASSIGNMENT } from './tokens'

/** Programs that do nothing with their words but print them. */
export const PRINTS_ITS_WORDS = /^(?:echo|printf)$/

/** The name of a program without its folder, in lower case and without ".exe". */
export const executableName = (word: string): string =>
  word
    .slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1)
    .toLowerCase()
    .replace(/\.exe$/, '')

/** What is known about the program that a word names. */
export const programOf = (word = ''): Program => programNamed(executableName(word))

/**
 * Where in a command's words the program stands that it runs in the end, behind assignments and words such as "sudo".
 * It may equal the number of words.
 */
export function getShellSegmentExecutableIndex(words: readonly string[]): number {
  let index = skipAssignments(words, 0)
  for (;;) {
    const { wraps } = programOf(words[index])
    if (!wraps) return index
    index = skipOptions(words, index + 1, wraps.optionsWithValue ?? '') + (wraps.operands ?? 0)
    if (wraps.takesAssignments) index = skipAssignments(words, index)
  }
}

function skipAssignments(words: readonly string[], start: number): number {
  let index = start
  while (ASSIGNMENT.test(words[index] ?? '')) index++
  return index
}

function skipOptions(words: readonly string[], start: number, withValue: string): number {
  let index = start
  for (let word = words[index]; word?.startsWith('-'); word = words[index]) {
    index++
    if (word === '--') break
    // In "-nu root" the value follows the last letter; in "-uroot" it is part of the word.
    const valueOption = /^-[^-]/.test(word) ? [...word.slice(1)].findIndex(letter => withValue.includes(letter)) : -1
    const takesNext = valueOption === -1 ? LONG_WITH_VALUE.has(word) : valueOption === word.length - 2
    if (takesNext) index++
  }
  return index
}

const LONG_WITH_VALUE = new Set([
  '--user',
  '--group',
  '--host',
  '--prompt',
  '--chdir',
  '--unset',
  '--signal',
  '--kill-after',
  '--adjustment',
  '--max-args',
  '--max-procs',
  '--delimiter',
  '--arg-file',
])

/** The text that a command has another shell run, such as "ls" in "bash -lc ls". */
export function getNestedShellText(words: readonly string[], index: number): string | undefined {
  const name = executableName(words[index] ?? '')
  if (name === 'eval') return words.slice(index + 1).join(' ')
  const isSwitch = programNamed(name).shell?.commandSwitch
  const at = isSwitch ? words.findIndex((word, position) => position > index && isSwitch.test(word)) : -1
  return at === -1 ? undefined : words.slice(at + 1).join(' ')
}

/** Whether a command hands a text to another shell. "find" and "xargs" can do so with any of their arguments. */
export function invokesNestedShell(words: readonly string[]): boolean {
  const index = getShellSegmentExecutableIndex(words)
  if (getNestedShellText(words, index) !== undefined) return true
  const names = words.map(executableName)
  const runsArguments = names.slice(0, index + 1).some(name => {
    const { runsForFound, takesArgumentsFromInput } = programNamed(name)
    return runsForFound || takesArgumentsFromInput
  })
  if (!runsArguments) return false
  // Of several equal names the first has the most words behind it.
  return [...new Set(names.slice(1))].some(name => getNestedShellText(words, names.indexOf(name, 1)) !== undefined)
}

/** Where a program finds its own input. */
const STANDARD_INPUT = /^\/(?:dev\/stdin|dev\/fd\/\d+|proc\/self\/fd\/\d+)$/

/** Whether a command is a shell that takes its commands from the input. */
export function readsCommandsFromInput(words: readonly string[], index: number): boolean {
  const name = executableName(words[index] ?? '')
  const rest = words.slice(index + 1)
  if (name === 'source' || name === '.') return STANDARD_INPUT.test(rest[0] ?? '')
  if (name === 'at' || name === 'batch') return true
  // "sudo -s" starts a shell of its own.
  if (name === '') return words.some(word => /^-[A-Za-z]*[si]/.test(word)) && words.map(executableName).includes('sudo')
  if (!programNamed(name).shell?.readsInput) return false
  return (
    rest.every(word => word.startsWith('-') || STANDARD_INPUT.test(word)) ||
    rest.some(word => /^-[A-Za-z]*s[A-Za-z]*$/.test(word))
  )
}
