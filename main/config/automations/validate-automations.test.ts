import { beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { configureAppStateStore, SqliteAppStateStore } from '../../store/app-state-store'
import { addLlmConnection } from '../llm/llm-connections'
import { installStructuredStateStore } from '../structured-state/testing'
import { validateAutomations, validateAutomationsConfig, validateAutomationsContent } from './validate-automations'

const prompt = { type: 'prompt', prompt: 'Go' }
const withMatcher = (matcher: object, event = 'LabelAdd') => ({
  automations: { [event]: [{ actions: [prompt], ...matcher }] },
})
const nest = (depth: number): object =>
  depth === 0 ? { condition: 'time' } : { condition: 'and', conditions: [nest(depth - 1)] }

const AT = 'automations.LabelAdd.0'
const PLACE = 'automations.LabelAdd[0]'

describe('validateAutomationsConfig', () => {
  it.each([
    ['no object', [], 'Invalid input: expected object, received array'],
    ['no actions', withMatcher({ actions: [] }), `${AT}.actions: At least one action required`],
    [
      'an empty prompt',
      withMatcher({ actions: [{ type: 'prompt', prompt: '' }] }),
      `${AT}.actions.0.prompt: Prompt cannot be empty`,
    ],
    [
      'an empty URL',
      withMatcher({ actions: [{ type: 'webhook', url: '' }] }),
      `${AT}.actions.0.url: URL cannot be empty`,
    ],
    [
      'another scheme',
      withMatcher({ actions: [{ type: 'webhook', url: 'ftp://host' }] }),
      `${AT}.actions.0.url: URL must be a valid http/https URL or contain $VAR templates`,
    ],
    [
      'a short hour',
      withMatcher({ conditions: [{ condition: 'time', after: '7:30' }] }),
      `${AT}.conditions.0.after: Must be HH:MM format`,
    ],
    [
      'no operator',
      withMatcher({ conditions: [{ condition: 'state', field: 'a' }] }),
      `${AT}.conditions.0.field: State condition must have at least one operator (value, from/to, contains, or not_value)`,
    ],
    [
      'two operators, one of them null',
      withMatcher({ conditions: [{ condition: 'state', field: 'a', from: null, contains: 'b' }] }),
      `${AT}.conditions.0.field: State condition must use exactly one operator group (value, from/to, contains, or not_value)`,
    ],
    [
      'an empty choice',
      withMatcher({ conditions: [{ condition: 'or', conditions: [] }] }),
      `${AT}.conditions.0.conditions: Logical condition must have at least one sub-condition`,
    ],
    [
      'an impossible time',
      withMatcher({ conditions: [{ condition: 'time', after: '24:00' }] }),
      `${PLACE}.conditions[0].after: Invalid time value: "24:00"`,
    ],
    ['an unknown zone', withMatcher({ timezone: 'Mars/Base' }), `${PLACE}.timezone: Invalid timezone: Mars/Base`],
    [
      'a bad cron',
      withMatcher({ cron: '* *' }),
      `${PLACE}.cron: Invalid cron expression: A cron expression has five fields`,
    ],
    [
      'a long pattern',
      withMatcher({ matcher: 'a'.repeat(501) }),
      `${PLACE}.matcher: Regex pattern too long (501 chars, max 500)`,
    ],
    [
      'conditions too deep',
      withMatcher({ conditions: [nest(8)] }),
      `${PLACE}.conditions${'[0].conditions'.repeat(8)}: Condition nesting exceeds maximum depth of 8`,
    ],
  ])('refuses %s', (_case, config, error) => {
    expect(validateAutomationsConfig(config)).toEqual({ valid: false, errors: [error], config: null })
  })

  it.each([
    '(a+)+',
    '(.*)+',
    '(.+)*',
    '([a-z]+)+',
    '(a|a)+',
    '.*.*x',
    '((a+))+$',
    '(?:(?:a)*)*$',
    '(a{1,30}){1,30}$',
    '((a|a))+$',
  ])('refuses the slow pattern %s', matcher => {
    expect(validateAutomationsConfig(withMatcher({ matcher })).errors).toEqual([
      `${PLACE}.matcher: Regex pattern rejected: potential catastrophic backtracking (ReDoS)`,
    ])
  })

  it('joins an old event name with the present one and keeps actions it does not know', () => {
    const command = { type: 'constructor', args: ['x'] }
    const automations = {
      TodoStateChange: [{ name: 'old', actions: [command] }],
      Misspelt: [{ actions: [prompt] }],
      SessionStatusChange: [{ name: 'new', matcher: '(ab)+', timezone: 'UTC', actions: [prompt] }],
      PreToolUse: [{ actions: [prompt] }],
    }
    const { config } = validateAutomationsConfig({ version: 1, automations })
    expect(config).toEqual({
      version: 1,
      automations: {
        SessionStatusChange: [...automations.TodoStateChange, ...automations.SessionStatusChange],
        PreToolUse: automations.PreToolUse,
      },
    })
  })
})

describe('validateAutomationsContent', () => {
  const warningsOf = (config: unknown) =>
    validateAutomationsContent(JSON.stringify(config)).warnings.map(({ path, message }) => `${path}: ${message}`)

  it('tells what is odd but works', () => {
    expect(warningsOf({ automations: { Misspelt: [{ actions: [prompt] }] } })).toEqual([
      'automations: No automations configured',
    ])
    const matcher = {
      permissionMode: 'allow-all',
      cron: '0 9 * * *',
      conditions: [nest(5), { condition: 'state', field: 'a', to: 1 }],
      actions: [{ type: 'webhook', url: '$DRELLIS_WH_URL' }],
    }
    expect(warningsOf(withMatcher(matcher))).toEqual([
      expect.stringContaining(`${PLACE}.permissionMode: permissionMode "allow-all" auto-runs`),
      expect.stringContaining(`${PLACE}.actions[0].url: Webhook URL contains variable templates`),
      `${PLACE}.cron: Cron expressions are only used for SchedulerTick events`,
      expect.stringContaining('Condition nesting depth 5'),
      expect.stringMatching(/conditions\[1\]: from\/to transition checks .* not LabelAdd$/),
    ])
    expect(warningsOf(withMatcher({}, 'TodoStateChange'))).toEqual([
      expect.stringContaining("'TodoStateChange' has been renamed to 'SessionStatusChange'"),
    ])
  })

  it('names the file and the place of an error', () => {
    expect(validateAutomationsContent('{', 'mine.json').errors).toEqual([
      { file: 'mine.json', path: '', severity: 'error', message: expect.stringContaining('Invalid JSON: ') },
    ])
    expect(validateAutomationsContent('[]').errors).toMatchObject([{ file: 'automations.json', path: 'root' }])
  })
})

describe('validateAutomations', () => {
  let store: ReturnType<typeof installStructuredStateStore>['store']

  beforeEach(() => {
    const installed = installStructuredStateStore('/ws')
    store = installed.store
    configureAppStateStore(new SqliteAppStateStore(installed.database))
    onTestFinished(() => installed.database.close())
  })

  it('looks up the labels and connections that the workspace names', () => {
    expect(validateAutomations('/ws')).toMatchObject({ valid: true, warnings: [{ path: '' }] })
    const connection = {
      slug: 'mine',
      name: 'Mine',
      providerType: 'anthropic',
      authType: 'api_key',
      createdAt: 1,
    } as const
    addLlmConnection({ ...connection, models: ['vendor/Sonnet-4', { id: 'b' }, 'c', 'd', 'e', 'f'] })
    const ask = (llmConnection: string, model?: string) => ({ ...prompt, llmConnection, model })
    const actions = [ask('mine', 'sonnet-4'), ask('mine', 'other'), ask('gone')]
    store.saveWorkspaceDomain('/ws', 'automations', withMatcher({ labels: ['bug', 'priority::3', 'no::1'], actions }))

    const { valid, errors, warnings } = validateAutomations('/ws')
    expect(valid).toBe(false)
    expect(errors.map(({ message }) => message)).toEqual(['LLM connection "gone" not found in config'])
    expect(warnings).toMatchObject([
      { path: `${PLACE}.labels`, message: 'Label "no" does not exist in workspace' },
      {
        message: 'Model "other" may not be available on connection "mine" (anthropic)',
        suggestion: 'Available models: vendor/Sonnet-4, b, c, d, e, ... (6 total)',
      },
    ])
  })
})
