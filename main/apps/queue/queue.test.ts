import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { RunQueueItem, RunQueueRequest, RunQueueSnapshot } from '../../../common/apps/run-queue'
import { createInMemoryShell, type InMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { ExecutionService } from './execution-service'
import { ElectronQueueRuntime } from './queue-runtime'

let shell: InMemoryShell
let runtime: ElectronQueueRuntime
let service: ExecutionService
let started: string[]
const resolvePort = vi.fn(async (_wkpCode: string, _options?: { requireAvailable?: boolean }) => 38000)

beforeEach(() => {
  shell = createInMemoryShell({ userData: '/unused' })
  installDesktopShell(shell)
  shell.page
  runtime = new ElectronQueueRuntime()
  started = []
  runtime.setExecutor(item => started.push(item.appCode))
  runtime.setScheduledAllowed(true)
  resolvePort.mockClear()
  service = new ExecutionService(runtime, { resolveUsableRemoteDebugPort: resolvePort })
})

const run = (appCode: string, triggerType: RunQueueRequest['triggerType'] = 'manual', wkpCode = 'W1') => ({
  appCode,
  wkpCode,
  appName: appCode,
  triggerType,
  remoteDebugPort: 38000,
})
const codes = (queue: RunQueueItem[]) => queue.map(item => item.appCode).join(' ')
const pushed = () => shell.page.receivedOn('run-queue:updated').map(([snapshot]) => snapshot as RunQueueSnapshot)

describe('the queue of a partner', () => {
  it('puts a manual run behind those that people wait for and ahead of scheduled ones', () => {
    runtime.enqueueFirst(run('now'))
    runtime.enqueue(run('S1', 'scheduled'))
    runtime.enqueueFirst(run('M1'))
    runtime.enqueue(run('A1', 'agent'))
    runtime.enqueue(run('S2', 'scheduled'))
    runtime.enqueueFirst(run('M2'))
    expect(codes(runtime.getQueue('W1'))).toBe('now M1 S1 A1 M2 S2')
    runtime.enqueueFirst(run('beside', 'manual', 'W2'))
    expect(started).toEqual(['now', 'beside'])

    runtime.onTaskComplete('W1')
    expect(started.at(-1)).toBe('M1')
    expect(pushed().at(-1)).toMatchObject({
      wkpCode: 'W1',
      queue: [{ appCode: 'M1', status: 'running' }, {}, {}, {}, {}],
    })
  })

  it('drops a run that cannot start and goes on with the next', () => {
    runtime.enqueueFirst(run('now'))
    for (const code of ['bad1', 'bad2', 'good']) runtime.enqueue(run(code))
    runtime.setExecutor(item => {
      if (item.appCode.startsWith('bad')) throw new Error('no Chrome')
      started.push(item.appCode)
    })
    runtime.onTaskComplete('W1')
    expect(codes(runtime.getQueue('W1'))).toBe('good')
    expect(started).toEqual(['now', 'good'])
  })

  it('gives up only what waits', () => {
    const running = runtime.enqueueFirst(run('now'))
    const waiting = runtime.enqueue(run('later'))
    runtime.enqueue(run('S1', 'scheduled'))
    expect([runtime.cancel('W1', running.id), runtime.cancel('W1', waiting.id)]).toEqual([false, true])
    runtime.cancelWaitingScheduled()
    expect(codes(runtime.getQueue('W1'))).toBe('now')
  })

  it('takes no scheduled run while nobody is signed in', () => {
    runtime.setScheduledAllowed(false)
    expect(() => runtime.enqueue(run('S1', 'scheduled'))).toThrow('登录状态不可用')
    expect(() => runtime.enqueueIfIdle(run('S1', 'scheduled'))).toThrow('登录状态不可用')
    expect(started).toEqual([])
  })

  it.each([
    [[undefined, 1, '1', 'yes', true], 1],
    [[0, '0', false, null, '', ' '], 0],
  ])('reads %j as %j for closing Chrome', (values, flag) => {
    const flags = values.map(is_close_chrome => runtime.enqueueFirst({ ...run('A'), is_close_chrome }).is_close_chrome)
    expect(new Set(flags)).toEqual(new Set([flag]))
  })
})

describe('a request for a run', () => {
  it('needs a port that works now only when it starts now', async () => {
    const request = { ...run('A'), remoteDebugPort: 1, runParams: '' }
    const reply = await service.enqueueFirst(request)
    expect(reply).toMatchObject({ success: true, item: { remoteDebugPort: 38000, runParams: '{}', status: 'running' } })
    await service.enqueue(request)
    expect(resolvePort.mock.calls.map(([, options]) => options?.requireAvailable)).toEqual([true, false])
    expect(await service.enqueueIfIdle(request)).toEqual({ success: true, executed: false })
    expect(resolvePort).toHaveBeenCalledTimes(2)
  })

  it('is refused by name of what is missing', async () => {
    const reply = await service.enqueue({ ...run('A'), appName: '' })
    expect(reply).toEqual({ success: false, error: '缺少 appName 参数' })
    expect(resolvePort).not.toHaveBeenCalled()
  })
})
