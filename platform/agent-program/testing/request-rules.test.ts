/*
 * Sends faulty requests to a scripted server and expects each to be refused with a text that names
 * the broken rule. A row holds a piece of that text, which also names the test, and the fields
 * that replace those of a plain request.
 */
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { startScriptedMessagesServer } from './scripted-messages-server'

const user = (...content: object[]) => ({ role: 'user', content })
const assistant = (...content: object[]) => ({ role: 'assistant', content })
const text = (text: string) => ({ type: 'text', text })
const hi = user(text('Hi'))
/**
 * `call` and `result` share the id `a`, so leaving one out or moving it breaks the pair.
 */
const call = { type: 'tool_use', id: 'a', name: 'Read', input: {} }
const result = { type: 'tool_result', tool_use_id: 'a', content: 'Done' }
const thinking = { type: 'thinking', thinking: 'Hm', signature: 's' }
const tool = (name: string, properties = {}) => ({ name, input_schema: { type: 'object', properties } })
const picture = (bytes: Buffer) => ({ type: 'image', source: { type: 'base64', data: bytes.toString('base64') } })
/**
 * One pixel over the limit for a single picture. Repeated 21 times it falls under the stricter
 * limit for many pictures, whose text differs.
 */
const wide = await sharp({ create: { width: 8_001, height: 1, channels: 3, background: 'red' } })
  .png()
  .toBuffer()

// Several rows stand right at a limit. Five cache marks are one too many, and a thinking budget of
// 2,000 equals `max_tokens`, which is already refused. The system text of 32 MiB fills the whole
// allowance, and the JSON around it goes beyond. The sliced emoji leaves half of a surrogate pair.
// In the first row the result is there, but behind a text.
it.each<[string, object]>([
  ['without `tool_result`', { messages: [hi, assistant(call), user(text('First'), result)] }],
  ['unexpected `tool_use_id`', { messages: [user(result)] }],
  ['must be non-empty', { messages: [user(text(''))] }],
  ['non-empty content', { messages: [user()] }],
  ['cannot be empty', { messages: [hi, assistant(call), user({ ...result, content: '', is_error: true })] }],
  ['final block', { messages: [hi, assistant(thinking), hi] }],
  ['web_search_tool_result', { messages: [hi, assistant(text('So'), { ...call, type: 'server_tool_use' }), hi] }],
  ['trailing whitespace', { messages: [hi, assistant(text('So '))] }],
  ['signature', { messages: [hi, assistant({ ...thinking, signature: '' }, text('So')), hi] }],
  ['surrogate', { system: '😀'.slice(0, 1) }],
  ['Found 5', { system: Array(5).fill({ ...text('S'), cache_control: { type: 'ephemeral' } }) }],
  ['custom.name', { tools: [tool('查询')] }],
  ['tool_use.name', { messages: [hi, assistant({ ...call, name: 'functions.Read:0' }), user(result)] }],
  ['Property keys', { tools: [tool('find', { where: { properties: { $filter: {} } } })] }],
  ['unique', { tools: [tool('find'), tool('find')] }],
  ['budget_tokens', { thinking: { type: 'enabled', budget_tokens: 2_000 } }],
  ['adaptive', { model: 'claude-sonnet-4-5-20250929', thinking: { type: 'adaptive' } }],
  ['8000 pixels', { messages: [user(picture(wide))] }],
  ['many-image', { messages: [user(...Array(21).fill(picture(wide)))] }],
  ['maximum size', { system: 'x'.repeat(32 * 1024 * 1024) }],
])('refuses as the public API does: %s', async (reason, fields) => {
  const server = await startScriptedMessagesServer('Taken.')
  // The row's fields come last and win; the others keep these values.
  const body = JSON.stringify({ model: 'm', max_tokens: 2_000, messages: [hi], ...fields })
  const { status } = await fetch(`${server.url}/v1/messages`, { method: 'POST', body })
  await server.close()
  expect(status).toBe(reason === 'maximum size' ? 413 : 400)
  // Exactly one entry: the first fault is reported and nothing else.
  expect(server.refusals).toEqual([expect.stringContaining(reason)])
})
