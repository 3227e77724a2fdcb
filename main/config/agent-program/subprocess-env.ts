import { isDebugEnabled } from '../../logging/debug-logger'
import { getProxyEnvVars } from '../network-proxy'
import { getDrellisClaudeConfigDir } from './program-config-file'
import { type AgentShell, programSettings } from './program-settings'

export type Environment = Readonly<Record<string, string | undefined>>

/** Stay in the main process, whoever sets them. */
const TRACING_KEYS = ['LANGFUSE_PUBLIC_KEY', 'LANGFUSE_SECRET_KEY', 'LANGFUSE_BASE_URL'] as const
/** Would send requests past the connection's endpoint. */
const BEDROCK_KEYS = ['CLAUDE_CODE_USE_BEDROCK', 'AWS_BEARER_TOKEN_BEDROCK', 'ANTHROPIC_BEDROCK_BASE_URL'] as const

/** The agent program never inherits these; it has them only when a query sets them. */
export const MANAGED_CLAUDE_ENV_KEYS: readonly string[] = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
  'ANTHROPIC_CUSTOM_HEADERS',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_SMALL_FAST_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
  'CLAUDE_CODE_ATTRIBUTION_HEADER',
  'CLAUDE_CONFIG_DIR',
  ...BEDROCK_KEYS,
  ...TRACING_KEYS,
  'DRELLIS_OBSERVABILITY_TRACE_ID',
  'DRELLIS_OBSERVABILITY_EVENT_DIR',
  'DRELLIS_OBSERVABILITY_SOURCE',
  'DRELLIS_OBSERVABILITY_PARENT_MANAGED',
  'DRELLIS_OBSERVABILITY_SESSION_ID',
  'DRELLIS_OBSERVABILITY_TURN_ID',
  'DRELLIS_OBSERVABILITY_WORKSPACE_ID',
  'DRELLIS_OBSERVABILITY_REQUEST_ID',
  'DRELLIS_OBSERVABILITY_OPERATION',
  'DRELLIS_OBSERVABILITY_AGENT_VERSION',
  'DRELLIS_OBSERVABILITY_APP_RELEASE',
]

/** The whole environment of one agent program process. */
export function buildClaudeSubprocessEnv(envOverrides: Environment = {}): Record<string, string> {
  const environment = withoutKeys(process.env, MANAGED_CLAUDE_ENV_KEYS)
  const layers: Environment = {
    ...getProxyEnvVars(),
    CLAUDE_CODE_ATTRIBUTION_HEADER: '0',
    ...definedOf(envOverrides),
    CLAUDE_CONFIG_DIR: getDrellisClaudeConfigDir(),
    DRELLIS_DEBUG: isDebugEnabled() ? '1' : '0',
  }
  Object.assign(environment, withoutKeys(layers, [...TRACING_KEYS, ...BEDROCK_KEYS]))

  const shellVariables = getAgentShellRuntimeEnvironment(environment)
  // Windows finds "Path" and "PATH" under one name, and the older value could win.
  const replaced = Object.keys(environment).filter(name => shellVariables.PATH && name.toUpperCase() === 'PATH')
  return { ...withoutKeys(environment, replaced), ...shellVariables }
}

/** What leads programs to the shipped shell and its tools; nothing when there is no usable shell. */
export function getAgentShellRuntimeEnvironment(baseEnvironment: Environment = process.env): Record<string, string> {
  const { shell } = programSettings
  if (shell?.status !== 'ok' || !shell.executablePath) return {}
  const path = searchPath(shell, baseEnvironment.PATH ?? baseEnvironment.Path ?? baseEnvironment.path ?? '')
  return {
    ...(path && { PATH: path }),
    [shell.platform === 'win32' ? 'CLAUDE_CODE_GIT_BASH_PATH' : 'SHELL']: shell.executablePath,
  }
}

function searchPath({ platform, toolchainBinPaths }: AgentShell, inheritedPath: string): string {
  const isWindows = platform === 'win32'
  const separator = isWindows ? ';' : ':'
  const entries = new Map<string, string>()
  for (const entry of [...toolchainBinPaths, ...inheritedPath.split(separator)]) {
    if (!entry.trim()) continue
    const folder = entry.trim().replace(/[/\\]+$/, '')
    const key = isWindows ? folder.toLowerCase() : folder
    if (!entries.has(key)) entries.set(key, entry)
  }
  return [...entries.values()].join(separator)
}

const definedOf = (environment: Environment): Record<string, string> =>
  Object.fromEntries(
    Object.entries(environment).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  )

const withoutKeys = (environment: Environment, keys: readonly string[]): Record<string, string> =>
  Object.fromEntries(Object.entries(definedOf(environment)).filter(([name]) => !keys.includes(name)))
