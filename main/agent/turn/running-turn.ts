import type { Query } from '../../../platform/agent-sdk/types'
import { AbortReason } from '../backend/backend-types'

const KEPT_STDERR_CHUNKS = 20

/** One turn with all its attempts, as the operations see it that steer or stop it from outside. */
export class RunningTurn {
  /** The same for every attempt, so that none starts after a stop. */
  readonly abortController = new AbortController()
  /** Why the turn has to end; nothing while it may go on. */
  endReason: AbortReason | undefined
  currentQuery: Query | undefined
  /** The last error output of the attempt's agent program. */
  lastStderrOutput: string[] = []
  private pendingSteerMessage: string | undefined

  /** Messages that wait for the same tool call are joined. */
  steer(message: string): void {
    this.pendingSteerMessage = this.pendingSteerMessage ? `${this.pendingSteerMessage}\n\n${message}` : message
  }

  takeSteerMessage(): string | undefined {
    const message = this.pendingSteerMessage
    this.pendingSteerMessage = undefined
    return message
  }

  /** Ends the agent program at once. Without a reason the whole backend is going away. */
  stop(reason?: AbortReason): void {
    this.endReason = reason
    if (reason === AbortReason.UserStop) this.pendingSteerMessage = undefined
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
