/*
 * Checks how an agent gets its credentials, against a scripted model endpoint and real connection
 * records. The tests change process.env and then look at the agent's overrides, or at the headers
 * that reached the endpoint. Each test opens its own bed, and the hook closes it afterwards.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { NOTICES } from '../../../common/sessions/notices'
import type { AgentBed } from '../testing/agent-bed'

// Hoisted above the imports, so the folder is set before any module can read it. A value that is
// already there is kept.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { openAgentBed, readTurn, SECRET_KEY } = await import('../testing/agent-bed')
const { addLlmConnection } = await import('../../config/llm/llm-connections')
const { ClaudeAgent } = await import('./claude-agent')

let bed: AgentBed
afterEach(() => bed.close())

it('gives its agent program the connection and nothing of another one', async () => {
  bed = await openAgentBed('Hello')
  // Stands for a credential from the shell that started the program. It has to be gone from the
  // process once postInit() has run.
  process.env.ANTHROPIC_AUTH_TOKEN = 'inherited'
  const envOverrides = { ANTHROPIC_CUSTOM_HEADERS: 'x-old: 1', CLAUDE_CODE_OAUTH_TOKEN: 'old', KEPT: 'yes' }
  const agent = new ClaudeAgent({ workspace: bed.workspace, connectionSlug: 'scripted', model: 'm1', envOverrides })
  expect(await agent.postInit()).toEqual({ authInjected: true })
  expect(process.env.ANTHROPIC_AUTH_TOKEN).toBeUndefined()
  // Called after postInit(), so the expectation below shows that every checked slot moves from m1
  // to m2.
  agent.setModel('m2')
  expect(agent.config.envOverrides).toMatchObject({
    ANTHROPIC_API_KEY: SECRET_KEY,
    ANTHROPIC_BASE_URL: bed.model.url,
    KEPT: 'yes',
    ANTHROPIC_MODEL: 'm2',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'm2',
    CLAUDE_CODE_SUBAGENT_MODEL: 'm2',
  })
  expect(agent.config.envOverrides).not.toHaveProperty('CLAUDE_CODE_OAUTH_TOKEN')
  expect(agent.config.envOverrides).not.toHaveProperty('ANTHROPIC_CUSTOM_HEADERS')
  agent.dispose()
})

it('signs in with what the program was started with, where the connection says so', async () => {
  bed = await openAgentBed('Hello')
  const connection = {
    name: 'Own',
    providerType: 'anthropic_compatible',
    baseUrl: bed.model.url,
    createdAt: 1,
  } as const
  addLlmConnection({ ...connection, slug: 'own', authType: 'environment', defaultModel: 'm' })
  process.env.ANTHROPIC_API_KEY = 'started-with'
  // An agent with a key of its own takes the other one out of the environment.
  await bed.createAgent('s0')
  // The key has left the process here, so the next agent can only get it from the copy kept at
  // removal.
  expect(process.env.ANTHROPIC_API_KEY).toBeUndefined()
  await readTurn((await bed.createAgent('s1', {}, 'own')).chat('Hi'))
  expect(bed.model.requests[0]?.headers['x-api-key']).toBe('started-with')
})

// Covers both early exits of postInit(): no slug at all, and a slug without a stored connection.
it.each([undefined, 'gone'])('warns when the connection is %s', async connectionSlug => {
  bed = await openAgentBed()
  const agent = new ClaudeAgent({ workspace: bed.workspace, connectionSlug, model: 'm', isHeadless: true })
  expect(await agent.postInit()).toMatchObject({ authInjected: false, authWarning: NOTICES.noCredentials })
  agent.dispose()
  // The constructor throws before the base class sets anything up, so there is no agent to dispose
  // of.
  expect(() => new ClaudeAgent({ workspace: bed.workspace })).toThrow('requires a resolved model')
})
