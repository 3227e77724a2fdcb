/*
 * Runs one agent program as a child process and hands its messages to the caller as an async
 * iterator. Frames from the program's stdout fill a queue that `next` empties; questions are
 * answered and status requests settled along the way. The prompt, interrupts and answers travel
 * back through stdin. The signal `over` is the shared end mark: a result, a failure, an abort or
 * an early `return` sets it, and from then on new frames are dropped in both directions.
 */
import { setImmediate as nextLoop } from 'node:timers/promises'
import { errorText } from '../../common/error-text'
import { AgentProcess, AgentProcessError } from './agent-process'
import { answerQuestion } from './parent-answers'
import { type ChildFrame, type ParentFrame, type ProgramOptions, readFrames, writeFrame } from './protocol'
import type { HookEventName, McpServerStatus, Query, QueryOptions, SdkMessage, SdkUserMessage } from './types'

/** How long the event loop may be held by messages that have piled up. */
const HOLD_MS = 4
/** What the program may take after its `result` to write its last files. */
const GOODBYE_MS = 5_000

/** The query was stopped through its abort controller; `cause` is the reason given there. */
export class AbortError extends Error {
  override readonly name = 'AbortError'

  constructor(cause?: unknown) {
    super('The query was aborted', { cause })
  }
}

/** Starts the agent program for one user message. A stream of messages gives its first one. */
export function query(request: { prompt: string | AsyncIterable<SdkUserMessage>; options: QueryOptions }): Query {
  return new AgentQuery(request.prompt, request.options)
}

class AgentQuery implements Query {
  private process: AgentProcess | undefined
  private readonly messages: SdkMessage[] = []
  private readonly waiting: (() => void)[] = []
  private readonly statusRequests = new Map<
    number,
    { resolve(status: McpServerStatus[]): void; reject(error: Error): void }
  >()
  private readonly over = new AbortController()
  private nextId = 1
  private failure: Error | undefined
  private heldSince = 0

  constructor(
    prompt: string | AsyncIterable<SdkUserMessage>,
    private readonly options: QueryOptions,
  ) {
    const stop = options.abortController?.signal
    // A signal that has fired already sends no second event, so it is checked first. No process
    // starts then, and the first `next` throws.
    if (stop?.aborted) this.abort()
    else {
      stop?.addEventListener('abort', this.abort, { once: true })
      this.start(prompt)
    }
  }

  [Symbol.asyncIterator]() {
    return this
  }

  async next(): Promise<IteratorResult<SdkMessage, undefined>> {
    // `wake` resolves every waiting call, so each looks again: with two calls waiting and one new
    // message, the first takes it and the second goes back to wait.
    while (this.messages.length === 0 && !this.over.signal.aborted) {
      await new Promise<void>(resolve => this.waiting.push(resolve))
      this.heldSince = performance.now()
    }
    // A reader that takes one message after the other never lets go of the event loop by itself.
    if (this.messages.length > 0 && performance.now() - this.heldSince > HOLD_MS) {
      // `setImmediate` lets timers and I/O run, which awaiting a settled promise would not.
      await nextLoop()
      this.heldSince = performance.now()
    }
    const message = this.messages.shift()
    if (message) return { done: false, value: message }
    const { failure } = this
    this.failure = undefined
    if (failure) throw failure
    return { done: true, value: undefined }
  }

  /**
   * Reached when a `for await` loop is left early. After a result the process is not stopped here,
   * so it keeps its time to finish.
   */
  async return(): Promise<IteratorResult<SdkMessage, undefined>> {
    this.messages.length = 0
    if (!this.over.signal.aborted) {
      this.end()
      this.process?.stop()
    }
    this.failure = undefined
    return { done: true, value: undefined }
  }

  async interrupt(): Promise<void> {
    await this.send({ type: 'interrupt' })
  }

  mcpStatus(): Promise<McpServerStatus[]> {
    if (this.over.signal.aborted) return Promise.reject(this.failure ?? new Error('The query has ended'))
    const id = this.nextId++
    const status = new Promise<McpServerStatus[]>((resolve, reject) => this.statusRequests.set(id, { resolve, reject }))
    this.send({ type: 'status', id })
    return status
  }

  /**
   * As an arrow property this is the same function for adding and removing the listener. Emptying
   * the queue makes `next` throw at once, whereas after other failures the queued messages come
   * first.
   */
  private readonly abort = (): void => {
    if (this.over.signal.aborted) return
    this.messages.length = 0
    this.fail(new AbortError(this.options.abortController?.signal.reason))
  }

  private start(prompt: string | AsyncIterable<SdkUserMessage>): void {
    try {
      this.process = new AgentProcess(this.options)
    } catch (error) {
      // A failed launch does not throw from the constructor; the first `next` reports it.
      this.end(toError(error))
      return
    }
    this.send({ type: 'start', options: programOptions(this.options) })
    this.sendPrompt(prompt).catch(error => this.fail(toError(error)))
    this.follow(this.process).catch(error => this.fail(toError(error)))
  }

  /** The program's end counts only after its last words: they may hold the answer. */
  private async follow(process: AgentProcess): Promise<void> {
    // A pipe that breaks tells nothing: the program's end, which follows, tells why.
    await this.readFrames(process).catch(() => {})
    await process.ended
    // A program that ends without a result fails the query here; otherwise readers would wait for
    // ever.
    if (!this.over.signal.aborted) throw new AgentProcessError(0)
  }

  private async sendPrompt(prompt: string | AsyncIterable<SdkUserMessage>): Promise<void> {
    if (typeof prompt === 'string') {
      const message = { role: 'user' as const, content: prompt }
      return this.send({ type: 'user', message: { type: 'user', message, parent_tool_use_id: null, session_id: '' } })
    }
    // The `return` closes the caller's stream after its first message; an empty stream falls
    // through to the error.
    for await (const message of prompt) return this.send({ type: 'user', message })
    throw new Error('The prompt holds no message')
  }

  private async readFrames(process: AgentProcess): Promise<void> {
    for await (const frame of readFrames<ChildFrame>(process.stdout)) {
      // Reading goes on after the end, since a full pipe could block the program while it
      // finishes.
      if (this.over.signal.aborted) continue
      if (frame.type === 'message') this.take(frame.message)
      else if (frame.type === 'answer') {
        this.statusRequests.get(frame.id)?.resolve(frame.answer)
        this.statusRequests.delete(frame.id)
      } else {
        const { id, question } = frame
        // Not awaited: an answer may take long, and messages must keep flowing meanwhile. A
        // failure is sent as text, so the program is not left waiting.
        answerQuestion(question, this.options, this.over.signal).then(
          answer => this.send({ type: 'answer', id, answer }),
          error => this.send({ type: 'answer', id, failure: errorText(error) }),
        )
      }
    }
  }

  private take(message: SdkMessage): void {
    this.messages.push(message)
    this.wake()
    if (message.type !== 'result') return
    // The result is queued already, so `next` still gives it out. Closing stdin tells the program
    // that nothing more comes. If it is still running after 5 seconds it is stopped; if it ends
    // after 1, the timer is cleared.
    this.end()
    const { process } = this
    const goodbye = setTimeout(() => process?.stop(), GOODBYE_MS)
    process?.stdin.end()
    process?.ended.catch(() => {}).finally(() => clearTimeout(goodbye))
  }

  private async send(frame: ParentFrame): Promise<void> {
    if (this.process && !this.over.signal.aborted) await writeFrame(this.process.stdin, frame)
  }

  /**
   * The first failure wins. `end` runs before `stop`, so the exit that stopping causes is not
   * reported in its place.
   */
  private fail(error: Error): void {
    if (this.over.signal.aborted) return
    this.end(error)
    this.process?.stop()
  }

  /** Messages that were taken before are still given out, then the failure. */
  private end(failure?: Error): void {
    if (this.over.signal.aborted) return
    this.failure = failure
    // The caller's abort controller may outlive the query and would otherwise hold on to it.
    this.options.abortController?.signal.removeEventListener('abort', this.abort)
    this.over.abort()
    for (const { reject } of this.statusRequests.values()) reject(failure ?? new Error('The query has ended'))
    this.statusRequests.clear()
    this.wake()
  }

  private wake(): void {
    for (const resolve of this.waiting.splice(0)) resolve()
  }
}

/** What goes to the agent program: no callbacks, no launch options, and tool lists in place of servers. */
function programOptions(options: QueryOptions): ProgramOptions {
  // Whatever is not named here passes through in `settings`, so a new option that holds a function
  // must join this list.
  const {
    pathToClaudeCodeExecutable,
    executable,
    executableArgs,
    env,
    cwd,
    stderr,
    abortController,
    hooks = {},
    canUseTool,
    readableFiles,
    mcpServers = {},
    ...settings
  } = options
  // Callbacks shrink to a sign that they exist: `{ PreToolUse: [{ callbacks: [] }] }` gives no
  // hook name, while one callback in the group gives `['PreToolUse']`.
  return {
    ...settings,
    mcpServers: Object.fromEntries(
      Object.entries(mcpServers).map(([key, server]) => [
        key,
        server.type === 'sdk' ? { type: 'sdk', name: server.name, tools: [...server.instance.tools] } : server,
      ]),
    ),
    hooks: (Object.keys(hooks) as HookEventName[]).filter(event =>
      hooks[event]?.some(group => group.callbacks.length > 0),
    ),
    canUseTool: canUseTool !== undefined,
    readableFiles: readableFiles !== undefined,
  }
}

const toError = (error: unknown): Error => (error instanceof Error ? error : new Error(String(error)))
