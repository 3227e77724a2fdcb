import { expect, it } from 'vitest'
import { ToolServer } from '../../../platform/agent-sdk'
import { buildCallLlmRequest, createLLMTool, type QueryLlm } from './call-llm-tool'
import type { CallLlmRequest } from './session-tool-callbacks'

const schema = { type: 'object' as const, properties: { a: { $ref: '#/$defs/a' } }, $defs: { a: { type: 'string' } } }

async function call(input: Record<string, unknown>, queryLlm?: QueryLlm) {
  const definition = createLLMTool({ sessionId: 's1', getQueryFn: () => queryLlm })
  const server = new ToolServer({ name: 'session', version: '1' }, [definition])
  const { content, isError = false } = await server.callTool('call_llm', input, new AbortController().signal)
  const [block] = content
  return { text: block?.type === 'text' ? block.text : '', isError }
}

it('hands the request on as the model wrote it', async () => {
  const requests: CallLlmRequest[] = []
  const queryLlm: QueryLlm = async request => {
    requests.push(request)
    return { text: requests.length === 1 ? 'done' : '' }
  }
  expect(await call({ prompt: ' sum up ', temperature: 0, outputSchema: schema }, queryLlm)).toEqual({
    text: 'done',
    isError: false,
  })
  expect(requests).toEqual([{ prompt: ' sum up ', temperature: 0, outputSchema: schema }])
  expect(await call({ prompt: 'x', outputFormat: 'validation' }, queryLlm)).toEqual({
    text: '(Model returned empty response)',
    isError: false,
  })
  expect(requests[1]?.outputSchema?.required).toEqual(['valid', 'errors', 'warnings'])
})

it.each([
  { input: { prompt: '   ' }, text: 'Error: Prompt is required and cannot be empty.' },
  {
    input: { prompt: 'x', outputFormat: 'summary', outputSchema: schema },
    text: 'Error: Cannot use both outputFormat and outputSchema.',
  },
  { input: { prompt: 'x', maxTokens: 64_001 }, text: 'Input validation error' },
  { input: { prompt: 'x' }, text: 'Error: call_llm failed: refused' },
])('answers $input with "$text"', async ({ input, text }) => {
  const result = await call(input, () => Promise.reject(new Error('refused')))
  expect(result).toEqual({ text: expect.stringContaining(text), isError: true })
})

it('asks to sign in when the session has no model', async () => {
  expect((await call({ prompt: 'x' })).text).toContain('Sign in with your AI provider to use this tool.')
})

it('explains the wanted form in words to backends that answer themselves', () => {
  const request = buildCallLlmRequest({
    prompt: 'x',
    systemPrompt: 'Be brief.',
    outputFormat: 'summary',
    outputSchema: schema,
  })
  expect(request.outputSchema).toEqual(schema)
  expect(request.systemPrompt).toMatch(
    /^Be brief\.\n\nYou MUST respond with valid JSON matching this schema:\n\{\n {2}"type"/,
  )
  expect(() => buildCallLlmRequest({ prompt: ' ' })).toThrow('Prompt is required and cannot be empty.')
})
