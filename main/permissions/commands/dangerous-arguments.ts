import { programNamed } from '../../../platform/commands/programs/programs'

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

/** What makes a command dangerous although its name and form are those of a reading one. */
export function findDangerousArgument(parts: readonly CommandPart[]): DangerousArgument | undefined {
  const name = parts[0]?.text.toLowerCase() ?? ''
  const { unsafeOptions = [], findWritingArgument } = programNamed(name)
  for (const part of parts) {
    if (unsafeOptions.some(option => isGiven(part.text, option))) {
      return {
        reason: `Argument "${part.text}" executes subcommands or performs writes`,
        explanation: `"${part.text}" allows arbitrary command execution or file modification within "${name}"`,
      }
    }
    if (part.hasWildcard && unsafeOptions.some(option => wildcardMayBecome(part.text, option))) {
      const reason = `A file whose name begins with "-" would turn "${part.text}" into an option of "${name}"`
      const explanation = `${reason}. Put a pattern in quotes, and write "./${part.text}" for files`
      return { reason, explanation, isWildcard: true }
    }
  }
  const reason = findWritingArgument?.(parts.slice(1).map(part => part.text))
  return reason === undefined ? undefined : { reason, explanation: reason }
}

/** Many programs take a long option cut short. */
const isGiven = (text: string, option: string): boolean =>
  text === option || (isLong(option) && text.length > 3 && option.startsWith(text.replace(/=.*$/s, '')))

const isLong = (option: string): boolean => option.startsWith('--')

/** Whether a file can have a name that matches the pattern and is the option. */
function wildcardMayBecome(pattern: string, option: string): boolean {
  const head = /^[^*?[]*/.exec(pattern)?.[0] ?? ''
  const tail = /[^*?\]]*$/.exec(pattern)?.[0] ?? ''
  if (!isLong(option)) return option.startsWith(head) && option.endsWith(tail)
  // The value of these options is a program or a file; with a fixed ending such as ".ts" it is no program.
  return (option.startsWith(head) || head.startsWith(`${option}=`)) && !tail.includes('.')
}
