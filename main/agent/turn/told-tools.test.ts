/*
 * Checks that the model does not read about an application tool that the same request fails to
 * offer. Each row opens a bed, registers workspace callbacks, creates an agent with its preset and
 * mode, and runs one turn. The first request that reached the bed's model is then searched for the
 * names in OWN_TOOLS, and those found without being offered must be none.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { WorkspaceToolCallbacks } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { ChatOptions } from '../backend/backend-types'
import type { CoreBackendConfig } from '../creation/backend-config'
import type { AgentBed } from '../testing/agent-bed'

// vi.hoisted runs before the imports, and the modules below are loaded with await import after it,
// so the variable is set by the time they are evaluated. A value that is already there stays.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { openAgentBed, readTurn } = await import('../testing/agent-bed')
const { SESSION_TOOL_FLAGS } = await import('../../../common/session-tool-flags')
const { registerGlobalWorkspaceToolCallbacks } = await import('../../tools/workspace-server/workspace-tool-callbacks')

let bed: AgentBed
afterEach(() => bed.close())

const role = { sessionId: 's1', workspaceRoot: '/w', roleInstanceId: 'r1', sources: [], agents: ['writer'] }
const services: WorkspaceToolCallbacks = { resolveRuntimeScope: () => ({ ...role, apps: [] }) }
const allServices: WorkspaceToolCallbacks = {
  resolveRuntimeScope: () => ({ ...role, apps: ['mail'], features: { materialLibrary: true } }),
}

/** Every tool of the application, in whatever turn it is offered. */
const OWN_TOOLS = [
  ...SESSION_TOOL_FLAGS.map(({ name }) => name),
  ...['present_files', 'content_list', 'content_open', 'content_read', 'content_diff', 'app_catalog'],
  ...['workflow_plan', 'workflow_start', 'workflow_status', 'schedule_app_task', 'schedule_prompt_task'],
  ...['scheduled_task_list', 'scheduled_task_update', 'scheduled_task_delete', 'scheduled_task_run'],
  ...['runnable_agent_run', 'task_list', 'task_get', 'material_search', 'material_get', 'user_profile'],
  ...['knowledge_ingest', 'knowledge_lint', 'knowledge_query', 'memory_read', 'memory_write', 'memory_list'],
  'official_image_generate',
]

/**
 * What a row leaves out is filled in by the test: services without apps, and the mode 'allow-all'.
 */
interface Turn {
  preset?: CoreBackendConfig['systemPromptPreset']
  services?: WorkspaceToolCallbacks
  mode?: PermissionMode
  options?: ChatOptions
}

it.each<[string, Turn]>([
  ['a partner', { preset: 'runtime' }],
  ['a partner with everything', { preset: 'runtime', services: allServices }],
  ['a partner that explores', { preset: 'runtime', mode: 'safe' }],
  ['a partner that is asked about a file', { preset: 'runtime', options: { fileResourceOperation: 'query' } }],
  ['the main assistant', {}],
  ['the main assistant with everything', { services: allServices }],
  ['the main assistant that is asked about a file', { options: { fileResourceOperation: 'query' } }],
  ['the mini agent with everything', { preset: 'mini', services: allServices }],
])('never tells %s of a tool that it lacks', async (_who, turn) => {
  bed = await openAgentBed('Hello.')
  registerGlobalWorkspaceToolCallbacks(turn.services ?? services)
  const agent = await bed.createAgent('s1', { systemPromptPreset: turn.preset })
  agent.setPermissionMode(turn.mode ?? 'allow-all')
  await readTurn(agent.chat('Hello', turn.options))
  const request = bed.model.requests[0]
  if (!request) throw new Error('The model was not asked.')

  // Server prefixes are cut off to match the plain names in OWN_TOOLS: "mcp__session__task_get"
  // becomes "task_get", while "Read" stays as it is.
  const offered = new Set(request.toolNames.map(name => name.split('__').at(-1) ?? name))
  const { system, messages, tools } = request.body
  const told = JSON.stringify([system, messages, tools])
  // The underscore counts as a word character, so \b keeps "task_list" from being found inside
  // "scheduled_task_list".
  const missing = OWN_TOOLS.filter(name => !offered.has(name) && new RegExp(`\\b${name}\\b`).test(told))
  // Guards against an empty success: a request with hardly any tools or text could also leave
  // nothing missing.
  expect(offered.size).toBeGreaterThan(8)
  expect(missing).toEqual([])
})
