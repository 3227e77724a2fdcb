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
const FLOODS = 5

/** What a user waits for in a turn, and what the rest of the application feels of it. */
export async function measureAgentTurn(): Promise<Measurement[]> {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  // Some of the modules ask for that folder as soon as they are loaded.
  const { openAgentBed } = await import('../main/agent/testing/agent-bed')
  const bed = await openAgentBed()
  try {
    const agent = await bed.createAgent('bench', { envOverrides: { KORVANE_BUILTIN_SKILLS_DIR: SKILLS } })
    return [await measureStart(bed, agent), await measureDelay(bed, agent), ...(await measureHolds(bed, agent))]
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

/** The longest time in which nothing else could happen, while the agent program starts and while a long answer streams in. */
async function measureHolds(bed: AgentBed, agent: AgentBackend): Promise<Measurement[]> {
  const body = floodOfDeltas()
  const starts: number[] = []
  const streams: number[] = []
  for (let run = 0; run < FLOODS; run++) {
    // Between the request and the first word, the scripted model writes its answer.
    const longest = { start: 0, model: 0, stream: 0 }
    let phase: keyof typeof longest = 'start'
    bed.model.reply(() => {
      phase = 'model'
      return { raw: { body } }
    })
    let lastSeen = performance.now()
    let isOver = false
    const look = () => {
      const now = performance.now()
      longest[phase] = Math.max(longest[phase], now - lastSeen)
      lastSeen = now
      if (!isOver) setImmediate(look)
    }
    look()
    let deltas = 0
    for await (const event of agent.chat('Hello')) if (event.type === 'text_delta' && ++deltas === 1) phase = 'stream'
    if (deltas !== FLOOD) throw new Error(`${deltas} of ${FLOOD} deltas arrived`)
    isOver = true
    look()
    starts.push(longest.start)
    streams.push(longest.stream)
  }
  return [
    { name: 'event loop held by the start of a turn', value: median(starts), limit: 12, unit: 'ms' },
    { name: 'event loop held by 10,000 deltas', value: median(streams), limit: 12, unit: 'ms' },
  ]
}

/** Written beforehand: the scripted model runs in this process as well, and would hold it by itself. */
function floodOfDeltas(): string {
  const message = { role: 'assistant', content: [], usage: { input_tokens: 1, output_tokens: 1 } }
  const events = [
    { type: 'message_start', message },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    ...Array.from({ length: FLOOD }, (_, number) => ({
      type: 'content_block_delta',
      index: 0,
      delta: { type: 'text_delta', text: `word${number} ` },
    })),
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage: { output_tokens: FLOOD } },
    { type: 'message_stop' },
  ]
  return events.map(event => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join('')
}

async function readToEnd(agent: AgentBackend): Promise<void> {
  for await (const event of agent.chat('Hello')) if (event.type === 'complete') return
}
