import type { Notice } from '../../../common/sessions/notices'
import type { TypedError } from '../../../common/sessions/typed-error'

/** Token counts of a finished turn. The cache counts are part of the input tokens. */
export interface AgentUsage {
  inputTokens: number
  outputTokens: number
  cacheReadTokens: number
  cacheCreationTokens: number
  costUsd?: number
  contextWindow?: number
}

interface EventOrigin {
  /** The model response that is being streamed; it changes with every tool call. */
  turnId?: string
  /** The subagent's tool call, for events from inside a subagent. */
  parentToolUseId?: string
}

/**
 * One step of a turn. A turn ends with the first `complete`, or with `source_activated`;
 * nobody reads what comes after.
 */
export type AgentEvent =
  /** With `startsOver` the text that was streamed before counts no more. */
  | ({ type: 'text_delta'; text: string; startsOver?: true } & EventOrigin)
  | ({
      type: 'text_complete'
      text: string
      /** Narration before a tool call, not the answer. */
      isIntermediate: boolean
      lane: 'narration' | 'response'
      sdkTurnAnchor?: string
    } & EventOrigin)
  | ({ type: 'thinking_delta'; text: string } & EventOrigin)
  | ({ type: 'thinking_complete'; text: string; redacted?: true } & EventOrigin)
  | ({
      type: 'tool_start'
      toolName: string
      toolUseId: string
      input: Record<string, unknown>
      intent?: string
      displayName?: string
    } & EventOrigin)
  | ({
      type: 'tool_result'
      toolUseId: string
      toolName?: string
      result: string
      structuredContent?: Record<string, unknown>
      isError: boolean
      input?: Record<string, unknown>
    } & EventOrigin)
  | { type: 'status'; message: Notice }
  | { type: 'info'; message: Notice }
  | { type: 'error'; message: Notice }
  | { type: 'typed_error'; error: TypedError }
  | { type: 'complete'; usage?: AgentUsage }
  | { type: 'usage_update'; usage: { inputTokens: number; contextWindow?: number } }
  | { type: 'source_activated'; sourceSlug: string; originalMessage: string }
  | { type: 'task_backgrounded'; toolUseId: string; taskId: string; turnId?: string; intent?: string }
  | { type: 'task_progress'; toolUseId: string; elapsedSeconds: number; turnId?: string }
  | {
      type: 'task_completed'
      taskId: string
      status: 'completed' | 'failed' | 'stopped'
      outputFile?: string
      summary?: string
      turnId?: string
    }
  | {
      type: 'shell_backgrounded'
      toolUseId: string
      shellId: string
      turnId?: string
      intent?: string
      command?: string
    }
  | { type: 'shell_killed'; shellId: string; turnId?: string }
  /** A message given during the turn that the model never saw. */
  | { type: 'steer_undelivered'; message: string }

export type AgentEventOf<Type extends AgentEvent['type']> = Extract<AgentEvent, { type: Type }>
