import { release, type } from 'node:os'
import type { ProgramOptions } from '../agent-sdk/protocol'
import basePrompt from './base-prompt.md'

/** A text is the whole prompt. The preset is this program's own, with the application's text after it. */
export function systemPromptOf(prompt: ProgramOptions['systemPrompt']): string {
  if (prompt === undefined || typeof prompt === 'string') return prompt ?? ''
  const surroundings = [
    '# Surroundings',
    '',
    `- Working folder: ${process.cwd()}`,
    `- System: ${type()} ${release()} (${process.platform})`,
    `- Today's date: ${today()}`,
  ]
  return [basePrompt.trim(), surroundings.join('\n'), prompt.append?.trim()].filter(Boolean).join('\n\n')
}

/** By the user's clock. */
function today(): string {
  const now = new Date()
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(part => String(part).padStart(2, '0')).join('-')
}
