/*
 * Checks how model, settings and environment shape the request body, and when the long context
 * window applies. The table covers single fields of the body; the last test covers the beta header
 * and the window sizes.
 */
import { expect, it } from 'vitest'
import { buildRequest, contextWindowOf, type RequestContent, type RequestSettings } from './request-body'

const LONG = { DRELLIS_INTERCEPTOR_ENABLE_1M_CONTEXT: '1' }
const messages = [{ role: 'user' as const, content: [{ type: 'text' as const, text: 'Hi' }] }]

// Each row holds a title, changes to the content, settings, environment and the expected part of
// the body. In the row with a thinking budget, 36,000 is the default limit of 32,000 plus the
// budget of 4,000.
it.each<[string, Partial<RequestContent>, RequestSettings, NodeJS.ProcessEnv, object]>([
  ['temperature 0 is a temperature', {}, { temperature: 0 }, {}, { temperature: 0 }],
  [
    'adaptive thinking',
    {},
    { thinking: { type: 'adaptive' }, effort: 'high' },
    {},
    { thinking: { type: 'adaptive' }, output_config: { effort: 'high' } },
  ],
  [
    'a thinking budget comes on top',
    {},
    { maxThinkingTokens: 4_000 },
    {},
    { thinking: { type: 'enabled', budget_tokens: 4_000 }, max_tokens: 36_000 },
  ],
  ['a budget of 0 means none', {}, { maxThinkingTokens: 0 }, {}, { thinking: { type: 'disabled' } }],
  ['the suffix of the long window is no part of the name', { model: 'm[1m]' }, {}, LONG, { model: 'm' }],
  [
    'the longer cache life',
    { system: 'S', isContinued: true },
    {},
    { DRELLIS_INTERCEPTOR_EXTENDED_PROMPT_CACHE: '1' },
    {
      system: [{ text: 'S', cache_control: { ttl: '1h' } }],
      messages: [{ content: [{ cache_control: { type: 'ephemeral', ttl: '1h' } }] }],
    },
  ],
])('%s', (_, content, settings, env, expected) => {
  // `toMatchObject` compares only the fields that a row names, so others may be present.
  expect(buildRequest({ model: 'm', messages, ...content }, settings, env).body).toMatchObject(expected)
})

it('asks for the long window only when model and switch say so', () => {
  const betas = (model: string, env: NodeJS.ProcessEnv) => buildRequest({ model, messages }, {}, env).betas.length
  // The suffix without the switch and the switch without the suffix both yield no beta.
  expect([betas('m[1m]', LONG), betas('m[1m]', {}), betas('m', LONG)]).toEqual([1, 0, 0])
  expect(contextWindowOf('claude-opus-4-7[1m]', LONG)).toBe(1_000_000)
  expect(contextWindowOf('house-model', LONG)).toBe(200_000)
  // Without the suffix the window stays capped at 200,000, even with the switch on.
  expect(contextWindowOf('claude-opus-4-7', LONG)).toBe(200_000)
})
