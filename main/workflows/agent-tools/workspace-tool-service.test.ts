/*
 * Drives the tool service through real catalog, planner, workflow and runner objects, so that a
 * refusal or an answer is checked across all of them. The partners' bridge records what is
 * submitted and lets a test end a task by its id; the session bridge is a stub that answers with
 * empty text. Each test starts from newly built services.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RuntimeScope } from '../../../common/digital-humans/tool-scope'
import type { WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'
import { WorkflowPlannerService } from '../planning/workflow-planner'
import { AppRunner } from '../runs/app-runner'
import { SqliteWorkflowRunStore } from '../runs/workflow-run-store'
import { WorkflowService } from '../runs/workflow-service'
import { manifestWith, openPartners } from '../testing'
import { WorkspaceToolService } from './workspace-tool-service'

const APPS = { shop: manifestWith(), mail: manifestWith(), broken: {} }
const chat: WorkspaceToolContext = { sessionId: 'S1', workspaceRootPath: '', businessWorkspaceCode: 'W1' }

let partners: Awaited<ReturnType<typeof openPartners>>
let tools: WorkspaceToolService

beforeEach(async () => {
  partners = await openPartners(APPS)
  const { bridge, catalog, database } = partners
  const sessionBridge = { runAiTransform: async () => '', notifyWorkflowComplete: async () => {} }
  const parts = { bridge, catalog, sessionBridge, appRunner: new AppRunner(bridge) }
  const workflows = new WorkflowService({ ...parts, store: new SqliteWorkflowRunStore(database) })
  tools = new WorkspaceToolService({ ...parts, workflows, planner: new WorkflowPlannerService(catalog) })
})
// Runs after a failed test as well, so fake timers do not leak into the next one.
afterEach(() => vi.useRealTimers())

const toolOf = (code: string) => tools.listAppToolSpecs(chat).find(({ appCode }) => appCode === code) ?? expect.fail()

it('makes a tool with a name of its own for each valid app, and lists the others too', async () => {
  await partners.setApps({
    'A b': APPS.shop,
    'a.b': APPS.shop,
    a_b_2: APPS.shop,
    商店: APPS.shop,
    catalog: APPS.shop,
    broken: {},
  })
  const names = tools.listAppToolSpecs(chat).map(({ toolName }) => toolName)
  // 'A b' and 'a.b' both reduce to a_b, and a_b_2 is the code of a third app, so the numbering has
  // to step on to 3. 商店 leaves no letters for a name and gets app_workspace. The invalid app has
  // no tool.
  expect(names.sort()).toEqual(['app_a_b', 'app_a_b_2', 'app_a_b_3', 'app_catalog_2', 'app_workspace'])
  // Level 0 sorts behind the callable apps, which puts the invalid one last.
  expect(tools.appCatalog(chat, {}).apps.at(-1)).toMatchObject({ appName: 'broken', manifest: { valid: false } })
  expect(() => tools.appCatalog({ ...chat, businessWorkspaceCode: '' }, {})).toThrow('No business workspace is bound')
})

it('lets a role neither see, call, plan nor start an app beyond its own', async () => {
  const narrow = { ...chat, runtimeScope: { apps: ['shop'] } as RuntimeScope }
  const outside = 'APP mail is outside the active runtime scope.'
  expect(tools.appCatalog(narrow, { query: 'mail' }).route).toMatchObject({ route: 'none', preferredApp: null })
  await expect(tools.runAppTool(narrow, toolOf('mail'), {})).rejects.toThrow(outside)
  expect(await tools.workflowPlan(narrow, { goal: 'mail' })).toMatchObject({ steps: [], confidence: 'low' })
  // The plan is made with full rights and then handed to the narrow session, so the refusal has to
  // come from workflowStart itself.
  const { planId } = await tools.workflowPlan(chat, { goal: 'mail' })
  expect(() => tools.workflowStart(narrow, { planId })).toThrow(outside)
  expect(() => tools.workflowStart({ ...chat, businessWorkspaceCode: 'W2' }, { planId })).toThrow('a valid planId')
  expect(partners.bridge.submitted).toEqual([])
})

it('runs only what is unchanged since the conversation or the plan began', async () => {
  const stamped = { ...chat, appToolsetRevision: partners.catalog.getWorkspaceRevision('W1') }
  // Both specs are taken before the manifest changes and keep the old signatures.
  const [shop, mail] = [toolOf('shop'), toolOf('mail')]
  const { planId } = await tools.workflowPlan(stamped, { goal: 'mail' })
  await partners.setApps({ ...APPS, mail: manifestWith({ required: ['to'] }) })

  expect(await tools.runAppTool(stamped, shop, {})).toMatchObject({ submitted: true, taskContext: { taskId: 't1' } })
  await expect(tools.runAppTool(stamped, mail, {})).rejects.toThrow('APP mail 的 manifest/schema 已变化。请新建会话')
  expect(() => tools.workflowStart(stamped, { planId })).toThrow('工具集已过期，不能继续执行。请新建会话')
  // Without a revision in the context the session check lets the call through, and the plan's own
  // check refuses it.
  expect(() => tools.workflowStart(chat, { planId })).toThrow('已变化。请重新进行 workflow_plan。')
})

it('starts a plan again once its run has ended, and shows the model no internal ids and no endless rows', async () => {
  vi.useFakeTimers()
  const { planId } = await tools.workflowPlan(chat, { goal: 'shop' })
  const start = () => tools.workflowStart(chat, { planId }).taskContext.workflowRunId
  const runId = start()
  expect(start()).toBe(runId)
  // Lets the run reach the bridge, so that t1 exists before it is ended.
  await vi.advanceTimersByTimeAsync(0)
  const rows = Array.from({ length: 50_000 }, (_, row) => ({ name: `Product ${row}`, appCode: 'hidden' }))
  partners.bridge.end('t1', { items: rows, text: 'long '.repeat(50_000) })
  await vi.runOnlyPendingTimersAsync()
  expect(start()).not.toBe(runId)

  const status = tools.workflowStatus(chat, { runId })
  expect(status).toMatchObject({ id: runId, status: 'completed' })
  const text = JSON.stringify(status)
  expect(text).not.toMatch(/"t1"|"W1"|appCode/)
  // Between 49,900 and 49,999 of the 50,000 rows may be left out, so at most 100 stay, and the
  // second row must be among them.
  expect(text).toMatch(/Product 1".*… \[499\d\d more entries left out\]/)
  expect(text.length).toBeLessThan(40_000)
})
