import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { failureOf } from '../../../common/sessions/typed-error'
import { type ConfigurationOfTest, openConfiguration } from '../testing'
import { validateAnthropicConnection } from './connection-test'
import { getDefaultOptions } from './default-options'
import { getDrellisClaudeJsonPath, resetClaudeConfigCheck } from './program-config-file'
import { setExecutable, setInterceptorPath, setPathToClaudeCodeExecutable } from './program-settings'

const { query } = vi.hoisted(() => ({ query: vi.fn() }))
vi.mock('../../../platform/agent-sdk', () => ({ query }))

let configuration: ConfigurationOfTest
let folder: string

beforeEach(() => {
  configuration = openConfiguration()
  folder = configuration.folder
  vi.stubEnv('KORVANE_CLAUDE_HOME', folder)
  resetClaudeConfigCheck()
})
afterEach(() => {
  for (const unset of [setPathToClaudeCodeExecutable, setInterceptorPath, setExecutable]) unset(undefined)
  vi.unstubAllEnvs()
  configuration.close()
})

const MINIMAL = '{"hasCompletedOnboarding":true}'

it.each([
  { before: undefined, after: MINIMAL },
  { before: `\uFEFF${MINIMAL}`, after: MINIMAL },
  { before: '  ', after: MINIMAL },
  { before: '{"torn', after: MINIMAL },
  { before: '["no", "object"]', after: MINIMAL },
  { before: '{"theme":"dark"}', after: '{"theme":"dark","hasCompletedOnboarding":true}' },
  { before: '{ "hasCompletedOnboarding": true }', after: '{ "hasCompletedOnboarding": true }' },
])("repairs the agent program's configuration: $before", ({ before, after }) => {
  if (before !== undefined) writeFileSync(getDrellisClaudeJsonPath(), before)
  writeFileSync(join(folder, '.claude.json.backup'), '{}')
  writeFileSync(join(folder, '.claude.json.corrupted.1'), '{}')
  getDefaultOptions()
  expect(readFileSync(getDrellisClaudeJsonPath(), 'utf8')).toBe(after)
  expect(readdirSync(folder)).toEqual(['.claude.json'])
})

describe('the launch options', () => {
  const noEnvFile = '--env-file=/dev/null'

  it.each([
    { program: 'agent.MJS', runtime: undefined, options: { executable: 'bun' }, preload: ['--preload', '/hooks.mjs'] },
    {
      program: 'agent.mjs',
      runtime: '/opt/node',
      options: { executable: '/opt/node' },
      preload: ['--import', 'file:///hooks.mjs'],
    },
  ])('load the interceptor in the way that the runtime $runtime knows', ({ program, runtime, options, preload }) => {
    const path = join(folder, program)
    writeFileSync(path, '')
    setPathToClaudeCodeExecutable(path)
    setInterceptorPath('/hooks.mjs')
    setExecutable(runtime)
    expect(getDefaultOptions()).toMatchObject({
      pathToClaudeCodeExecutable: path,
      executableArgs: [noEnvFile, ...preload],
      ...options,
    })
  })

  it('give a native program no runtime, and leave a missing one to the SDK', () => {
    const path = join(folder, 'agent')
    writeFileSync(path, '')
    setPathToClaudeCodeExecutable(path)
    setInterceptorPath('/hooks.mjs')
    const { env: _env, ...native } = getDefaultOptions()
    expect(native).toEqual({ pathToClaudeCodeExecutable: path, executableArgs: [] })

    rmSync(path)
    const { env: _sameEnv, ...missing } = getDefaultOptions()
    expect(missing).toEqual({ executableArgs: [noEnvFile] })
  })
})

describe('the connection test', () => {
  it.each([
    { messages: [{ type: 'system' }, { type: 'assistant' }], code: undefined },
    { messages: [{ type: 'result', is_error: true, failure: failureOf('access_denied') }], code: 'access_denied' },
    { messages: [{ type: 'result', is_error: false, result: '' }], code: 'empty_answer' },
    { messages: [], code: 'empty_answer' },
  ])('answers "$code" for $messages', async ({ messages, code }) => {
    query.mockImplementation(async function* () {
      yield* messages
    })
    const result = await validateAnthropicConnection({ model: 'm', apiKey: 'key', baseUrl: 'http://gate' })
    expect(result).toMatchObject(code ? { success: false, code } : { success: true })
    const { options } = query.mock.lastCall?.[0] ?? {}
    expect(options.env).toMatchObject({ ANTHROPIC_API_KEY: 'key', ANTHROPIC_AUTH_TOKEN: 'key' })
    expect(options.abortController.signal.aborted).toBe(true)
  })

  it('turns whatever is thrown into a text for the user', async () => {
    query.mockImplementation(() => {
      throw new Error('connect ECONNREFUSED 127.0.0.1:1')
    })
    expect(await validateAnthropicConnection({ model: 'm' })).toMatchObject({ success: false, code: 'network_error' })
  })
})
