import { createHash } from 'node:crypto'
import type { ToolUseBlock } from '../agent-sdk/messages-api'
import type { SdkToolResultBlock } from '../agent-sdk/types'
import { splitInput } from './offered-tools'

/** A loop may have a few steps, such as a pause and a look. */
const LONGEST_LOOP = 5
/** So many responses in a row may make the same calls with the same results. */
const MOST_REPEATS = 20
/** The same while the model waits for something. At half a minute each, these are hours. */
const MOST_WAITS = 300
const STILL_RUNNING =
  /\b(?:status|state)\b["']?\s*[:=]\s*["']?(?:running|queued|pending|waiting|processing|in.?progress)/i
const WAITING_COMMAND = /\bsleep\b/i

/** Notices a model that does the same thing for ever. Nobody may be there to stop it. */
export class Repetition {
  private recent: { round: string; isWait: boolean }[] = []
  private count = 0

  /** True when the model gets nowhere any more. */
  note(calls: readonly ToolUseBlock[], results: readonly SdkToolResultBlock[]): boolean {
    const requests = calls.map(({ name, input }) => [name, splitInput(undefined, input).input])
    const answers = results.map(({ content }) => content)
    const isWait = WAITING_COMMAND.test(JSON.stringify(requests)) || STILL_RUNNING.test(textOf(answers))
    const round = createHash('sha256')
      .update(JSON.stringify([requests, answers]))
      .digest('base64')
    this.count = this.recent.some(known => known.round === round) ? this.count + 1 : 1
    this.recent = [...this.recent, { round, isWait }].slice(-LONGEST_LOOP)
    return this.count >= (this.recent.some(known => known.isWait) ? MOST_WAITS : MOST_REPEATS)
  }
}

const textOf = (contents: readonly SdkToolResultBlock['content'][]): string =>
  contents
    .flatMap(content =>
      typeof content === 'string' ? content : content.map(part => ('text' in part ? part.text : '')),
    )
    .join('\n')
