/** A word of a command, as far as it matters whether it is an option. */
export interface CommandPart {
  text: string
  /** Whether the shell puts the names of matching files in its place. */
  hasWildcard?: boolean
}

export interface DangerousArgument {
  /** For the list of judged commands. */
  reason: string
  /** For the model. */
  explanation: string
  /** The command is fine with its wildcard written differently. */
  isWildcard?: boolean
}

/** Arguments with which a command that only reads would write or start other programs. */
export const DANGEROUS_COMMAND_ARGS: Readonly<Record<string, readonly string[]>> = {
  find: ['-exec', '-execdir', '-ok', '-okdir', '-delete', '-fprint', '-fprint0', '-fprintf', '-fls'],
  rg: ['--pre', '--hostname-bin'],
  git: ['--output'],
  npm: ['--cache', '--logs-dir'],
}

/** npm also takes its options shortened, and with any number of dashes. */
const NPM_FOLDER_OPTION = /^-+(?:cac|logs-d)/

export const AWK_COMMANDS: ReadonlySet<string> = new Set(['awk', 'gawk', 'mawk', 'nawk'])

/** What makes a command dangerous although its name and form are those of a reading one. */
export function findDangerousArgument(parts: readonly CommandPart[]): DangerousArgument | undefined {
  const name = parts[0]?.text.toLowerCase() ?? ''
  if (AWK_COMMANDS.has(name)) {
    const reason = getDangerousAwkReason(parts.map(part => part.text))
    return reason === null ? undefined : { reason, explanation: reason }
  }
  if (!Object.hasOwn(DANGEROUS_COMMAND_ARGS, name)) return undefined
  const options = DANGEROUS_COMMAND_ARGS[name] ?? []
  for (const part of parts) {
    const isGiven = options.some(
      option => part.text === option || (isLong(option) && part.text.startsWith(`${option}=`)),
    )
    if (isGiven || (name === 'npm' && NPM_FOLDER_OPTION.test(part.text))) {
      return {
        reason: `Argument "${part.text}" executes subcommands or performs writes`,
        explanation: `"${part.text}" allows arbitrary command execution or file modification within "${name}"`,
      }
    }
    if (part.hasWildcard && options.some(option => wildcardMayBecome(part.text, option))) {
      const reason = `A file whose name begins with "-" would turn "${part.text}" into an option of "${name}"`
      const explanation = `${reason}. Put a pattern in quotes, and write "./${part.text}" for files`
      return { reason, explanation, isWildcard: true }
    }
  }
  return name === 'git' ? findWritingBranchArgument(parts.slice(1).map(part => part.text)) : undefined
}

const isLong = (option: string): boolean => option.startsWith('--')

/** Whether a file can have a name that matches the pattern and is the option. */
function wildcardMayBecome(pattern: string, option: string): boolean {
  const head = /^[^*?[]*/.exec(pattern)?.[0] ?? ''
  const tail = /[^*?\]]*$/.exec(pattern)?.[0] ?? ''
  if (!isLong(option)) return option.startsWith(head) && option.endsWith(tail)
  // The value of these options is a program or a file; with a fixed ending such as ".ts" it is no program.
  return (option.startsWith(head) || head.startsWith(`${option}=`)) && !tail.includes('.')
}

const BRANCH_LISTING = /^(?:-[avrqi]+|-l|--(?:all|remotes|verbose|quiet|list|show-current|ignore-case))$/
const BRANCH_DISPLAY = /^--(?:no-)?(?:color|column|abbrev)(?:=.*)?$|^--(?:sort|format)=/
/** With these, other words are patterns and not the name of a new branch. */
const BRANCH_FILTER = /^--(?:list|(?:no-)?contains|(?:no-)?merged|points-at)(?:=|$)/

/** "git branch" reads only when it lists. */
function findWritingBranchArgument(args: readonly string[]): DangerousArgument | undefined {
  const subcommand = args.findIndex((arg, index) => !arg.startsWith('-') && !/^-[cC]$/.test(args[index - 1] ?? ''))
  if (args[subcommand]?.toLowerCase() !== 'branch') return undefined
  const rest = args.slice(subcommand + 1)
  const isFiltered = rest.some(arg => BRANCH_FILTER.test(arg))
  const writing = rest.find(arg =>
    arg.startsWith('-')
      ? !(BRANCH_LISTING.test(arg) || BRANCH_DISPLAY.test(arg) || BRANCH_FILTER.test(arg))
      : !isFiltered,
  )
  if (writing === undefined) return undefined
  const reason = `"git branch ${writing}" can change branches`
  return { reason, explanation: reason }
}

/** An awk program can start others and write files, whatever the pattern says that admitted it. */
export function getDangerousAwkReason(parts: readonly string[]): string | null {
  const args = parts.slice(1)
  const program = args.join(' ')
  if (/\bsystem\s*\(/i.test(program)) return 'awk system() executes arbitrary shell commands'
  if (/\|\s*getline\b/i.test(program)) return 'awk command pipes to getline execute external commands'
  if (program.includes('|&')) return 'awk coprocesses (|&) execute external commands'
  const print = program.search(/print/i)
  if (print !== -1) {
    const output = program.slice(print).replaceAll('||', '')
    if (output.includes('|')) return 'awk print-to-command pipes execute external commands'
    if (output.includes('>')) return 'awk print redirections write files'
  }
  if (/@\s*\w+\s*\(/.test(program)) return 'awk indirect calls can execute arbitrary shell commands'
  // All but the field separator, a variable and the end of options: programs in files, libraries, changes in place.
  const option = args.find(arg => /^-[^-Fv]|^--[^-]/.test(arg) && !/^--(?:field-separator|assign)\b/.test(arg))
  return option === undefined ? null : `awk option "${option}" can load programs or write files`
}
