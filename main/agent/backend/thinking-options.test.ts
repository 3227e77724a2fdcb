/*
 * Checks, row by row, which thinking options come out for a level, a model and the mini flag.
 */
import { expect, it } from 'vitest'
import { resolveClaudeThinkingOptions } from './thinking-options'

const OFF = { thinking: { type: 'disabled' } }

// Off takes two forms: adaptive models get `disabled`, while budget models and models other than
// Claude get a budget of 0.
it.each([
  ['off', 'claude-sonnet-4-6', false, OFF],
  ['high', 'claude-opus-4-7', false, { thinking: { type: 'adaptive' }, effort: 'high' }],
  ['high', 'claude-opus-4-7', true, OFF],
  ['high', 'claude-haiku-4-5', false, { maxThinkingTokens: 6000 }],
  ['high', 'claude-haiku-4-5', true, { maxThinkingTokens: 0 }],
  ['high', 'claude-opus-4-5-20251101', false, { maxThinkingTokens: 20_000 }],
  ['low', 'claude-sonnet-4-5', false, { maxThinkingTokens: 4000 }],
  ['high', 'qwen-max', false, { maxThinkingTokens: 0 }],
] as const)('%s with %s (mini: %s)', (level, model, isMini, options) => {
  expect(resolveClaudeThinkingOptions(level, model, isMini)).toEqual(options)
})
