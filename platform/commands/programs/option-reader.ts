import type { Arguments } from './program'

/** The options of a program whose meaning is certain. */
export interface KnownOptions {
  /** Letters that stand for themselves. */
  flags: string
  /** Letters with a value: the rest of the word or, behind the last letter, the next one. */
  withValue?: string
  /** Letters whose value can only be the rest of the word. */
  withSuffix?: string
  /** Long options: those without a value, those with one, and those that take two words. */
  long?: readonly string[]
}

export interface ReadArguments {
  /** Where the arguments stand that belong to no option. */
  operands: number[]
  /** Where the value of an option stands that is a word of its own. */
  valuesOf(...options: string[]): number[]
}

/** Undefined when an option is not known: then nobody can tell an operand from a value. */
export function readArguments(
  args: Arguments,
  { flags, withValue = '', withSuffix = '', long = [] }: KnownOptions,
): ReadArguments | undefined {
  const operands: number[] = []
  const values: { option: string; at: number }[] = []
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? ''
    if (arg === '--') {
      for (let rest = at + 1; rest < args.length; rest++) operands.push(rest)
      break
    }
    if (!arg.startsWith('-') || arg === '-') operands.push(at)
    else if (arg.startsWith('--')) {
      const [name = ''] = arg.split('=', 1)
      const valueCount = long.findIndex(names => names.split(' ').includes(name))
      if (valueCount === -1) return undefined
      if (arg.includes('=')) continue
      for (let index = 0; index < valueCount; index++) values.push({ option: name, at: ++at })
    } else {
      const end = [...arg].findIndex((letter, index) => index > 0 && !flags.includes(letter))
      const letter = arg[end] ?? ''
      if (end === -1 || withSuffix.includes(letter)) continue
      if (!withValue.includes(letter)) return undefined
      if (end === arg.length - 1) values.push({ option: `-${letter}`, at: ++at })
    }
  }
  return {
    operands,
    valuesOf: (...options) => values.filter(({ option }) => options.includes(option)).map(value => value.at),
  }
}
