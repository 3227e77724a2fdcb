import { createHash } from 'node:crypto'
import type { ToolUseBlock } from '../agent-sdk/messages-api'
import type { SdkToolResultBlock } from '../agent-sdk/types'
import { splitInput } from './offered-tools'

/** So many responses in a row may make the same calls with the same results. */
const MOST_REPEATS = 20
const STILL_RUNNING =
  /\b(?:status|state)\b["']?\s*[:=]\s*["']?(?:running|queued|pending|waiting|processing|in.?progress)/i
const WAITING_COMMAND = /\bsleep\b/i

/** Notices a model that does the same thing for ever. Nobody may be there to stop it. */
export class Repetition {
  private last = ''
  private count = 0

  /** True when the model gets nowhere any more. */
  note(calls: readonly ToolUseBlock[], results: readonly SdkToolResultBlock[]): boolean {
    const requests = calls.map(({ name, input }) => [name, splitInput(undefined, input).input])
    const answers = results.map(({ content }) => content)
    // Whoever waits for something that is still running asks again and again.
    if (WAITING_COMMAND.test(JSON.stringify(requests)) || STILL_RUNNING.test(textOf(answers))) return false
    const round = createHash('sha256')
      .update(JSON.stringify([requests, answers]))
      .digest('base64')
    this.count = round === this.last ? this.count + 1 : 1
    this.last = round
    return this.count >= MOST_REPEATS
  }
}

const textOf = (contents: readonly SdkToolResultBlock['content'][]): string =>
  contents
    .flatMap(content =>
      typeof content === 'string' ? content : content.map(part => ('text' in part ? part.text : '')),
    )
    .join('\n')
