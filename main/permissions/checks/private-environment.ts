import { isCommandVariable } from '../../../platform/child-environment'
import { quoteShellArgument } from '../../../platform/commands/shell/quote'

/** What the main process has for itself and its child processes inherit. */
const APP_MAIN_PRIVATE_ENVIRONMENT_NAMES: ReadonlySet<string> = new Set([
  'KORVANE_RUNTIME_HOME',
  'KORVANE_SECURITY_HOME',
  'KORVANE_SDK_HOME',
  'KORVANE_DATABASE_HOME',
  'KORVANE_CONTENT_HOME',
  'KORVANE_CLAUDE_HOME',
  'DRELLIS_CONFIG_DIR',
  'CLAUDE_CONFIG_DIR',
  'KORVANE_TRACE_PROVIDER',
  'KORVANE_TRACE_ENABLED',
  'LANGFUSE_PUBLIC_KEY',
  'LANGFUSE_SECRET_KEY',
  'LANGFUSE_BASE_URL',
  'LANGFUSE_TRACING_ENVIRONMENT',
  'LANGFUSE_RELEASE',
])

/** Set in every command that runs without the private variables. */
const ENVIRONMENT_GUARD_MARKER = '__KORVANE_APP_ENV_REMOVED=1'

type Environment = Readonly<Record<string, string | undefined>>

/** The variables that an agent's commands must not see: most of what its turn sets, and the main process's own. */
export function listApplicationPrivateEnvironmentNames(turn: Environment, inherited: Environment = {}): string[] {
  return toNameList([
    ...Object.keys(turn).filter(name => !isCommandVariable(name)),
    ...Object.keys(inherited).filter(name => APP_MAIN_PRIVATE_ENVIRONMENT_NAMES.has(name.toUpperCase())),
  ])
}

const isValidEnvironmentName = (name: string): boolean => /^[A-Za-z_]\w*$/.test(name)

const toNameList = (names: readonly string[]): string[] =>
  [...new Set(names.filter(isValidEnvironmentName))].sort((a, b) => a.localeCompare(b))

/** Has an inner shell run the command as written, without the private variables. */
export function wrapCommandWithApplicationPrivateEnvRemoved(command: string, privateNames: readonly string[]): string {
  const names = toNameList(privateNames)
  if (!command.trim() || names.length === 0) return command
  const prefix = `env ${names.map(name => `-u ${name} `).join('')}${ENVIRONMENT_GUARD_MARKER} bash -c `
  return isWrapped(command, prefix) ? command : prefix + quoteShellArgument(command)
}

/** Whether the text is what the wrap makes. One that only holds the marker could print the variables. */
function isWrapped(command: string, prefix: string): boolean {
  if (!command.startsWith(`${prefix}'`)) return false
  const argument = command.slice(prefix.length)
  return quoteShellArgument(argument.slice(1, -1).replaceAll("'\\''", "'")) === argument
}
