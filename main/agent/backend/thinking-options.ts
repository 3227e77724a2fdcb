import { getThinkingTokens, THINKING_TO_EFFORT, type ThinkingLevel } from '../../../common/config/thinking-levels'
import { lacksAdaptiveThinking } from '../../../common/model-catalogue'
import type { ThinkingOptions } from '../../../platform/agent-sdk/types'

/** How the agent program asks the model to think. Small and older models have a budget in place of an effort. */
export function resolveClaudeThinkingOptions(level: ThinkingLevel, modelId: string, minimize = false): ThinkingOptions {
  const isClaude = /claude/i.test(modelId)
  const isAdaptive = isClaude && !lacksAdaptiveThinking(modelId)
  const effort = THINKING_TO_EFFORT[level]
  if (minimize || !isClaude || !effort) {
    return isAdaptive ? { thinking: { type: 'disabled' } } : { maxThinkingTokens: 0 }
  }
  return isAdaptive
    ? { thinking: { type: 'adaptive' }, effort }
    : { maxThinkingTokens: getThinkingTokens(level, modelId) }
}
