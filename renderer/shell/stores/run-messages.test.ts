import { expect, it } from 'vitest'
import { APP_STATUS } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type { AppRunNotice } from '../../../common/ipc/channels/pushes'
import { AppExecutionStore } from './app-execution-store'

const { RUNNING, SUCCESS, CANCELLED } = APP_STATUS
const message = (data: Partial<AppRunNotice['data']>): AppRunNotice => ({
  event: 'app_status',
  data: { status: RUNNING, wkpCode: 'W1', task_id: 'r1', ...data },
})
const log = (text: string) => ({ type: 'log', content: { data: text, log_file_path: '/logs/1' } })

it('finds the app of a message that names none', () => {
  const store = new AppExecutionStore()
  store.handleAppStatusMessage(message({}))
  expect(store.runningApps).toEqual([])

  store.updateQueue('W1', [{ appCode: 'A1', status: 'running' } as RunQueueItem])
  store.handleAppStatusMessage(message({ extends: log('one') }))
  store.updateQueue('W1', [])
  store.handleAppStatusMessage(message({ extends: log('two') }))
  expect(store.runningApps).toMatchObject([
    { key: 'W1|A1', appName: 'A1', state: { logs: [{ content: 'one', logFilePath: '/logs/1' }, { content: 'two' }] } },
  ])
})

it('ends a run: its results stay, its log and the panel on it go', () => {
  const store = new AppExecutionStore()
  const rows = Array.from({ length: 150 }, (_, index) => index)
  store.handleAppStatusMessage(message({ appCode: 'A1', extends: { type: 'result', content: rows } }))
  for (let line = 0; line < 301; line += 1) {
    store.handleAppStatusMessage(message({ appCode: 'A1', extends: log(String(line)) }))
  }
  expect(store.state.executionStates.get('W1|A1')?.logs).toHaveLength(300)

  store.openLogPanel('W1|A1', 'Log', 'W1')
  store.handleAppStatusMessage(message({ appCode: 'A2', wkpCode: 'W2', status: CANCELLED }))
  expect(store.state.logPanelOpen).toBe(true)
  store.handleAppStatusMessage(message({ appCode: 'A1', status: SUCCESS }))
  expect(store.state.logPanelOpen).toBe(false)
  const run = store.state.executionStates.get('W1|A1')
  expect(run).toMatchObject({ status: SUCCESS, logs: [], endTime: expect.any(Number) })
  expect([run?.results.length, run?.results[0]]).toEqual([100, 50])
  expect(store.state.globalLogs).toHaveLength(301)
})

it('keeps two runs of one app apart, although the end of the first comes late', () => {
  const store = new AppExecutionStore()
  store.handleAppStatusMessage(message({ appCode: 'A1', extends: { type: 'result', content: ['old'] } }))
  store.handleAppStatusMessage(message({ appCode: 'A1', task_id: 'r2', extends: log('new') }))
  store.handleAppStatusMessage(message({ appCode: 'A1', status: SUCCESS }))
  expect(store.runningApps).toMatchObject([{ state: { taskId: 'r2', results: [], logs: [{ content: 'new' }] } }])
  store.handleAppStatusMessage(message({ appCode: 'A1', task_id: 'r2', status: SUCCESS }))
  expect(store.runningApps).toEqual([])
})

it('takes a refused stop back, and shows no more than there is', async () => {
  const store = new AppExecutionStore()
  store.handleAppStatusMessage(message({ appCode: 'A1' }))
  store.restoreRunningApp('A1', 'W1')
  const stop = store.stopApp('A1', 'W1')
  expect(store.runningApps[0]?.state.status).toBe(APP_STATUS.STOPPING)
  await expect(stop).rejects.toThrow('服务未就绪')
  expect(store.runningApps[0]?.state.status).toBe(RUNNING)

  expect(store.isWorkspaceRunning('W2')).toBe(false)
  store.updateQueue('W2', [{ appCode: 'A1', status: 'waiting' } as RunQueueItem])
  expect(store.isWorkspaceRunning('W2')).toBe(true)
})
