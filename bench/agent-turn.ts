import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { AgentBackend } from '../main/agent/backend/backend-types'
import type { AgentBed } from '../main/agent/testing/agent-bed'
import { type Measurement, median } from './measurement'

/** Every session has these. */
const SKILLS = join(import.meta.dirname, '../resources/bundled-skills')
const STARTS = 15
const DELTAS = 100
const FLOOD = 10_000
const FLOOD_STEPS = 100

/** What a user waits for in a turn, and what the rest of the application feels of it. */
export async function measureAgentTurn(): Promise<Measurement[]> {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  // Some of the modules ask for that folder as soon as they are loaded.
  const { openAgentBed } = await import('../main/agent/testing/agent-bed')
  const bed = await openAgentBed()
  try {
    const agent = await bed.createAgent('bench', { envOverrides: { KORVANE_BUILTIN_SKILLS_DIR: SKILLS } })
    return [await measureStart(bed, agent), await measureDelay(bed, agent), await measureHold(bed, agent)]
  } finally {
    await bed.close()
  }
}

/** From the user's message to its request, against a process that does nothing but send one. */
async function measureStart(bed: AgentBed, agent: AgentBackend): Promise<Measurement> {
  const arrival = async (start: () => Promise<unknown>): Promise<number> => {
    bed.model.reply('OK')
    const startedAt = performance.now()
    const ended = start()
    const { arrivedAt } = await bed.model.request(bed.model.requests.length + 1)
    await ended
    return arrivedAt - startedAt
  }
  const turns: number[] = []
  const bareProcesses: number[] = []
  for (let run = 0; run <= STARTS; run++) {
    bareProcesses.push(await arrival(() => sendOneRequest(bed.model.url)))
    turns.push(await arrival(() => readToEnd(agent)))
  }
  // The first run loads what later ones find loaded.
  const ratio = median(turns.slice(1)) / median(bareProcesses.slice(1))
  return { name: 'start of a turn, against a bare process', value: ratio, limit: 1.5, unit: 'times' }
}

async function sendOneRequest(url: string): Promise<void> {
  const body = JSON.stringify({ model: 'm', messages: [{ role: 'user', content: 'Hello' }] })
  const script = `fetch(${JSON.stringify(`${url}/v1/messages`)}, { method: 'POST', body: ${JSON.stringify(body)} })`
  await once(spawn(process.execPath, ['-e', script], { stdio: 'inherit' }), 'exit')
}

/** From the moment in which the model says a word to the moment in which the session hears it. */
async function measureDelay(bed: AgentBed, agent: AgentBackend): Promise<Measurement> {
  const releases: (() => void)[] = []
  const words = Array.from({ length: DELTAS }, (_, index) => [
    new Promise<void>(resolve => releases.push(resolve)),
    `word${index} `,
  ]).flat()
  bed.model.reply({ text: ['Start ', ...words] })
  const delays: number[] = []
  let releasedAt = 0
  for await (const event of agent.chat('Talk')) {
    if (event.type !== 'text_delta') continue
    if (releasedAt) delays.push(performance.now() - releasedAt)
    await pause(2)
    releasedAt = performance.now()
    releases.shift()?.()
  }
  return { name: 'delay of a text delta', value: median(delays), limit: 20, unit: 'ms' }
}

/** The longest time in which nothing else could happen while a long answer streams in. */
async function measureHold(bed: AgentBed, agent: AgentBackend): Promise<Measurement> {
  const step = Array.from({ length: FLOOD / FLOOD_STEPS }, (_, index) => `word${index} `)
  // In steps: the scripted model runs in this process as well, and would hold it by itself.
  // Each pause begins when the one before has ended, so that steps that are late don't fall together.
  const flood = () => {
    let paused: Promise<unknown> = Promise.resolve()
    return Array.from({ length: FLOOD_STEPS }).flatMap(() => {
      paused = paused.then(() => pause(4))
      return [paused, ...step]
    })
  }
  const holds: number[] = []
  for (let run = 0; run < 3; run++) {
    bed.model.reply(() => ({ text: flood() }))
    let longest = 0
    let lastSeen = performance.now()
    let isOver = false
    const look = () => {
      const now = performance.now()
      longest = Math.max(longest, now - lastSeen)
      lastSeen = now
      if (!isOver) setImmediate(look)
    }
    look()
    await readToEnd(agent)
    isOver = true
    holds.push(longest)
  }
  return { name: 'event loop held by 10,000 deltas', value: median(holds), limit: 12, unit: 'ms' }
}

async function readToEnd(agent: AgentBackend): Promise<void> {
  for await (const event of agent.chat('Hello')) if (event.type === 'complete') return
}
