/*
 * Feeds hand-built agent program messages to the Claude adapter and checks the events that come
 * out, their order included. Small builders make one message each, `adapt` sends them through one
 * adapter, and `brief` shortens the events to strings so that a whole sequence can be compared at
 * once. The adapter keeps state between messages, so the order within a test matters, and a second
 * `adapt` call carries on in the same turn unless `startTurn` is called.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { failureOf } from '../../../common/sessions/typed-error'
import type { ResponseBlock, StopReason } from '../../../platform/agent-sdk/messages-api'
import type { SdkMessage, SdkResultMessage, SdkToolResultBlock } from '../../../platform/agent-sdk/types'
import type { AgentEvent } from './agent-event'
import { ClaudeEventAdapter } from './claude-event-adapter'

const ids = { session_id: 's1', uuid: 'u1' }
/**
 * Input, cache reads and cache creation add up to 10 + 100 + 5 = 115, the input count expected
 * below.
 */
const USAGE = { input_tokens: 10, output_tokens: 3, cache_read_input_tokens: 100, cache_creation_input_tokens: 5 }

/**
 * A `parent` of null stands for the main conversation; an id marks a message from inside that
 * subagent.
 */
const assistant = (content: ResponseBlock[], parent: string | null = null): SdkMessage => ({
  ...ids,
  type: 'assistant',
  message: { id: 'msg_1', content, usage: USAGE },
  parent_tool_use_id: parent,
})
/**
 * The stop reason comes in a message of its own after the text, and decides whether that text was
 * narration or the answer.
 */
const stopped = (stop_reason: StopReason): SdkMessage => ({
  ...ids,
  type: 'stream_event',
  event: { type: 'message_delta', delta: { stop_reason }, usage: {} },
  parent_tool_use_id: null,
})
const blockStart = (content_block: ResponseBlock): SdkMessage => ({
  ...ids,
  type: 'stream_event',
  event: { type: 'content_block_start', index: 0, content_block },
  parent_tool_use_id: null,
})
const thinkingDelta = (thinking: string): SdkMessage => ({
  ...ids,
  type: 'stream_event',
  event: { type: 'content_block_delta', index: 0, delta: { type: 'thinking_delta', thinking } },
  parent_tool_use_id: null,
})
const textDelta = (text: string): SdkMessage => ({
  ...ids,
  type: 'stream_event',
  event: { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } },
  parent_tool_use_id: null,
})
/**
 * Ends a turn successfully unless `fields` says otherwise.
 */
const result = (fields: Partial<SdkResultMessage> = {}): SdkMessage => ({
  ...ids,
  type: 'result',
  subtype: 'success',
  is_error: false,
  usage: USAGE,
  ...fields,
})
const toolResults = (...blocks: Omit<SdkToolResultBlock, 'type'>[]): SdkMessage => ({
  ...ids,
  type: 'user',
  message: { role: 'user', content: blocks.map(block => ({ type: 'tool_result', ...block })) },
  parent_tool_use_id: null,
})
const text = (value: string): ResponseBlock => ({ type: 'text', text: value })
const toolUse = (id: string, name: string, input: Record<string, unknown> = {}): ResponseBlock => ({
  type: 'tool_use',
  id,
  name,
  input,
})

let adapter: ClaudeEventAdapter

beforeEach(() => {
  // Keeps whatever is written to stderr during a test out of the test output.
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  adapter = new ClaudeEventAdapter()
  // A new adapter with a started turn for each test, so no held text, calls or context window leak
  // from one to the next.
  adapter.startTurn()
})
afterEach(() => vi.restoreAllMocks())

function adapt(...messages: SdkMessage[]): AgentEvent[] {
  const events: AgentEvent[] = []
  for (const message of messages) events.push(...adapter.adapt(message))
  return events
}

/** Each event in a few words. */
const brief = (events: AgentEvent[]): string[] =>
  events.map(event => {
    switch (event.type) {
      case 'text_complete':
        return `${event.lane}: ${event.text}`
      case 'thinking_complete':
        return `thinking: ${event.redacted ? '(withheld)' : event.text}`
      case 'tool_start':
        return `start ${event.toolUseId} of ${event.parentToolUseId ?? 'main'}`
      case 'error':
        return `error: ${event.message}`
      case 'typed_error':
        return `typed: ${event.error.title}`
      // Events whose details don't matter to the sequence appear by their type alone.
      default:
        return event.type
    }
  })

describe('the text of a response', () => {
  // The result repeats the text of the response in both cases. After `tool_use` the text was only
  // narration, so the result's copy still comes out as the answer; after `end_turn` the answer has
  // been shown and must not appear twice.
  it.each<{ response: string; stop: StopReason; events: string[] }>([
    { response: 'Let me look.', stop: 'tool_use', events: ['narration: Let me look.', 'response: Let me look.'] },
    { response: 'Here it is.', stop: 'end_turn', events: ['response: Here it is.'] },
  ])('"$response" with the stop reason $stop', async ({ response, stop, events }) => {
    const seen = adapt(assistant([text(response)]), stopped(stop), result({ result: response }))
    expect(brief(seen)).toEqual(['usage_update', ...events, 'complete'])
  })

  it('is kept when the messages end early', async () => {
    adapt(assistant([text('Half an answer')]))
    expect(adapter.flushPending()).toMatchObject({ type: 'text_complete', text: 'Half an answer', lane: 'response' })
    // The first call has emptied the held text, so a second one must not repeat it.
    expect(adapter.flushPending()).toBeNull()
  })

  it('is taken back when the response starts over and has none', () => {
    const message = { id: 'msg_1', type: 'message', role: 'assistant', model: 'm', content: [] } as const
    const event = {
      type: 'message_start',
      message: { ...message, stop_reason: null, stop_sequence: null, usage: USAGE },
    }
    const start = (more = {}) =>
      adapt({ ...ids, type: 'stream_event', event: { ...event, ...more }, parent_tool_use_id: null } as SdkMessage)
    // The first start sets the current id to `msg_1`. The next start with the same id is therefore
    // recognized as the same response beginning again.
    start()
    adapt(textDelta('Hm'))
    // Starting over is not announced at once, as the old text stays until something replaces it.
    expect(start()).toEqual([])
    // The new attempt brings reasoning but no text, so an empty delta marked `startsOver`
    // withdraws the "Hm" streamed earlier.
    const [, taken] = adapt(assistant([{ type: 'thinking', thinking: 'Hm' }])).slice(-2)
    expect(taken).toMatchObject({ type: 'text_delta', text: '', startsOver: true })
    // It may break off before anything else comes.
    expect(start({ wasReasoning: true })).toMatchObject([taken])
    adapt(thinkingDelta('Hm'))
    // The reasoning held from the broken attempt is dropped when the first new piece arrives,
    // which is why the flush gives "Hm again" without the old "Hm" before it.
    start()
    adapt(thinkingDelta('Hm again'))
    expect(adapter.flushPending()).toMatchObject({ text: 'Hm again' })
  })
})

// The complete block "ab" replaces the piece "a" gathered before it, so the result has nothing
// left to report. Without a block, the pieces "a" and "b" are joined and come out just before
// `complete`.
it('reports reasoning once, from its block or else from its pieces', async () => {
  const withBlocks = adapt(
    thinkingDelta('a'),
    assistant([
      { type: 'thinking', thinking: 'ab' },
      { type: 'redacted_thinking', data: 'x' },
    ]),
    result(),
  )
  expect(brief(withBlocks)).toEqual([
    'thinking_delta',
    'usage_update',
    'thinking: ab',
    'thinking: (withheld)',
    'complete',
  ])
  expect(brief(adapt(thinkingDelta('a'), thinkingDelta('b'), result()))).toEqual([
    'thinking_delta',
    'thinking_delta',
    'thinking: ab',
    'complete',
  ])
})

it("counts the main conversation's context, whose size the first turn learns at its end", async () => {
  const first = adapt(
    assistant([text('Hi')]),
    stopped('end_turn'),
    result({
      usage: { input_tokens: 999, output_tokens: 7 },
      cost_usd: 0.5,
      model_usage: { m: { context_window: 200 } },
    }),
  )
  // The size of the context window comes only with a result, so it is still unknown during the
  // first turn.
  expect(first[0]).toEqual({ type: 'usage_update', usage: { inputTokens: 115, contextWindow: undefined } })
  // Input counts stay those of the last main response, 115 and not the 999 of the result, while
  // the output count and the cost are taken from the result.
  expect(first.at(-1)).toEqual({
    type: 'complete',
    usage: {
      inputTokens: 115,
      cacheReadTokens: 100,
      cacheCreationTokens: 5,
      outputTokens: 7,
      costUsd: 0.5,
      contextWindow: 200,
    },
  })
  adapter.startTurn()
  // A subagent has a context of its own, so its usage gives no update.
  expect(adapt(assistant([], 'task_1'))).toEqual([])
  // The window size learned in the first turn has survived `startTurn`.
  expect(adapt(assistant([]))).toMatchObject([{ usage: { contextWindow: 200 } }])
})

it.each<{ fields: Partial<SdkResultMessage>; events: string[] }>([
  { fields: { result: 'Unseen answer' }, events: ['response: Unseen answer', 'complete'] },
  {
    fields: { subtype: 'error_during_execution', is_error: true, failure: failureOf('rate_limited') },
    events: ['typed: 请求太多', 'complete'],
  },
])('the result $fields ends the turn with $events', async ({ fields, events }) => {
  expect(brief(adapt(result(fields)))).toEqual(events)
})

it('shows what has come of an answer before it tells why there is no more', async () => {
  const cut = result({ is_error: true, result: 'Half an ans', failure: failureOf('answer_too_long') })
  // There is no stop reason before the failing result, so the text is still held and has to come
  // out ahead of the error. The copy in the result adds nothing.
  const events = adapt(assistant([text('Half an ans')]), cut)
  expect(brief(events)).toEqual(['usage_update', 'response: Half an ans', 'typed: 回答过长', 'complete'])
})

describe('a tool call', () => {
  // The same call is reported three times but starts only twice: first with empty input, then with
  // the real one. The third report has no new input and is ignored.
  it('starts without its input, then brings it, and ends with what was started in the background', async () => {
    const input = { command: 'npm start', description: 'Start the server', _displayName: 'Server' }
    const events = adapt(
      blockStart(toolUse('t1', 'Bash')),
      assistant([toolUse('t1', 'Bash', input)]),
      assistant([toolUse('t1', 'Bash')]),
      toolResults({ tool_use_id: 't1', content: 'shell_id: sh-1' }, { tool_use_id: 'other', content: 'Error: no' }),
    )
    // Usage updates are left out because each of the assistant messages brings one.
    expect(events.filter(({ type }) => type !== 'usage_update')).toMatchObject([
      { type: 'tool_start', toolUseId: 't1', input: {} },
      {
        type: 'tool_start',
        toolUseId: 't1',
        input: { command: 'npm start', description: 'Start the server' },
        intent: 'Start the server',
        displayName: 'Server',
      },
      { type: 'tool_result', toolUseId: 't1', toolName: 'Bash', input, isError: false },
      { type: 'shell_backgrounded', shellId: 'sh-1', command: 'npm start', intent: 'Start the server' },
      { type: 'tool_result', toolUseId: 'other', toolName: undefined, isError: true },
    ])
  })

  it('belongs to the only running subagent, unless it was called beside it', async () => {
    // `beside` comes in the same response as the subagent's call, so it belongs to the main
    // conversation. A call in a later response is put under `task` while that runs, unless the
    // message names a parent itself.
    const together = [toolUse('task', 'Task'), toolUse('beside', 'Read')]
    const events = adapt(
      ...together.map(blockStart),
      assistant(together),
      assistant([toolUse('inside', 'Read')]),
      assistant([toolUse('named', 'Read')], 'elsewhere'),
      toolResults({ tool_use_id: 'task', content: 'done' }),
      assistant([toolUse('after', 'Read')]),
    )
    expect(brief(events).filter(item => item.startsWith('start'))).toEqual([
      'start task of main',
      'start beside of main',
      'start inside of task',
      'start named of elsewhere',
      'start after of main',
    ])
  })

  // An agent id in the output counts only if the call asked to run in the background, and a shell
  // counts as killed even if the kill reports an error.
  it.each<{ tool: ResponseBlock; content: string; is_error?: boolean; event: object | undefined }>([
    {
      tool: toolUse('t', 'Task', { run_in_background: true }),
      content: 'agentId: a_1',
      event: { type: 'task_backgrounded', taskId: 'a_1' },
    },
    { tool: toolUse('t', 'Task', { prompt: 'x' }), content: 'agentId: a_1', event: undefined },
    {
      tool: toolUse('t', 'Bash', { command: 'x' }),
      content: '{"backgroundTaskId": "b1"}',
      event: { type: 'shell_backgrounded', shellId: 'b1' },
    },
    {
      tool: toolUse('t', 'KillShell', { shell_id: 'sh-1' }),
      content: 'gone',
      is_error: true,
      event: { type: 'shell_killed', shellId: 'sh-1' },
    },
  ])('$tool with the result $content is followed by $event', async ({ tool, content, is_error, event }) => {
    adapt(assistant([tool]))
    // The first event is the tool result itself; the one after it, if there is one, tells about
    // the background work.
    const [, background] = adapt(toolResults({ tool_use_id: 't', content, is_error }))
    if (event) expect(background).toMatchObject(event)
    else expect(background).toBeUndefined()
  })

  it('shows itself by its progress when its start was missed', async () => {
    const progress: SdkMessage = {
      ...ids,
      type: 'tool_progress',
      tool_use_id: 't9',
      tool_name: 'Read',
      parent_tool_use_id: null,
      elapsed_seconds: 5,
    }
    // Only the first report adds the missing start, after its own progress event; by the second
    // the call is known.
    expect(brief(adapt(progress, progress))).toEqual(['task_progress', 'start t9 of main', 'task_progress'])
  })
})
