import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { actuatorCandidates } from './executor-process'
import { buildWindowsTaskkillCommand } from './kill-process'
import { type AppRuns, openAppRuns } from './testing'

let runs: AppRuns
beforeEach(async () => {
  runs = await openAppRuns()
})
afterEach(() => runs.close())

const run = async (is_close_chrome = 1) =>
  (await runs.bridge.runApp({ wkpCode: 'W1', appCode: 'A1', is_close_chrome })).taskId
const idle = () => vi.waitFor(() => expect(runs.queue.getQueue('W1')).toEqual([]))
const shown = () => runs.notices.map(notice => JSON.stringify(notice.extends ?? '')).join()
const isAlive = (pid: string) =>
  existsSync(`/proc/${pid}`) && !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')

it('relays a run in its order, and leaves one log with its start at the head', async () => {
  runs.setExecutor(`await connect(); log('one'); log('x'.repeat(2500)); send(1, { type: 'result', content: [{ a: 1 }] })
    send(2); send(3); socket.close()`)
  const taskId = await run()
  await idle()
  expect(runs.notices.slice(-2)).toMatchObject([
    { status: 1, extends: { type: 'result', content: [{ a: 1 }] } },
    { status: 2, task_id: taskId, appCode: 'A1', appName: 'Shop', wkpCode: 'W1' },
  ])
  expect(shown()).toContain(`${'x'.repeat(2000)}...(已截断)`)
  const result = await runs.bridge.getAppRunResult(taskId)
  expect(result).toMatchObject({ status: 'completed', source: 'log', wkpCode: 'W1', receipt: null })
  expect(result?.logContent).toMatch(/^=== Korvane Startup Logs[^=]*=.*=== End Startup Logs ===\none\n/s)
})

it.each([
  ['is missing', undefined, '[启动失败] 执行器文件不存在'],
  ['exits before it reports', `console.error('坏了'); process.exitCode = 2`, '[stderr] 坏了'],
  [
    'dies in the middle',
    `await connect(); log('one'); socket.ping(0, true, () => process.kill(process.pid, 9))`,
    '执行器意外退出',
  ],
  [
    'comes as a web site does',
    `await connect({ origin: 'https://example.com' }).then(() => send(2), () => {})`,
    '子进程在启动阶段退出（code=0, signal=null）',
  ],
  [
    'is played by somebody who knows only the task id',
    `await connect({}, []); send(2); socket.close()`,
    '子进程在启动阶段退出（code=0, signal=null）',
  ],
  ['finds no Chrome', '', '未检测到本机 Google Chrome'],
])('fails each run once when the executor %s, and the queue goes on', async (_, script, reason) => {
  if (script) runs.setExecutor(script)
  if (script === '') runs.world.chrome = ''
  const taskIds = [await run(), await run()]
  await idle()
  for (const taskId of taskIds) {
    const result = await runs.bridge.getAppRunResult(taskId)
    expect(result).toMatchObject({ status: 'failed', logContent: expect.stringContaining(reason) })
    expect(runs.notices.filter(({ task_id, status }) => task_id === taskId && status === 3)).toHaveLength(1)
  }
  const taskFolder = join(runs.folder, 'runtime/app-runs')
  await vi.waitFor(() => expect(existsSync(taskFolder) ? readdirSync(taskFolder) : []).toEqual([]))
})

it.each([
  [1, false],
  [0, true],
])('stops a run once; with is_close_chrome %i its Chrome lives on: %s', async (flag, livesOn) => {
  runs.setExecutor(`await connect()
    const chrome = require('node:child_process').spawn('sleep', ['600'], { detached: true, stdio: 'ignore' })
    socket.on('message', () => send(3)); log('chrome=' + chrome.pid + ' temp=' + process.env.TMPDIR + ' '); hang()`)
  const taskId = await run(flag)
  const [, chrome = '', temp = ''] = await vi.waitFor(() => /chrome=(\d+) temp=(\S+)/.exec(shown()) ?? expect.fail())
  runs.setExecutor('hang()')
  const next = await run()
  const ended = vi.spyOn(runs.queue, 'onTaskComplete')

  expect(await Promise.all([runs.server.stopInstance('W1'), runs.server.stopInstance('W1')])).toEqual([true, true])
  await vi.waitFor(() => expect([isAlive(chrome), existsSync(temp)]).toEqual([livesOn, false]))
  if (livesOn) process.kill(Number(chrome))
  expect(ended).toHaveBeenCalledOnce()
  expect([taskId, next].map(id => runs.bridge.getAppRunStatus(id)?.status)).toEqual(['cancelled', 'running'])

  // The second is still starting.
  expect(await runs.server.stopInstance('W1')).toBe(true)
  expect(await runs.server.stopInstance('W1')).toBe(false)
  expect(runs.notices.filter(({ status }) => status === 3)).toEqual([])
})

it('records the end of a run that a full disk kept from its run log, once there is room', async () => {
  const update = vi.spyOn(runs.runLogs, 'updateRunLog').mockImplementation(() => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  runs.setExecutor('await connect(); send(2); socket.close()')
  const taskId = await run()
  await idle()
  update.mockRestore()
  await vi.waitFor(() => expect(runs.bridge.getAppRunStatus(taskId)?.status).toBe('completed'))
})

it('settles what the last process left, by the receipt if there is one', async () => {
  const { data_dir } = runs.world
  for (const id of ['done', 'cut'])
    runs.runLogs.createRunLog({ appName: id, status: 1, path: join(data_dir, `A1_${id}/Task_${id}.log`) })
  mkdirSync(join(data_dir, 'result'), { recursive: true })
  writeFileSync(join(data_dir, 'result/done_receipt.json'), '{"status":"success"}')
  runs.server.close()
  await runs.start()
  expect(['done', 'cut'].map(id => runs.bridge.getAppRunStatus(id)?.status)).toEqual(['completed', 'failed'])
})

it('keeps one line for each run that waits, which tells of it after a kill', async () => {
  runs.setExecutor('await connect(); hang()')
  await run()
  const [next, last] = [await run(), await run()]
  const lines = () => runs.runLogs.getRunLogs().data.map(({ status }) => status)
  expect(lines().filter(status => status === 0)).toHaveLength(3)
  await runs.server.stopInstance('W1')
  await vi.waitFor(() => expect(runs.bridge.getAppRunStatus(next)?.status).toBe('running'))
  expect(lines()).toHaveLength(3)

  vi.spyOn(runs.queue, 'getAllQueues').mockReturnValueOnce([])
  runs.server.close()
  await runs.start()
  const [line] = runs.runLogs.getRunLogs({ search: last }).data
  expect(line?.status).toBe(3)
  expect(readFileSync(line?.path ?? '', 'utf8')).toContain('还在排队')
})

it('logs what a success has not done, and the runs that a quit has kept waiting', async () => {
  runs.setExecutor(`await connect(); send(2, { type: 'warnings', content: ['点击：找不到元素'] }); socket.close()`)
  await run()
  await idle()
  runs.setExecutor('await connect(); log("one"); hang()')
  await run()
  const waiting = await run()
  runs.server.close()
  const [last, , first] = runs.runLogs.getRunLogs().data
  expect(first).toMatchObject({ status: 2, warnings: ['点击：找不到元素'] })
  expect(last).toMatchObject({ status: 3, path: expect.stringContaining(waiting) })
  expect(readFileSync(last?.path ?? '', 'utf8')).toContain('还在排队')
})

it('knows the executors and the kill command of other systems', () => {
  expect(actuatorCandidates('/r', 'win32', 'ia32')).toEqual([
    '/r/actuator/win32-x64/actuator.exe',
    '/r/actuator/actuator.exe',
  ])
  expect(buildWindowsTaskkillCommand(7, 'process-tree')).toBe('taskkill /pid 7 /T /F')
  expect(buildWindowsTaskkillCommand(7, 'process-only')).toBe('taskkill /pid 7 /F')
  expect(() => buildWindowsTaskkillCommand(1.5, 'process-only')).toThrow('Invalid actuator process id: 1.5')
})
