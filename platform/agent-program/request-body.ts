import { getModelContextWindow } from '../../common/model-catalogue'
import type { ApiMessage, ApiTool } from '../agent-sdk/messages-api'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { isOn } from './environment'

/** The API wants a limit with every request. */
const MAX_TOKENS = 32_000
const USUAL_WINDOW = 200_000
const LONG_WINDOW = 1_000_000

export interface MessagesRequest {
  body: { model: string; [field: string]: unknown }
  /** Features that the endpoint switches on by header. */
  betas: string[]
}

export interface RequestContent {
  /** With or without "[1m]" at its end. */
  model: string
  system?: string
  /** The text with which the system prompt begins to differ from turn to turn. */
  systemChangesAt?: string
  messages: ApiMessage[]
  tools?: readonly (ApiTool | { type: string; name: string })[]
  toolChoice?: { type: 'any' } | { type: 'tool'; name: string }
  /** The next request repeats this one and goes on from there. */
  isContinued?: boolean
}

export type RequestSettings = Pick<
  ProgramOptions,
  'maxTokens' | 'temperature' | 'thinking' | 'effort' | 'maxThinkingTokens'
>

const LONG_WINDOW_SUFFIX = /\[1m\]\s*$/i

const asksForLongWindow = (model: string, env: NodeJS.ProcessEnv): boolean =>
  LONG_WINDOW_SUFFIX.test(model) && isOn(env, 'DRELLIS_INTERCEPTOR_ENABLE_1M_CONTEXT')

export const plainModelName = (model: string): string => model.replace(LONG_WINDOW_SUFFIX, '').trim()

/** In tokens; the usual one for a model that the catalogue doesn't know. */
export function contextWindowOf(model: string, env: NodeJS.ProcessEnv): number {
  if (asksForLongWindow(model, env)) return LONG_WINDOW
  const window = getModelContextWindow(plainModelName(model))
  return Math.min(window ?? USUAL_WINDOW, USUAL_WINDOW)
}

/** How many tokens a conversation may hold, so that the next answer still fits. */
export const roomForConversation = (model: string, settings: RequestSettings, env: NodeJS.ProcessEnv): number =>
  contextWindowOf(model, env) - (settings.maxTokens || MAX_TOKENS) - 8_000

export function buildRequest(
  content: RequestContent,
  settings: RequestSettings,
  env: NodeJS.ProcessEnv,
): MessagesRequest {
  const { model, system, systemChangesAt, messages, tools, toolChoice, isContinued } = content
  const cache = isContinued ? cacheMark(env) : undefined
  // An endpoint refuses to think when it is told which tool to call.
  const thinking = toolChoice ? {} : thinkingOf(settings)
  return {
    betas: asksForLongWindow(model, env) ? ['context-1m-2025-08-07'] : [],
    body: {
      model: plainModelName(model),
      max_tokens: settings.maxTokens || MAX_TOKENS,
      ...(settings.temperature !== undefined && { temperature: settings.temperature }),
      ...thinking,
      ...(system && { system: systemBlocks(system, systemChangesAt, cache) }),
      ...(tools?.length && { tools: [...tools.slice(0, -1), { ...tools.at(-1), ...cache }] }),
      ...(toolChoice && { tool_choice: toolChoice }),
      messages: cache ? withCacheMarks(messages, cache) : messages,
      stream: true,
    },
  }
}

function thinkingOf({ thinking, effort, maxThinkingTokens, maxTokens }: RequestSettings): Record<string, unknown> {
  if (thinking?.type === 'adaptive') return { thinking, output_config: { effort } }
  if (thinking?.type === 'disabled' || maxThinkingTokens === 0) return { thinking: { type: 'disabled' } }
  if (!maxThinkingTokens) return {}
  return {
    thinking: { type: 'enabled', budget_tokens: maxThinkingTokens },
    // The limit counts thinking and answer together.
    ...((maxTokens ?? 0) <= maxThinkingTokens && { max_tokens: (maxTokens || MAX_TOKENS) + maxThinkingTokens }),
  }
}

type CacheMark = { cache_control: { type: 'ephemeral'; ttl?: '1h' } }

const cacheMark = (env: NodeJS.ProcessEnv): CacheMark => ({
  cache_control: { type: 'ephemeral', ...(isOn(env, 'DRELLIS_INTERCEPTOR_EXTENDED_PROMPT_CACHE') && { ttl: '1h' }) },
})

/** A mark behind a part that changes would never be found again. */
function systemBlocks(system: string, changesAt: string | undefined, mark: CacheMark | undefined) {
  const end = mark && changesAt ? system.indexOf(changesAt) : -1
  if (end <= 0) return [{ type: 'text', text: system, ...mark }]
  return [
    { type: 'text', text: system.slice(0, end), ...mark },
    { type: 'text', text: system.slice(end) },
  ]
}

/** The endpoint finds the longest marked beginning again: that of the last request, and then this one's. */
function withCacheMarks(messages: ApiMessage[], mark: CacheMark): ApiMessage[] {
  const marked = messages.flatMap((message, index) => (message.role === 'user' ? [index] : [])).slice(-2)
  return messages.map((message, index) => {
    if (!marked.includes(index) || typeof message.content === 'string') return message
    const last = message.content.at(-1)
    return last ? { ...message, content: [...message.content.slice(0, -1), { ...last, ...mark }] } : message
  })
}
