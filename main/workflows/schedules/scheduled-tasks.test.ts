import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { RuntimeScope } from '../../../common/digital-humans/tool-scope'
import type { Session, SessionMessage } from '../../../common/sessions/session-types'
import type { ScheduledTaskInput } from '../../../common/workflows/scheduled-task'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { ExecutionService } from '../../apps/queue/execution-service'
import { ElectronQueueRuntime } from '../../apps/queue/queue-runtime'
import { AppRunner } from '../runs/app-runner'
import { manifestWith, openPartners } from '../testing'
import { ScheduledTaskRepository } from './scheduled-task-repository'
import { ScheduledTaskService } from './scheduled-task-service'
import { ScheduledTaskToolService } from './scheduled-task-tools'
import type { ScheduledAiRuntime } from './scheduled-triggers'
import { createPasswordRestorer } from './stored-passwords'

const APP = { wkpCode: 'W1', appCode: 'shop', cronExpr: '0 9 * * *' }
const PROMPT = { ...APP, targetType: 'prompt', paramsJson: '{"prompt":" Report ","model":"x"}' } as const

const data_dir = mkdtempSync(join(tmpdir(), 'korvane-schedules-'))
afterAll(() => rmSync(data_dir, { recursive: true }))

let partners: Awaited<ReturnType<typeof openPartners>>
let service: ScheduledTaskService
let queue: ElectronQueueRuntime
const create = (input: ScheduledTaskInput) => service.createTask(input).data
const column = (sql: string) => partners.database.read(connection => connection.prepare(sql).pluck().all())

beforeEach(async () => {
  installDesktopShell(createInMemoryShell({ userData: '/unused' }))
  const manifest = manifestWith({ required: ['account'], optional: ['secret'] })
  partners = await openPartners({ shop: manifest, mail: manifest, broken: {} })
  queue = new ElectronQueueRuntime()
  queue.setExecutor(async () => {})
  queue.setScheduledAllowed(true)
  service = new ScheduledTaskService({
    ...partners,
    tasks: new ScheduledTaskRepository(partners.database, () => 'ann'),
    scheduler: { addJob() {}, updateJob() {}, removeJob() {} },
    settings: { getSetting: () => ({ workspace_root_path: '/partners', data_dir }) },
    execution: new ExecutionService(queue, { resolveUsableRemoteDebugPort: async () => 1 }),
  })
  service.activate()
})

it.each([
  ['plain values by name', { account: 'ann', login: { secret: 'hunter2' }, pages: 2 }],
  [
    'older parameters',
    {
      globalParams: [{ id: 'v1', name: 'secret', value: 'hunter2' }],
      appInputConfigs: [{ varId: 'v1', controlType: 'password' }],
    },
  ],
])('stores no password of %s in clear', (_, params) => {
  const paramsJson = JSON.stringify(params)
  const { id } = create({ ...APP, paramsJson })
  expect(service.updateTask(id, { taskName: 'renamed' })).toMatchObject({ data: { paramsJson } })
  expect(String(column('SELECT params_json FROM scheduled_tasks'))).not.toContain('hunter2')
})

it.each([
  [{ wkpCode: ' ', cronExpr: '' }, '缺少数字伙伴'],
  [{ wkpCode: 'W9' }, '这个数字伙伴已经不在了'],
  [{ cronExpr: '* * * * * *' }, 'Cron 表达式不合法'],
  [{ cronExpr: '0 0 30 2 *' }, 'Cron 表达式不合法'],
  [{ ...PROMPT, paramsJson: '[]' }, '请输入提示词'],
  [{ appCode: '' }, '请选择应用'],
  [{ paramsJson: '{' }, 'paramsJson must be valid JSON'],
])('refuses %o and stores nothing', (input, error) => {
  expect(() => create({ ...APP, ...input })).toThrow(error)
  expect(
    column("SELECT id FROM scheduled_tasks UNION SELECT id FROM audit_events WHERE aggregate_type = 'scheduled_task'"),
  ).toEqual([])
})

it('changes what is given, and announces each change', () => {
  const changes = vi.fn()
  service.on('changed', changes)
  const { id, nextRunTime, paramsJson } = create({ ...PROMPT, taskName: '50%', targetMetaJson: '{"from":1}' })
  expect(paramsJson).toBe('{"prompt":"Report"}')
  create({ ...APP, taskName: '500' })
  expect(service.listTasks({ taskName: '0%' }).data).toMatchObject([{ id }])

  expect(service.updateTask(id, { taskName: '', targetMetaJson: undefined, cronExpr: '' })).toMatchObject({
    data: { taskName: null, targetMetaJson: '{"from":1}', cronExpr: '0 9 * * *', nextRunTime },
  })
  const [tenOClock] = service.getNextRunPreview('0 10 * * *', 0).data
  expect(service.updateTask(id, { cronExpr: '0 10 * * *' })).toMatchObject({ data: { nextRunTime: tenOClock } })
  service.toggleTask(id, false)
  expect([service.deleteTask(id), service.deleteTask(id)]).toEqual([{ success: true }, { success: false }])
  expect(changes.mock.calls.map(([{ action }]) => action)).toEqual([
    'create',
    'create',
    'update',
    'update',
    'toggle',
    'delete',
  ])
  expect(new Set(changes.mock.calls.map(([{ version }]) => version)).size).toBe(6)
})

it('switches no task on whose partner is gone', async () => {
  const { id } = create(APP)
  service.toggleTask(id, false)
  await partners.cache.syncWorkspaces([{ wkpCode: 'W2', wkpName: 'W2', ownerDir: 'W2' }])
  expect(() => service.toggleTask(id, true)).toThrow('这个数字伙伴已经不在了')
  expect(service.updateTask(id, { taskName: 'renamed' })).toMatchObject({ data: { enabled: 0 } })
})

it('queues an app, skips it or lets it wait while the partner is busy, and logs what did not run', async () => {
  const trigger = (input: ScheduledTaskInput) => service.handleTriggeredTask(create({ ...APP, ...input }).id)
  expect(await trigger({})).toEqual({ success: true, queued: false })
  expect(await trigger({})).toMatchObject({ skipped: true, reason: '工作区 W1 忙碌' })
  expect(await trigger({ queueEnabled: 1 })).toMatchObject({ item: { userDir: '/partners/W1/chromeUserData' } })
  expect(await trigger({ enabled: 0 })).toMatchObject({ skipped: true, reason: '任务不存在或已禁用' })
  expect(await trigger({ appCode: 'gone' })).toMatchObject({ error: '应用 gone 不存在于工作区 W1' })
  await service.suspend()
  expect(await trigger({ queueEnabled: 1 })).toEqual({ success: false, error: '登录状态不可用' })
  expect(queue.getQueue('W1')).toHaveLength(2)
  const [failed, skipped, ...others] = partners.runLogs.getRunLogs().data
  expect(failed).toMatchObject({ appName: 'gone', status: 3, triggerType: 'scheduled' })
  expect([skipped, others]).toMatchObject([{ status: 4, warnings: [expect.stringContaining('正忙')] }, []])
  expect(readFileSync(failed?.path ?? '', 'utf8')).toContain('应用 gone 不存在于工作区 W1')
  const lastRuns = service.listTasks().data.map(({ appCode, lastRun }) => [appCode, lastRun])
  expect(lastRuns).toContainEqual(['gone', { status: 3, warnings: [] }])
  expect(lastRuns).toContainEqual(['shop', { status: 4, warnings: skipped?.warnings }])
})

describe('a prompt', () => {
  const said: SessionMessage[] = []

  function installRuntime(whileCreating = () => {}, models: string[] = []) {
    const sessions = {
      createSession: vi.fn(async () => {
        whileCreating()
        // The table of tasks refers to that of sessions, which these tests leave out.
        partners.database.read(connection => connection.pragma('foreign_keys = OFF'))
        return { id: 'S1' } as Session
      }),
      sendMessage: vi.fn(async () => {}),
      getSession: () => ({ messages: said }),
      cancelProcessing: vi.fn(async () => {}),
      getWorkspaceSettings: () => ({}),
      getLlmConnectionsWithDefault: async () => {
        const connection = { slug: 'c', name: '', providerType: 'anthropic', authType: 'none', createdAt: 0 } as const
        return { defaultSlug: 'c', connections: [{ ...connection, models, isDefault: true, isAuthenticated: true }] }
      },
    } satisfies ScheduledAiRuntime['aiSessionService']
    const workspaceSessionService = { ensureSessionWorkspace: (id: string) => ({ id }), getRuntimePolicy: () => ({}) }
    service.setAiRuntime({ aiSessionService: sessions, workspaceSessionService })
    return sessions
  }

  it.each([
    [['other'], 'default'],
    [['deepseek-v4-flash'], 'deepseek-v4-flash'],
  ])('at a connection with %o takes %s, and survives a reload of the pages', async (models, model) => {
    const sessions = installRuntime(service.activate, models)
    await service.handleTriggeredTask(create(PROMPT).id)
    expect(sessions.createSession).toHaveBeenCalledWith(
      'W1',
      expect.objectContaining({ name: '定时任务：提示词', model }),
    )
    expect(sessions.sendMessage).toHaveBeenCalledWith('S1', 'Report')
    await service.suspend()
    expect(sessions.cancelProcessing).not.toHaveBeenCalled()
  })

  it('that the model refused is a failure in the log too', async () => {
    installRuntime()
    said.push({ id: 'm', role: 'error', content: '模型服务的请求太多。', timestamp: 1 })
    expect(await service.handleTriggeredTask(create(PROMPT).id)).toMatchObject({ success: false, sessionId: 'S1' })
    said.length = 0
    const [failed] = partners.runLogs.getRunLogs().data
    expect(readFileSync(failed?.path ?? '', 'utf8')).toContain('[运行失败] 模型服务的请求太多。')
  })

  it('is not sent after a sign-out, and is stopped by one', async () => {
    const { id } = create(PROMPT)
    const early = installRuntime(service.suspend)
    expect(await service.handleTriggeredTask(id)).toMatchObject({ error: '登录状态不可用' })
    expect(early.sendMessage).not.toHaveBeenCalled()

    service.activate()
    const late = installRuntime()
    late.sendMessage.mockImplementation(service.suspend)
    await service.handleTriggeredTask(id)
    expect(late.cancelProcessing).toHaveBeenCalledWith('S1')
  })
})

describe("the agent's tools", () => {
  const runtimeScope = { apps: ['shop', 'broken'] } as RuntimeScope
  const context = { sessionId: 'S1', workspaceRootPath: '', businessWorkspaceCode: 'W1', runtimeScope }
  const tools = () => new ScheduledTaskToolService(service, partners.catalog, partners.bridge)

  it.each([
    [{ cronExpr: '* * * * * *' }, 'Cron 表达式不合法，请使用五段式规则，例如：0 9 * * 1-5。'],
    [{ cronExpr: '0 0 30 2 *' }, 'Cron 表达式不合法，请使用五段式规则'],
    [{ appCode: 'mail' }, '该 APP 不在当前数字人的运行时权限范围内。'],
    [{ appCode: 'broken' }, 'APP「broken」的能力配置无效'],
    [{}, 'APP「shop」缺少必填参数：account'],
  ])('refuse %o', async (input, error) => {
    await expect(tools().createAppTask(context, { ...APP, ...input })).rejects.toThrow(error)
    expect(service.listTasks().data).toEqual([])
  })

  it("manage the partner's own tasks only", async () => {
    const { id: foreign } = create({ ...PROMPT, wkpCode: 'W2' })
    expect(() => tools().deleteTask(context, { taskId: foreign })).toThrow('当前工作区找不到该定时任务。')
    tools().createPromptTask(context, { prompt: 'x'.repeat(130), cronExpr: '0 9 * * *' })
    const [{ taskId } = expect.fail(), ...others] = tools().listTasks(context, {}).tasks
    expect(others).toEqual([])
    await expect(tools().updateTask(context, { taskId, queueEnabled: true })).rejects.toThrow(
      '不支持 APP 参数或排队设置',
    )
    expect(await tools().updateTask(context, { taskId, enabled: false })).toMatchObject({
      task: { taskName: '提示词定时任务', enabled: false, promptPreview: `${'x'.repeat(120)}…`, promptLength: 130 },
    })
  })

  it("leave the user's files picked, and say which ones he has to pick", async () => {
    const file = { name: 'file', inputConfig: { controlType: 'file', displayName: '简历' } }
    partners.world.template = { globalParams: [{ name: 'account' }, file] }
    const created = await tools().createAppTask(context, { ...APP, params: { account: 'ann', file: '/a' } })
    expect(created).toMatchObject({ advice: expect.stringContaining('「简历」') })
    const [{ id: taskId } = expect.fail()] = service.listTasks().data
    service.updateTask(taskId, {
      paramsJson: JSON.stringify({ globalParams: [{ ...file, value: '/b', isPicked: true }] }),
    })
    for (const [path, isPicked] of [
      ['/b', true],
      ['/c', undefined],
    ]) {
      const updated = await tools().updateTask(context, { taskId, params: { account: 'bob', file: path } })
      expect('advice' in updated).toBe(!isPicked)
      const { globalParams } = JSON.parse(service.listTasks().data[0]?.paramsJson ?? '')
      expect(globalParams[1]).toEqual({ ...file, value: path, isPicked })
    }
  })

  it('keep a password from the table and the model, and give it to that input of that app alone', async () => {
    partners.world.template = {
      globalParams: [{ name: 'account' }, { name: 'secret', inputConfig: { controlType: 'password' } }],
    }
    await tools().createAppTask(context, { ...APP, params: { account: 'ann', secret: 'hunter2' } })
    const [{ id: taskId } = expect.fail()] = service.listTasks().data
    const secret = `{{stored-password:${taskId}}}`
    await tools().updateTask(context, { taskId, params: { account: 'bob', secret } })
    expect(tools().runTask(context, { taskId })).toMatchObject({ params: { account: 'bob', secret } })
    expect(String(column('SELECT params_json FROM scheduled_tasks'))).not.toContain('hunter2')

    const runner = new AppRunner(partners.bridge, createPasswordRestorer(service))
    const run = { ...APP, runParams: { account: 'bob', secret } }
    await runner.runSingleApp(run)
    for (const other of [{ appCode: 'mail' }, { wkpCode: 'W2' }, { runParams: { account: secret } }]) {
      await expect(runner.runSingleApp({ ...run, ...other })).rejects.toThrow('已保存密码不可用')
    }
    expect(partners.bridge.submitted).toMatchObject([{ runParams: { secret: 'hunter2' } }])
  })
})
