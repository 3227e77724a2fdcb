// Some models write their reasoning into the answer, between <think> tags.

const THINK_START = /^<think\b/i
const THINK_TAG = /^<\/?think\b[^>]*>$/i
const LEADING_THINK_BLOCK = /^<think\b[^>]*>[\s\S]*?<\/think\s*>\s*/i

export type TerminalText = { kind: 'usable'; text: string } | { kind: 'reasoning_only' | 'empty'; text: '' }

/** What is left of a finished answer without its reasoning. */
export function normalizeTerminalAssistantText(text: string): TerminalText {
  let rest = text.trim()
  if (!rest) return { kind: 'empty', text: '' }
  if (!THINK_START.test(rest) && !isStandaloneThinkingControlToken(rest)) return { kind: 'usable', text }

  while (LEADING_THINK_BLOCK.test(rest)) rest = rest.replace(LEADING_THINK_BLOCK, '').trim()
  const isReasoning = !rest || isStandaloneThinkingControlToken(rest) || THINK_START.test(rest)
  return isReasoning ? { kind: 'reasoning_only', text: '' } : { kind: 'usable', text: rest }
}

/** A piece of a stream that is a tag and nothing else. */
export const isStandaloneThinkingControlToken = (text: string): boolean => THINK_TAG.test(text.trim())

/** The reasoning in a text. A block without an end reaches to the end of the text. */
export const extractThinkContent = (text: string): string =>
  [...text.matchAll(/<think\b[^>]*>([\s\S]*?)(?:<\/think\s*>|$)/gi)]
    .map(([, content = '']) => content.trim())
    .filter(Boolean)
    .join('\n\n')
