import { LocalDingTalk } from '../platform/dingtalk/testing/local-dingtalk'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { runProgram } from './running-program'

const RUNS = 15

/** What robots and connectors add to a turn. */
export async function measureGateway(): Promise<Measurement[]> {
  // Some of the modules ask for that folder as soon as they are loaded.
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  return [await measureStatusChecks(), ...(await inTemporaryFolder(measureTurns))]
}

/** In turns, so that a busy moment hits both alike. The first run loads what later ones find loaded. */
async function medians(...works: (() => Promise<unknown>)[]): Promise<number[]> {
  const times = works.map((): number[] => [])
  for (let run = 0; run <= RUNS; run++) {
    for (const [index, work] of works.entries()) {
      const start = performance.now()
      await work()
      if (run > 0) times[index]?.push(performance.now() - start)
    }
  }
  return times.map(median)
}

async function measureStatusChecks(): Promise<Measurement> {
  const { openConnectors } = await import('../main/partners/connectors/testing')
  const [both, feishuOnly] = [openConnectors(), openConnectors()]
  try {
    // A turn asks only for what its partner uses.
    await Promise.all([both, feishuOnly].map(({ service }) => service.authorize('W1', 'feishu')))
    await both.service.authorize('W1', 'dingtalk')
    const [two = 0, one = 1] = await medians(
      () => both.service.getRuntimeContext('W1'),
      () => feishuOnly.service.getRuntimeContext('W1'),
    )
    return { name: 'wait for both connectors, against one status check', value: two / one, limit: 1.3, unit: 'times' }
  } finally {
    both.remove()
    feishuOnly.remove()
  }
}

async function measureTurns(folder: string): Promise<Measurement[]> {
  const dingTalk = await LocalDingTalk.start()
  process.env.KORVANE_DINGTALK_URL = dingTalk.url
  const { page, ask, quit } = await runProgram(folder).finally(() => delete process.env.KORVANE_DINGTALK_URL)
  try {
    const [{ wkpCode }] = await page.evaluate<[{ wkpCode: string }]>('workspaceSessionApi.list()')
    const robot = dingTalk.addRobot()
    const config = { clientId: robot.clientId, clientSecret: robot.clientSecret, allowedSenders: ['ann'] }
    const channel = { channelType: 'dingtalk', enabled: true, config }
    await page.evaluate(`workspaceSessionApi.upsertChannelConfig(...${JSON.stringify([wkpCode, channel])})`)
    const { id } = await ask('createLocalProductTaskSession', { wkpCode, sessionName: 'Bench' })
    const [byRobot = 0, byPage = 1, withHook = 0, withoutHook = 0] = await medians(
      () => robot.ask('ann', '在吗'),
      () => ask('sendMessage', id, '在吗'),
      // The turn's hook cannot be taken out of the program. This does the same work, and the next only the asking.
      () => ask('listConnectors', wkpCode),
      () => ask('getPendingPermissions', id),
    )
    const hook = Math.max(0, withHook - withoutHook)
    return [
      {
        name: 'turn with no connector installed, against one without their hook',
        value: byPage / (byPage - hook),
        limit: 1.05,
        unit: 'times',
      },
      {
        name: 'robot’s message to its reply, against the turn by aiApi',
        value: byRobot / byPage,
        limit: 1.2,
        unit: 'times',
      },
    ]
  } finally {
    await quit()
    dingTalk.close()
  }
}
