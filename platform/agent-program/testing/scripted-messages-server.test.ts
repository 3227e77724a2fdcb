/*
 * Drives the scripted Messages API server over real HTTP with `fetch` and checks what a client
 * receives and which requests the server keeps. Each test puts its own server into the shared
 * `server` variable, where `send` finds the address and the hook closes it afterwards. The order
 * of the sends matters, because a reply leaves the script once a request has taken it.
 */
import { EventSourceParserStream } from 'eventsource-parser/stream'
import { afterEach, expect, it } from 'vitest'
import type { ApiResponse, ApiStreamEvent } from '../../agent-sdk/messages-api'
import { type ScriptedMessagesServer, startScriptedMessagesServer } from './scripted-messages-server'

let server: ScriptedMessagesServer
afterEach(() => server.close())

const send = (content: string, more: object = {}) =>
  fetch(`${server.url}/v1/messages`, {
    method: 'POST',
    body: JSON.stringify({ model: 'm', messages: [{ role: 'user', content }], ...more }),
  })

const bodyOf = async (response: Response) => (await response.json()) as ApiResponse & { error: { type: string } }

/**
 * Fills an array the caller owns instead of returning one, so the events read before a broken
 * connection remain after the rejection.
 */
async function readStream(response: Response, into: ApiStreamEvent[]): Promise<void> {
  const events = response.body?.pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream())
  for await (const event of events ?? []) into.push(JSON.parse(event.data))
}

it('plays its script, streaming and not, and keeps the requests', async () => {
  const answer = {
    thinking: 'Hm.',
    text: 'Let me look.',
    tools: [{ id: 'toolu_1', name: 'Read', input: { file_path: '/a' } }],
  }
  // Replies go to the first entry that accepts the request, not strictly by position: "three" has
  // no tools, so it skips the conditional reply and takes the function; "four" then gets the
  // skipped one.
  server = await startScriptedMessagesServer(
    answer,
    answer,
    { when: request => request.toolNames.length > 0, json: { title: 'T' } },
    request => `You said: ${request.lastText}`,
    { status: 529, error: 'Overloaded' },
  )
  const whole = await bodyOf(await send('one'))
  expect(whole).toMatchObject({
    stop_reason: 'tool_use',
    content: [{ type: 'thinking', thinking: 'Hm.' }, { type: 'text', text: 'Let me look.' }, { type: 'tool_use' }],
  })

  const events: ApiStreamEvent[] = []
  await readStream(await send('two', { stream: true }), events)
  const streamed = { text: '', json: '' }
  // Pieces must join without loss: the 18 characters of tool input arrive as `{"file_pa` and
  // `th":"/a"}`.
  for (const event of events) {
    if (event.type !== 'content_block_delta') continue
    if (event.delta.type === 'text_delta') streamed.text += event.delta.text
    if (event.delta.type === 'input_json_delta') streamed.json += event.delta.partial_json
  }
  expect(streamed).toEqual({ text: 'Let me look.', json: '{"file_path":"/a"}' })
  // The last event is `message_stop`, so the stop reason sits one before it.
  expect(events.at(-2)).toMatchObject({ type: 'message_delta', delta: { stop_reason: 'tool_use' } })

  expect((await bodyOf(await send('three'))).content).toEqual([{ type: 'text', text: 'You said: three' }])
  const forced = { tools: [{ name: 'answer' }], tool_choice: { type: 'tool', name: 'answer' } }
  expect((await bodyOf(await send('four', forced))).content[0]).toMatchObject({
    name: 'answer',
    input: { title: 'T' },
  })
  const overloaded = await send('five')
  expect([overloaded.status, (await bodyOf(overloaded)).error.type]).toEqual([529, 'overloaded_error'])
  // The script is used up by now; the request is refused but still recorded.
  expect((await send('six')).status).toBe(400)
  expect(server.requests.map(request => request.lastText)).toEqual(['one', 'two', 'three', 'four', 'five', 'six'])
})

it('breaks off where the script says, after everything before has arrived', async () => {
  let goOn = () => {}
  const gate = new Promise<void>(resolve => {
    goOn = resolve
  })
  server = await startScriptedMessagesServer({ text: ['half ', gate, 'an answer'], cut: true }, { cut: true })
  const events: ApiStreamEvent[] = []
  // `send` resolves once the headers are there, while the gate holds just the body. A gate before
  // the headers would block this line forever, as `goOn` comes after it.
  const reading = readStream(await send('one', { stream: true }), events)
  goOn()
  await expect(reading).rejects.toThrow()
  // A cut answer leaves out `content_block_stop`, so the last delta is the final event.
  expect(events.at(-1)).toMatchObject({ type: 'content_block_delta', delta: { text: 'an answer' } })
  // With no content to send, the connection breaks before any headers, so `fetch` itself rejects.
  await expect(send('two')).rejects.toThrow()
})
