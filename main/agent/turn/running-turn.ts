import { randomUUID } from 'node:crypto'
import type { Query } from '../../../platform/agent-sdk/types'
import { openTemporaryFolder } from '../../environments/temporary-folders'
import { AbortReason, type ChatOptions } from '../backend/backend-types'

const KEPT_STDERR_CHUNKS = 20

interface Steer {
  message: string
  messageId: string
}

const joined = (steers: readonly Steer[]): string | undefined =>
  steers.map(({ message }) => message).join('\n\n') || undefined

/** One turn with all its attempts, as the operations see it that steer or stop it from outside. */
export class RunningTurn {
  /** The same for every attempt, so that none starts after a stop. */
  readonly abortController = new AbortController()
  /** Why the turn has to end; nothing while it may go on. */
  endReason: AbortReason | undefined
  currentQuery: Query | undefined
  /** The same for every attempt. */
  readonly temporaryFolder = openTemporaryFolder()
  /** The last error output of the attempt's agent program. */
  lastStderrOutput: string[] = []
  /** They wait for a tool call. */
  private pendingSteers: Steer[] = []
  /** A tool call has them. They reach the model with its result, and are lost with it. */
  private takenSteers: Steer[] = []

  constructor(private readonly options: Pick<ChatOptions, 'onDelivered'> = {}) {}

  steer(message: string, messageId: string = randomUUID()): void {
    this.pendingSteers.push({ message, messageId })
  }

  /** Messages that wait for the same tool call are joined. */
  takeSteers(): { text: string; ids: string[] } | undefined {
    const steers = this.pendingSteers.splice(0)
    this.takenSteers.push(...steers)
    const text = joined(steers)
    return text === undefined ? undefined : { text, ids: steers.map(({ messageId }) => messageId) }
  }

  /** All that the model has not got. */
  takeUndelivered(): string | undefined {
    return joined([...this.takenSteers.splice(0), ...this.pendingSteers.splice(0)])
  }

  /** By id: a later call can take a steer before the results of the earlier ones have been read here. */
  noteStored(ids: string[]): void {
    this.takenSteers = this.takenSteers.filter(({ messageId }) => !ids.includes(messageId))
    this.options.onDelivered?.(ids)
  }

  /** Ends the agent program at once. Without a reason the whole backend is going away. */
  stop(reason?: AbortReason): void {
    this.endReason = reason
    if (reason === AbortReason.UserStop) this.takeUndelivered()
    this.abortController.abort(reason)
  }

  /** Lets running tools answer and the turn end by itself. */
  async handOff(reason: AbortReason): Promise<void> {
    this.endReason = reason
    await this.currentQuery?.interrupt()
  }

  get mayRetry(): boolean {
    return this.endReason === undefined && !this.abortController.signal.aborted
  }

  keepStderr(chunk: string): void {
    this.lastStderrOutput = [...this.lastStderrOutput, chunk].slice(-KEPT_STDERR_CHUNKS)
  }
}
