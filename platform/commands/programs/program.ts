export type Arguments = readonly string[]

/** What the checks know about a program. Each of them asks one question of the record. */
export interface Program {
  /** It runs the command that stands behind it. */
  wraps?: Wrapper
  /** More arguments for it, or for the command that it runs, come from its input. */
  takesArgumentsFromInput?: boolean
  /** It is a shell: what stands behind the switch is a command again, and without one it reads commands from its input. */
  shell?: Shell
  /** Those of its arguments that a shell will read. */
  findCommandTexts?: (args: Arguments) => readonly string[]
  /** All its words make up one text, which a shell reads again. */
  readsWordsAgain?: boolean
  /** The commands that a shell will read, in a script that the program is given. */
  findScriptCommands?: (script: string) => readonly string[]
  /** It takes a script from its input too. */
  readsScriptFromInput?: boolean
  /** The folders in which it looks for files, with everything below them. */
  searchesBelow?: (args: Arguments) => readonly string[]
  /** The command that it runs for the files it finds, with the folders where it looks in their place. */
  runsForFound?: (args: Arguments) => readonly string[] | undefined
  /** What stands for the files that it is given or finds, such as "{}". */
  placeholder?: (args: Arguments) => string | undefined
  /** Which of its arguments are no paths. */
  texts?: (args: Arguments) => TextArguments
  /** The folders that it reads, moves or changes with everything in them. Listing names doesn't count. */
  wholeFolders?: (args: Arguments) => readonly string[]
  /** It removes what it is given, or puts a new file in its place. */
  replaces?: (args: Arguments) => boolean
  /** An existing folder at the end of its arguments gets the files and stays. */
  fillsFolder?: boolean
  /** It removes a file that it is given, without asking. */
  removesFiles?: boolean
  /** What it would remove, move away or lock with everything in it. */
  ruins?: (args: Arguments) => readonly string[]
  /** What it would overwrite, which matters if it is a disk. */
  overwrites?: (args: Arguments) => readonly string[]
  /** The same, where the letter of a drive names a disk too. */
  formats?: (args: Arguments) => readonly string[]
  /** The same for a program that nobody uses on harmless devices. */
  writesDevices?: (args: Arguments) => readonly string[]
  /** Whether it would stop the machine or everything that runs there, or erase a disk that its arguments need not name. */
  endsMachine?: (args: Arguments) => boolean
  /** The options with which it writes or starts other programs, although it reads as a rule. */
  unsafeOptions?: readonly string[]
  /** The same for arguments that have no fixed form: why they write. */
  findWritingArgument?: (args: Arguments) => string | undefined
  /** The arguments, as a pattern, with which it writes no file. */
  reads?: string
}

export interface Shell {
  commandSwitch: RegExp
  readsInput?: boolean
  /** The words behind the switch are those of the command. Other shells take a single text. */
  takesWords?: boolean
}

export interface Wrapper {
  /** The letters of its options that take a value. */
  optionsWithValue?: string
  /** How many words stand between its options and the command. */
  operands?: number
  /** Variables can be set in front of the command. */
  takesAssignments?: boolean
}

/** Places among the arguments. */
export interface TextArguments {
  /** Messages, patterns and filters. No file is opened by them. */
  texts?: readonly number[]
  /** Scripts: they can name files and are no path themselves. */
  scripts?: readonly number[]
  /** How such a script names a file, behind a sign that tells reading from writing. */
  scriptFile?: RegExp
}

export const NO_TEXTS: TextArguments = {}

export const operandsOf = (args: Arguments): string[] => args.filter(arg => !arg.startsWith('-'))

export const hasArgument = (args: Arguments, pattern: RegExp): boolean => args.some(arg => pattern.test(arg))

/** A long option may be cut short, and letters stand together. */
export const hasFlag = (args: Arguments, letter: string, long: string): boolean =>
  args.some(arg => {
    const flag = arg.toLowerCase()
    if (flag.startsWith('--')) return flag.length > 2 && long.startsWith(flag)
    return flag.startsWith('-') && (flag.slice(1).split('-')[0] ?? '').includes(letter)
  })

/** The words that belong to an option: the next one, or the same with the option in front. */
export const findOptionTexts = (args: Arguments, option: RegExp): number[] =>
  args.flatMap((arg, index) => {
    const written = option.exec(arg)?.[0]
    if (written === undefined) return []
    return written === arg && !written.endsWith('=') ? index + 1 : index
  })

/** What a program such as "mv" takes, without the place to which it goes. */
export function sourcesOf(args: Arguments): string[] {
  const target = args.findIndex(arg => /^(?:-[a-zA-Z]*t|--target-directory)$/.test(arg))
  const isTargetNamed = target !== -1 || args.some(arg => arg.startsWith('--target-directory='))
  const paths = args.filter((arg, index) => !arg.startsWith('-') && (target === -1 || index !== target + 1))
  return isTargetNamed ? paths : paths.slice(0, -1)
}

/** The same record under several names. */
export const named = (names: string, program: Program): Record<string, Program> =>
  Object.fromEntries(names.split(' ').map(name => [name, program]))
