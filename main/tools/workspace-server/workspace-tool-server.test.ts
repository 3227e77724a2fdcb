/*
 * Checks the workspace tool server from the outside: which tools a session is offered, and what
 * the model reads when it calls one. Most tests put stub services in place with install, then let
 * serverFor build a server through getWorkspaceMcpServers, and call runs one tool on it. The
 * installed services are shared by the whole module and stay from test to test, so the order of
 * the tests counts. The last table tests schemaForParameter directly, without a server.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { RuntimeScope } from '../../../common/digital-humans/tool-scope'
import { textOf } from '../testing'
import { schemaForParameter } from './app-tools'
import {
  type AppToolSpec,
  registerGlobalWorkspaceToolCallbacks,
  type WorkspaceToolCallbacks,
  type WorkspaceToolContext,
} from './workspace-tool-callbacks'
import { getWorkspaceMcpServers } from './workspace-tool-server'

const app = (appCode: string, parameters: AppToolSpec['parameters'] = []): AppToolSpec => ({
  toolName: `app_${appCode}`,
  appCode,
  appName: appCode,
  appVersion: null,
  description: `Runs ${appCode}.`,
  manifestSignature: '',
  parameters,
})

const scope = (fields: Partial<RuntimeScope> = {}): RuntimeScope => ({
  sessionId: 's1',
  workspaceRoot: '/w',
  roleInstanceId: '',
  apps: [],
  agents: [],
  sources: [],
  ...fields,
})

const context: WorkspaceToolContext = { sessionId: 's1', workspaceRootPath: '/w' }
/**
 * Enough for the tests that only look at the list of tools. As a result it reaches the model as
 * the text "null".
 */
const answer = () => null

/** As if every service were there. */
const services: WorkspaceToolCallbacks = {
  // Two apps, so that a role which allows only "shop" shows the filter at work: app_mail has to
  // disappear from its list.
  getAppToolSpecs: () => [app('mail'), app('shop')],
  appCatalog: answer,
  runAppTool: answer,
  runRunnableAgent: answer,
  workflowPlan: answer,
  workflowStart: answer,
  workflowStatus: answer,
  contentList: answer,
  contentOpen: answer,
  contentRead: answer,
  contentDiff: answer,
  taskList: answer,
  taskGet: answer,
  materialSearch: answer,
  materialGet: answer,
  readRuntimeMemory: answer,
  writeRuntimeMemory: answer,
  listRuntimeMemory: answer,
  getUserProfile: answer,
  // Takes any list of paths, so a refusal of present_files in a test has to come from the tool and
  // not from this service.
  presentFiles: async (_context, { paths }) => ({
    presented: true,
    files: paths.map(path => ({ artifactId: path, path, displayName: path })),
  }),
  scheduleAppTask: answer,
  schedulePromptTask: answer,
  scheduledTaskList: answer,
  scheduledTaskUpdate: answer,
  scheduledTaskDelete: answer,
  scheduledTaskRun: answer,
}
/**
 * Overrides replace single services and the others stay stubs. Tests call this again after
 * beforeEach and count on the later set being the one in use.
 */
const install = (more: WorkspaceToolCallbacks = {}) => registerGlobalWorkspaceToolCallbacks({ ...services, ...more })

/**
 * Goes through the same entry point as a real turn. The fields are laid over the plain desktop
 * context, so a test names only what differs.
 */
async function serverFor(fields: Partial<WorkspaceToolContext> = {}) {
  const { workspace } = await getWorkspaceMcpServers({ ...context, ...fields })
  if (!workspace) throw new Error('There is no server.')
  return workspace.instance
}

/**
 * Builds a new server for each call, so the scope and the apps are worked out from what is
 * installed at that moment. A tool's failure comes back as a result marked isError, which is why
 * failed is read from the result and nothing is caught here.
 */
async function call(name: string, input: Record<string, unknown>, fields?: Partial<WorkspaceToolContext>) {
  const result = await (await serverFor(fields)).callTool(name, input, new AbortController().signal)
  return { failed: Boolean(result.isError), text: textOf(result as Parameters<typeof textOf>[0]) }
}

// Has to stay ahead of the tests that install services: nothing here takes them away again, and
// with services in place the answer would hold a server.
it('has no server before the services are there', async () => {
  expect(await getWorkspaceMcpServers(context)).toEqual({})
})

describe('with the services installed', () => {
  beforeEach(() => install())

  const content = ['present_files', 'content_list', 'content_open', 'content_read', 'content_diff']
  const workflows = ['workflow_plan', 'workflow_start', 'workflow_status']
  const knowledge = ['knowledge_ingest', 'knowledge_lint', 'knowledge_query']
  const prompts = [
    'schedule_prompt_task',
    'scheduled_task_list',
    'scheduled_task_update',
    'scheduled_task_delete',
    'scheduled_task_run',
  ]
  // Fills each field that unlocks tools: apps, agents, sources, the role instance and the material
  // library. It leaves "mail" out on purpose, so that even this role does not see all the
  // installed apps.
  const everything = scope({
    apps: ['shop'],
    agents: ['writer'],
    sources: ['workspace-knowledge'],
    roleInstanceId: 'r1',
    features: { materialLibrary: true },
  })

  // Each row gives a session's fields and the exact names it expects. The partner without a role
  // keeps the content tools, the tasks and the profile, but gets no apps, workflows or knowledge.
  // The role without apps still has app_catalog, yet no workflow tools, and, having neither
  // partner nor agent, no task tools either.
  it.each<[string, Partial<WorkspaceToolContext>, string[]]>([
    ['a desktop session', {}, [...content, 'app_catalog', 'app_mail', 'app_shop', ...workflows, ...knowledge]],
    [
      'a mini agent',
      { systemPromptPreset: 'mini' },
      ['app_catalog', 'app_mail', 'app_shop', ...workflows, ...knowledge],
    ],
    ['a partner without a role', { businessWorkspaceCode: 'p' }, [...content, 'task_list', 'task_get', 'user_profile']],
    [
      'a partner whose role may use everything',
      { businessWorkspaceCode: 'p', runtimeScope: everything },
      [
        ...content,
        ...['app_catalog', 'app_shop', ...workflows, 'schedule_app_task', ...prompts, 'runnable_agent_run'],
        ...['task_list', 'task_get', 'material_search', 'material_get', 'knowledge_query'],
        ...['memory_read', 'memory_write', 'memory_list', 'user_profile'],
      ],
    ],
    ['a role without apps', { runtimeScope: scope() }, [...content, 'app_catalog', ...prompts]],
  ])('offers %s its tools in order', async (_who, fields, names) => {
    expect((await serverFor(fields)).tools.map(({ name }) => name)).toEqual(names)
  })

  // The agentId makes this a digital human's session, without which task_list would not be
  // offered. The service answers with the agents of the scope it received, so "writer" in the text
  // proves that the resolved scope reached it.
  it('asks for the role when the turn does not bring it, and hands it on', async () => {
    install({ resolveRuntimeScope: () => everything, taskList: ({ runtimeScope }) => runtimeScope?.agents })
    expect(await call('task_list', {}, { agentId: 'a' })).toEqual({ failed: false, text: '[\n  "writer"\n]' })
  })

  // The workflow tools stay because they depend on what the role allows, not on how many apps were
  // listed.
  it('goes on without the apps when they cannot be listed', async () => {
    install({ getAppToolSpecs: () => Promise.reject(new Error('closed')) })
    expect((await serverFor()).tools.map(({ name }) => name)).toEqual([
      ...content,
      'app_catalog',
      ...workflows,
      ...knowledge,
    ])
  })

  it('gives the model a readable text for whatever goes wrong', async () => {
    install({
      workflowStatus: () => {
        throw new Error('The run is gone.')
      },
      // A text passes as it is, so the result below is ran without quotes; JSON would have added
      // them.
      runRunnableAgent: () => 'ran',
    })
    const role = { runtimeScope: everything }
    const notAllowed = 'Runnable agent is not allowed by the current runtime scope.'
    expect(await call('workflow_status', { runId: 'r' })).toEqual({ failed: true, text: 'The run is gone.' })
    // Both a blank slug and one outside the role's agents get the same refusal. Only "writer",
    // which the role lists, reaches the service.
    expect((await call('runnable_agent_run', { slug: ' ', input: {} }, role)).text).toBe(notAllowed)
    expect((await call('runnable_agent_run', { slug: 'other', input: {} }, role)).text).toBe(notAllowed)
    expect((await call('runnable_agent_run', { slug: 'writer', input: {} }, role)).text).toBe('ran')
    expect((await call('present_files', { paths: Array(33).fill('a') })).failed).toBe(true)
    // An empty list would pass for "nothing is remembered".
    expect((await call('memory_read', { limit: 0 }, role)).failed).toBe(true)
  })

  it('tells who is signed in, but not the login', async () => {
    const user = { agentId: 'a' }
    // The stub service returns null, as for nobody signed in, and that must not count as a failed
    // call.
    expect(await call('user_profile', {}, user)).toEqual({ failed: false, text: 'null' })
    // The members that this profile lacks are undefined after identityOf, and JSON leaves them
    // out, so only id and nickname remain.
    install({ getUserProfile: () => ({ id: 7, nickname: 'Ann', token: 'secret' }) })
    expect(JSON.parse((await call('user_profile', {}, user)).text)).toEqual({ id: 7, nickname: 'Ann' })
  })

  it('gives app inputs names that the model interface accepts', async () => {
    // The first name cannot be used as it is and needs a substitute. It becomes param_2 because
    // param_1 is already the second input's own name.
    const parameters = [
      { name: ' 链接 ', type: 'urls', description: 'Pages to read', required: true, default: [] },
      { name: 'param_1', type: 'Integer', required: false },
    ]
    install({ getAppToolSpecs: () => [app('read', parameters)], runAppTool: (_context, _app, input) => input })
    const { inputSchema } = (await serverFor()).tools.find(({ name }) => name === 'app_read') ?? {}
    expect(inputSchema).toMatchObject({
      properties: {
        param_2: { type: 'array', description: '链接: Pages to read Default: []' },
        param_1: { type: 'number' },
      },
      required: ['param_2'],
    })
    // runAppTool returns its input, so the text shows what the app would get: param_2 is turned
    // back into the original name, without the spaces around it.
    const { text } = await call('app_read', { param_2: ['https://a.example'], param_1: 3 })
    expect(JSON.parse(text)).toEqual({ 链接: ['https://a.example'], param_1: 3 })
  })
})

// The value of a row matters only for its kind: 5 stands for numbers in general.
it.each([
  ['uint32', 5],
  ['string_list', ['a']],
  ['json_array', [1]],
  ['bool', true],
  ['JSON', { a: 1 }],
  [undefined, 'text'],
])('reads the app type %s as it is meant', (type, value) => {
  const accepts = (input: unknown) => schemaForParameter({ name: 'a', type, required: true }).safeParse(input).success
  // The five samples are one of each kind, so a schema has to accept its own kind and refuse the
  // other four. For uint32 both sides come to [5].
  expect([5, ['a'], true, { a: 1 }, 'text'].filter(accepts)).toEqual(
    [5, ['a'], true, { a: 1 }, 'text'].filter(sample => kindOf(sample) === kindOf(value)),
  )
})

/**
 * Lists need their own name, since typeof gives "object" for them as well and the JSON row could
 * not be told from the list rows.
 */
const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : typeof value)
