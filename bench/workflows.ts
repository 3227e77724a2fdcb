/*
 * Measures three costs of the main process: scanning stored schedules, planning over a large
 * catalog, and starting a turn for a partner with many apps. The first two run the services
 * directly in this process on a test database and take the median of repeated calls. The third
 * starts the whole program and compares two partners inside it, so its result is a ratio and not a
 * time. All three build their apps from the same manifest template.
 */
import { join } from 'node:path'
import { pushes } from '../common/ipc/channels/pushes'
import { WorkflowPlannerService } from '../main/workflows/planning/workflow-planner'
import { NodeCronScheduler } from '../main/workflows/schedules/cron-scheduler'
import { ScheduledTaskRepository } from '../main/workflows/schedules/scheduled-task-repository'
import { systemClock } from '../main/workflows/schedules/scheduler-timing'
import { manifestWith, openPartners } from '../main/workflows/testing'
import { AppDesk } from '../tests/app-desk'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { runProgram } from './running-program'

const ROUNDS = 9

/** What schedules and many apps cost the main process. */
export async function measureWorkflows(): Promise<Measurement[]> {
  // The array awaits its values one after another, so no measurement runs while another does.
  return [
    { name: 'a scan of 500 scheduled tasks', value: await scan(), limit: 30, unit: 'ms' },
    {
      name: 'planning over 200 apps, with a goal of 50,000 characters',
      value: await planning(),
      limit: 300,
      unit: 'ms',
    },
    {
      name: 'start of a turn with 40 apps, against none',
      value: await inTemporaryFolder(turnStart),
      limit: 1.2,
      unit: 'times',
    },
  ]
}

/**
 * Takes plain and asynchronous work alike, since awaiting a plain value is harmless. The first
 * round counts like the others.
 */
async function medianTime(work: () => unknown): Promise<number> {
  const times = []
  for (let round = 0; round < ROUNDS; round++) {
    const startedAt = performance.now()
    await work()
    times.push(performance.now() - startedAt)
  }
  return median(times)
}

/**
 * The place number makes each app's keywords, examples and URL pattern its own, while the input
 * 'url', the output 'items' and the keyword '价格' are common to all.
 */
const appManifest = (place: number, urlPatterns = [`shop${place}\\.example/item`]) =>
  manifestWith(
    { required: ['url'], optional: [`关键词${place}`, 'pages'], outputs: ['items', `价格${place}`] },
    {
      summary: `从第 ${place} 家商店的列表页采集名称、价格和库存，存成表格。`,
      whenToUse: [`用户想知道第 ${place} 家商店的价格`],
      triggerHints: { examples: [`采集商店${place}`], keywords: [`商品${place}`, '价格'], urlPatterns },
    },
  )

async function scan(): Promise<number> {
  const { database } = await openPartners()
  const tasks = new ScheduledTaskRepository(database)
  for (let place = 0; place < 500; place++) {
    // The first 100 tasks are due every minute, the other 400 once a week at spread times: place
    // 100 gives '40 4 * * 2', minute 40 of hour 4 on weekday 2.
    const cronExpr = place < 100 ? '* * * * *' : `${place % 60} ${place % 24} * * ${place % 7}`
    tasks.createScheduledTask({ wkpCode: 'W1', appCode: 'A', cronExpr, paramsJson: JSON.stringify(appManifest(place)) })
  }
  const now = Date.now()
  const never = () => () => {}
  // The clock stands still, so each round scans at the same instant however long the earlier
  // rounds took.
  const clock = { ...systemClock(), now: () => now }
  const scheduler = new NodeCronScheduler(tasks, { clock, power: { onResume: never, onSuspend: never } })
  scheduler.activate()
  const time = await medianTime(() => scheduler.scanDueTasks('bench'))
  scheduler.suspend()
  database.close()
  return time
}

/** Every app fits the goal and can feed every other, and the catalog is read anew each time. */
async function planning(): Promise<number> {
  // Passing undefined lets the default URL pattern apply; app0 alone gets the nested repetition.
  const manifests = Array.from({ length: 200 }, (_, place) => [
    `app${place}`,
    appManifest(place, place ? undefined : ['(a+)+$']),
  ])
  const { catalog, database } = await openPartners(Object.fromEntries(manifests))
  const words = Array.from({ length: 4_000 }, (_, place) => `商品${place} 价格`).join('，')
  // Padding to 49,999 characters and the final '!' make exactly 50,000. The long run of 'a' that
  // ends in another character is the costliest input for app0's pattern: a backtracking matcher
  // would try an exponential number of ways to split it.
  const goal = `${`${words} 然后 `.padEnd(49_999, 'a')}!`
  const planner = new WorkflowPlannerService(catalog)
  const time = await medianTime(async () => {
    // Inside the timed work, so reading the catalog again is part of each round.
    catalog.clearCache()
    const { steps } = await planner.planWithDisambiguation({
      wkpCode: 'W1',
      goal,
      planningLlm: { complete: async () => '{}' },
    })
    // A planner that gave up early would look fast; demanding two steps keeps such a round from
    // counting.
    if (steps.length !== 2) throw new Error('No chain was planned.')
  })
  database.close()
  return time
}

/** From the message to the model's first word, in turns for the two partners. */
async function turnStart(folder: string): Promise<number> {
  const program = await runProgram(folder, 2)
  try {
    const desk = new AppDesk(program.page, program.cloud.url, join(folder, 'user'))
    // The order matters from here on: the first code gets the 40 apps, the second none, and the
    // sessions and times below keep that order.
    const codes = (await desk.partners(2)).slice(0, 2).map(({ wkpCode }) => wkpCode)
    const appInstances = Array.from({ length: 40 }, (_, place) => ({
      wkpCode: codes[0],
      appCode: `app${place}`,
      appName: `商店${place}`,
      source: 0,
      manifest: JSON.stringify(appManifest(place)),
    }))
    await desk.invoke('workspace-cache:sync-app-instances', { appInstances })
    const sessions = await Promise.all(codes.map(wkpCode => program.ask('createLocalProductTaskSession', { wkpCode })))
    const ratios = []
    // Round 0 warms up both sessions and is dropped, which leaves 18 ratios from 19 rounds.
    for (let round = 0; round <= 2 * ROUNDS; round++) {
      const times: number[] = []
      // One turn after the other, so that the two partners do not compete for the same process.
      for (const { id } of sessions) times.push(await program.page.evaluate<number>(timeToFirstWord(id)))
      const [withApps = 0, without = 1] = times
      // Each ratio pairs two turns made right after each other, so a slow spell of the machine
      // weighs on both sides: 60 ms against 50 ms gives 1.2.
      if (round > 0) ratios.push(withApps / without)
    }
    const { workspace } = await desk.invoke('workspace-bridge:get-workspace-detail', { wkpCode: codes[0] })
    // Checked after the last round: had the apps vanished meanwhile, the ratio would have compared
    // two partners without any.
    if (workspace.appCount !== 40) throw new Error('The partner has lost its apps.')
    return median(ratios)
  } finally {
    await program.quit()
  }
}

/**
 * Source text for the page, where aiApi is a global. It listens before it sends, so an early word
 * is not missed, and ??= keeps the time of the first text_delta when more follow. Events of other
 * sessions are passed over.
 */
const timeToFirstWord = (sessionId: string) => `(async () => {
  let firstWordAt
  const stop = aiApi.on('${pushes.sessionEvent.channel}', (_target, event) => {
    if (event.sessionId === '${sessionId}' && event.type === 'text_delta') firstWordAt ??= performance.now()
  })
  const startedAt = performance.now()
  await aiApi.sendMessage('${sessionId}', '天气')
  stop()
  return firstWordAt - startedAt
})()`
