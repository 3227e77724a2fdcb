import { homedir } from 'node:os'
import { join } from 'node:path'

type Environment = NodeJS.ProcessEnv

/** The first variable that says something. An empty value counts as unset. */
export function setting(env: Environment, ...names: string[]): string | undefined {
  for (const name of names) {
    const value = env[name]?.trim()
    if (value) return value
  }
  return undefined
}

export const isOn = (env: Environment, name: string): boolean => setting(env, name) === '1'

/** Holds conversations and `.claude.json`. */
export const configFolderOf = (env: Environment): string =>
  setting(env, 'CLAUDE_CONFIG_DIR') ?? join(homedir(), '.korvane-agent')

const KEYS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN'] as const

/**
 * Where requests to the model go. KORVANE_MODEL_API_URL replaces the endpoint of queries that name none. A key without an
 * address is one of the official service. Without either there is no connection, and what the user wrote goes nowhere.
 */
export function messagesAddress(env: Environment): string | undefined {
  const official = setting(env, ...KEYS) && 'https://api.anthropic.com'
  const address = setting(env, 'ANTHROPIC_BASE_URL', 'KORVANE_MODEL_API_URL') ?? official
  return address && `${address.replace(/\/+$/, '')}/v1/messages`
}

const MODEL_SLOTS = {
  haiku: 'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  sonnet: 'ANTHROPIC_DEFAULT_SONNET_MODEL',
  opus: 'ANTHROPIC_DEFAULT_OPUS_MODEL',
} as const

/** The small names of models stand for what the environment has in their slots. */
export const resolveModel = (env: Environment, model: string): string =>
  (Object.hasOwn(MODEL_SLOTS, model) && setting(env, MODEL_SLOTS[model as keyof typeof MODEL_SLOTS])) || model

/** For requests beside the conversation, such as summaries. */
export const helperModel = (env: Environment): string | undefined =>
  setting(env, MODEL_SLOTS.haiku, MODEL_SLOTS.sonnet, MODEL_SLOTS.opus)

/** The credentials that this program was given. They may show up anywhere, as in the output of a command. */
export function secretsOf(env: Environment): string[] {
  const values = KEYS.map(name => setting(env, name))
  const headerValues = customHeaders(env).map(([, value]) => value)
  // Short values are words that occur in any text.
  return [...new Set([...values, ...headerValues])].filter(
    value => value !== undefined && value.length >= 8,
  ) as string[]
}

/** One "Name: value" a line. Lines that no request can carry are left out. */
export function customHeaders(env: Environment): [name: string, value: string][] {
  return (env.ANTHROPIC_CUSTOM_HEADERS ?? '').split(/\r?\n/).flatMap(line => {
    const [, name, value] = /^\s*([\w!#$%&'*+.^`|~-]+)\s*:\s*([\t\x20-\x7e\x80-\xff]*?)\s*$/.exec(line) ?? []
    return name !== undefined && value !== undefined ? [[name.toLowerCase(), value]] : []
  })
}
