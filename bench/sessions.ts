/*
 * Measures three things about conversations: how long a streamed turn blocks the event loop, how
 * fast a long conversation opens and how fast a page of a long list is read. The services are the
 * program's own, opened by test helpers, with a scripted backend in place of a model. The
 * measurements run strictly in turn, as work of one would show up in the times of another.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { StoredMessage } from '../common/sessions/session-types'
import type { ScriptStep } from '../main/sessions/testing/scripted-backend'
import { type Measurement, median } from './measurement'

const DELTAS = 10_000
const TOOL_CALLS = 200
/**
 * 10,000 / 200 = 50 deltas before each tool call, so DELTAS must stay divisible by TOOL_CALLS.
 */
const DELTAS_A_CALL = DELTAS / TOOL_CALLS
/** 60,000 characters in all. */
const WORD = 'words '
const MESSAGES = 9_000
const SESSIONS = 10_000

/** What the user feels of long conversations and of many. */
export async function measureSessions(): Promise<Measurement[]> {
  // Set before the measurements import the session modules, so code that reads the variables while
  // loading sees them too. A folder that is already configured is kept.
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
  process.env.KORVANE_TRACE_OPERATIONS = '0'
  return [await measureTurn(), await measureOpening(), await measureList()]
}

/** The longest time in which nothing else could happen while a long turn is shown and stored. */
async function measureTurn(): Promise<Measurement> {
  const { openTurns } = await import('../main/sessions/testing/open-turns')
  const { ScriptedBackend } = await import('../main/sessions/testing/scripted-backend')
  const holds: number[] = []
  for (let run = 0; run < 3; run++) {
    const turns = openTurns(new ScriptedBackend([longTurn()]))
    // Begins after the services are open, so their start is not counted. The flush below is still
    // inside the watch, because storing belongs to the turn.
    const longest = watchEventLoop()
    await turns.services.turnRunner.sendMessage(turns.session.id, 'Go')
    await turns.services.quit.flushAllSessions()
    holds.push(longest())
    turns.close()
  }
  return { name: 'event loop held by a long turn of a session', value: median(holds), limit: 20, unit: 'ms' }
}

/**
 * Every call contributes 54 steps: a pause, 50 deltas, the tool's start, the completed text and
 * the result. That makes 10,800 for the turn.
 */
const longTurn = (): ScriptStep[] =>
  Array.from({ length: TOOL_CALLS }, (_, index): ScriptStep[] => {
    // One turnId ties the steps of a call together, and toolUseId joins a result to its start.
    const turnId = `msg_${index}`
    const toolUseId = `tool_${index}`
    return [
      // Real events come over a pipe, a few at a time.
      () => pause(1),
      ...Array.from({ length: DELTAS_A_CALL }, (): ScriptStep => ({ type: 'text_delta', text: WORD, turnId })),
      { type: 'tool_start', toolName: 'Read', toolUseId, input: { file_path: '/a' }, turnId },
      {
        type: 'text_complete',
        text: WORD.repeat(DELTAS_A_CALL),
        isIntermediate: index < TOOL_CALLS - 1,
        lane: index < TOOL_CALLS - 1 ? 'narration' : 'response',
        turnId,
      },
      { type: 'tool_result', toolName: 'Read', toolUseId, result: 'text', isError: false, turnId },
    ]
  }).flat()

/** From the click on a long conversation to its messages. */
async function measureOpening(): Promise<Measurement> {
  const { openSessions } = await import('../main/sessions/testing/open-sessions')
  const sessions = openSessions()
  // Even places are the user's, odd ones the assistant's. Each message has 300 characters, and
  // timestamps rise from 1 in the order of the list.
  const messages = Array.from({ length: MESSAGES }, (_, index): StoredMessage => {
    const type = index % 2 ? 'assistant' : 'user'
    return { id: `m${index}`, type, content: WORD.repeat(50), timestamp: index + 1 }
  })
  const times: number[] = []
  for (let run = 0; run < 3; run++) {
    // The prefix keeps message ids distinct between the three stored conversations, such as "0-m5"
    // and "1-m5". Storing happens before the clock starts, and a new conversation each time means
    // none is opened twice.
    const id = sessions.storeSession({
      messages: messages.map(message => ({ ...message, id: `${run}-${message.id}` })),
    })
    const startedAt = performance.now()
    await sessions.services.conversations.getSession(id)
    times.push(performance.now() - startedAt)
  }
  sessions.close()
  return { name: 'opening a conversation of 9,000 messages', value: median(times), limit: 300, unit: 'ms' }
}

async function measureList(): Promise<Measurement> {
  const { openSessions } = await import('../main/sessions/testing/open-sessions')
  const sessions = openSessions()
  // Later sessions are more recently used, so the newest 200 are s9999 down to s9800.
  for (let index = 0; index < SESSIONS; index++) sessions.storeSession({ id: `s${index}`, lastUsedAt: index + 1 })
  const times = Array.from({ length: 5 }, () => {
    const startedAt = performance.now()
    sessions.services.registry.getSessionsPage(sessions.workspace.id, { limit: 200 })
    return performance.now() - startedAt
  })
  sessions.close()
  return { name: 'the newest 200 of 10,000 sessions', value: median(times), limit: 20, unit: 'ms' }
}

/** Gives a function that ends the watch and tells the longest time in which nothing else could happen. */
function watchEventLoop(): () => number {
  // A look is queued with setImmediate for each round of the loop, and whatever blocks the loop
  // widens the gap to the next look. Looks at 0, 3 and 21 ms give 18.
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
  // A look that is already queued still runs once, but queues no other.
  return () => {
    isOver = true
    return longest
  }
}
