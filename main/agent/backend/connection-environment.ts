import { getDrellisClaudeConfigDir } from '../../config/agent-program/program-config-file'

/** The agent program asks for its model by several names. The product has one model a session. */
const MODEL_SLOTS = [
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
] as const

const CREDENTIALS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN']

const CONNECTION_VARIABLES = [...CREDENTIALS, 'ANTHROPIC_BASE_URL', ...MODEL_SLOTS]

/** Would lead requests past the connection's endpoint. */
const BEDROCK_VARIABLES = ['CLAUDE_CODE_USE_BEDROCK', 'AWS_BEARER_TOKEN_BEDROCK', 'ANTHROPIC_BEDROCK_BASE_URL']

type Environment = Record<string, string>

/** Credentials that were in this process's environment. */
const takenCredentials: Environment = {}

/** Keeps keys that the program was started with from all its children. Each agent has its own in its overrides. */
export function removeInheritedConnection(): void {
  Object.assign(takenCredentials, inheritedCredentials())
  for (const name of [...CONNECTION_VARIABLES, ...BEDROCK_VARIABLES]) delete process.env[name]
}

/** For connections that live on what the program was started with, also after another one has removed it. */
export const inheritedCredentials = (): Environment =>
  Object.fromEntries(
    CREDENTIALS.flatMap(name => {
      const value = process.env[name] || takenCredentials[name]
      return value ? [[name, value]] : []
    }),
  )

/** The overrides with another connection's endpoint, credentials and model. */
export function withConnection(overrides: Environment, connection: Environment, model: string): Environment {
  const stale = new Set<string>([...CONNECTION_VARIABLES, 'ANTHROPIC_CUSTOM_HEADERS', 'CLAUDE_CONFIG_DIR'])
  const kept = Object.entries(overrides).filter(([name]) => !stale.has(name))
  return bindClaudeSdkModelSlots(
    { ...Object.fromEntries(kept), ...connection, CLAUDE_CONFIG_DIR: getDrellisClaudeConfigDir() },
    model,
  )
}

export const bindClaudeSdkModelSlots = (environment: Environment, model: string): Environment => ({
  ...environment,
  ...Object.fromEntries(MODEL_SLOTS.map(slot => [slot, model])),
})
