export const getEnv = (name: string): string | undefined => process.env[name]

const TRUE_WORDS = new Set(['1', 'true', 'yes', 'on'])
const FALSE_WORDS = new Set(['0', 'false', 'no', 'off'])

export function parseBooleanEnv(text: string | undefined): boolean | undefined {
  const word = text?.trim().toLowerCase() ?? ''
  if (TRUE_WORDS.has(word)) return true
  return FALSE_WORDS.has(word) ? false : undefined
}

export const isDevRuntime = (): boolean =>
  ['development', 'dev'].includes((getEnv('NODE_ENV') ?? '').toLowerCase()) || getEnv('DRELLIS_DEBUG') === '1'

/** Switches of the agent core, read afresh each time so that a change of the environment counts at once. */
export const FEATURE_FLAGS = {
  get developerFeedback(): boolean {
    return parseBooleanEnv(getEnv('DRELLIS_FEATURE_DEVELOPER_FEEDBACK')) ?? isDevRuntime()
  },
  get drellisAgentsCli(): boolean {
    return parseBooleanEnv(getEnv('DRELLIS_FEATURE_DRELLIS_AGENTS_CLI')) ?? false
  },
}
