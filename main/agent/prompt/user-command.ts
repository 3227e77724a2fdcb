import { withoutLeadingSkills } from './mentions'

/** The agent program carries these out itself. */
const COMMANDS = ['compact']

/**
 * The command that a text is, such as "/compact keep the prices"; nothing for any other text. Everything behind the
 * name is the user's wish, so nothing may be put around a command.
 */
export function readUserCommand(text: string): string | undefined {
  const command = withoutLeadingSkills(text).trim()
  const name = /^\/([a-z]+)(?!\S)/i.exec(command)?.[1]?.toLowerCase()
  return name && COMMANDS.includes(name) ? command : undefined
}
