import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import { type ToolDefinition, tool } from '../../../platform/agent-sdk'
import type { CallLlmRequest } from './session-tool-callbacks'

type JsonSchema = Record<string, unknown>

const text = (description?: string): JsonSchema => ({ type: 'string', ...(description && { description }) })
const number = (description: string): JsonSchema => ({ type: 'number', description })
const texts = (description?: string): JsonSchema => ({
  type: 'array',
  items: { type: 'string' },
  ...(description && { description }),
})
const record = (properties: Record<string, JsonSchema>, required = Object.keys(properties)): JsonSchema => ({
  type: 'object',
  properties,
  required,
})

const OUTPUT_FORMATS = {
  summary: record(
    {
      summary: text('Concise summary'),
      key_points: texts('Main points'),
      word_count: number('Approximate word count of source'),
    },
    ['summary', 'key_points'],
  ),
  classification: record({
    category: text('Primary category'),
    confidence: number('Confidence 0-1'),
    reasoning: text('Why this classification'),
  }),
  extraction: record({
    items: { type: 'array', items: { type: 'object' }, description: 'Extracted items' },
    count: number('Number of items found'),
  }),
  analysis: record(
    {
      findings: texts('Key findings'),
      issues: texts('Problems found'),
      recommendations: texts('Suggested actions'),
    },
    ['findings'],
  ),
  comparison: record({
    similarities: texts(),
    differences: texts(),
    verdict: text('Overall comparison result'),
  }),
  validation: record({
    valid: { type: 'boolean', description: 'Whether input is valid' },
    errors: texts('Validation errors'),
    warnings: texts('Warnings'),
  }),
}

const outputSchema = z
  .looseObject({
    type: z.literal('object'),
    properties: z.record(z.string(), z.unknown()),
    required: z.array(z.string()).optional(),
  })
  .describe('JSON Schema for structured output')

const callLlmInput = z.object({
  prompt: z.string().min(1, 'Prompt cannot be empty').describe('Instructions for the LLM'),
  systemPrompt: z.string().optional().describe('Optional system prompt'),
  maxTokens: z.int().min(1).max(64_000).optional().describe('Max output tokens (1-64000). Defaults to 4096'),
  temperature: z.number().min(0).max(1).optional().describe('Sampling temperature 0-1'),
  outputFormat: z
    .enum(['summary', 'classification', 'extraction', 'analysis', 'comparison', 'validation'])
    .optional()
    .describe('Predefined output format'),
  outputSchema: outputSchema.optional().describe('Custom JSON Schema for structured output'),
})

export type CallLlmInput = z.infer<typeof callLlmInput>
export type QueryLlm = (request: CallLlmRequest) => Promise<{ text: string }>

const DESCRIPTION = `Invoke a secondary LLM for focused subtasks. Use for:
- Focused processing: summarize, classify, extract, or analyze without adding noise to the main context
- Structured output: JSON schema compliance via native backend support
- Parallel processing: call multiple times in one message - all run simultaneously
- Context isolation: process content without polluting main context

The secondary call always uses the current agent model. Model selection is not configurable here.
Put the focused text or structured data directly in the prompt. Files must be handled through FileResourceRef and Skill/Runtime tools first; this tool never reads paths or file bytes.`

const PROMPT_REQUIRED = 'Prompt is required and cannot be empty.'

const TWO_FORMATS = `Cannot use both outputFormat and outputSchema.

Options:
1. Use outputFormat for predefined schemas (summary, classification, etc.)
2. Use outputSchema for custom JSON Schema`

const NOT_SIGNED_IN = `No authentication configured for call_llm.

Sign in with your AI provider to use this tool.`

/** Lets the agent hand a piece of thinking to a second call of its own model. */
export function createLLMTool(session: {
  sessionId: string
  /** Asked at each call, since the session's backend can change. */
  getQueryFn: () => QueryLlm | undefined
}): ToolDefinition {
  const run = async (input: CallLlmInput): Promise<CallToolResult> => {
    if (!input.prompt.trim()) return failure(PROMPT_REQUIRED)
    if (input.outputFormat && input.outputSchema) return failure(TWO_FORMATS)
    const queryLlm = session.getQueryFn()
    if (!queryLlm) return failure(NOT_SIGNED_IN)
    try {
      const answer = await queryLlm(requestOf(input))
      return { content: [{ type: 'text', text: answer.text || '(Model returned empty response)' }] }
    } catch (error) {
      return failure(`call_llm failed: ${errorText(error)}`)
    }
  }
  return tool('call_llm', DESCRIPTION, callLlmInput, run, { annotations: { readOnlyHint: true } })
}

/** For backends that answer the call themselves. Their model learns the wanted form from the system prompt. */
export function buildCallLlmRequest(input: CallLlmInput): CallLlmRequest {
  if (!input.prompt.trim()) throw new Error(PROMPT_REQUIRED)
  const request = requestOf(input)
  if (!request.outputSchema) return request
  const instruction = `You MUST respond with valid JSON matching this schema:
${JSON.stringify(request.outputSchema, null, 2)}

Respond with ONLY the JSON object, no other text or markdown formatting.`
  return { ...request, systemPrompt: [request.systemPrompt, instruction].filter(Boolean).join('\n\n') }
}

const requestOf = (input: CallLlmInput): CallLlmRequest => ({
  prompt: input.prompt,
  systemPrompt: input.systemPrompt || undefined,
  maxTokens: input.maxTokens,
  temperature: input.temperature,
  outputSchema: input.outputSchema ?? (input.outputFormat && OUTPUT_FORMATS[input.outputFormat]),
})

const failure = (message: string): CallToolResult => ({
  content: [{ type: 'text', text: `Error: ${message}` }],
  isError: true,
})
