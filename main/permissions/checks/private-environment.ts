import { quoteShellArgument } from '../shell/quote'

/** What the program sets for the agent and its shell commands may see. */
const SHELL_VISIBLE_APPLICATION_ENVIRONMENT_NAMES: ReadonlySet<string> = new Set([
  'PATH',
  'SHELL',
  'CLAUDE_CODE_GIT_BASH_PATH',

  'DRELLIS_WORKSPACE_PATH',
  'DRELLIS_SESSION_WORKING_DIRECTORY',

  'DRELLIS_NODE',
  'DRELLIS_PYTHON',
  'DRELLIS_PYTHON_BASE',
  'KORVANE_EXECUTION_ENVS_HOME',
  'KORVANE_NODE',
  'KORVANE_NODE_ENV',
  'KORVANE_NODE_MODULES',
  'KORVANE_NPM_CLI',
  'KORVANE_NPM_REGISTRY',
  'KORVANE_PIP_INDEX_URL',
  'KORVANE_PYTHON',
  'KORVANE_PYTHON_BASE',
  'KORVANE_PYTHON_RUNTIME_DIR',
  'KORVANE_PYTHON_TMP_DIR',
  'KORVANE_PYTHON_VENV',

  'NODE_PATH',
  'VIRTUAL_ENV',
  'PIP_INDEX_URL',
  'PIP_DISABLE_PIP_VERSION_CHECK',
  'NPM_CONFIG_REGISTRY',
  'NPM_CONFIG_CACHE',
])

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
    ...Object.keys(turn).filter(name => !SHELL_VISIBLE_APPLICATION_ENVIRONMENT_NAMES.has(name.toUpperCase())),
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
