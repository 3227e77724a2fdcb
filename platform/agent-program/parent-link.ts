import { randomUUID } from 'node:crypto'
import type { Writable } from 'node:stream'
import { type ParentFrame, type ParentQuestion, type ParentQuestions, writeFrame } from '../agent-sdk/protocol'
import type { SdkMessage } from '../agent-sdk/types'

type WithoutIds<Message> = Message extends SdkMessage ? Omit<Message, 'session_id' | 'uuid'> : never

interface OpenQuestion {
  resolve(answer: unknown): void
  reject(error: Error): void
}

/** The application that started this program: it reads messages, answers questions and may interrupt. */
export class ParentLink {
  /** The conversation that messages belong to; empty until there is one. */
  sessionId = ''
  /** The application reads nothing that comes after the result. */
  hasResult = false
  private readonly questions = new Map<number, OpenQuestion>()
  private readonly interruption = new AbortController()
  private lastQuestion = 0

  constructor(private readonly output: Writable) {}

  /** Aborted when nothing new may be started. */
  get interrupted(): AbortSignal {
    return this.interruption.signal
  }

  /** Resolves when the message was handed over. */
  send(message: WithoutIds<SdkMessage>): Promise<void> {
    this.hasResult ||= message.type === 'result'
    const ids = { session_id: this.sessionId, uuid: randomUUID() }
    return writeFrame(this.output, { type: 'message', message: { ...message, ...ids } })
  }

  ask<Kind extends keyof ParentQuestions>(
    kind: Kind,
    ask: ParentQuestions[Kind]['ask'],
  ): Promise<ParentQuestions[Kind]['answer']> {
    const id = ++this.lastQuestion
    return new Promise((resolve, reject) => {
      // The answer to a question has the type that belongs to its kind.
      this.questions.set(id, { resolve: resolve as OpenQuestion['resolve'], reject })
      writeFrame(this.output, { type: 'ask', id, question: { kind, ask } as ParentQuestion })
    })
  }

  take(frame: Extract<ParentFrame, { type: 'answer' | 'interrupt' }>): void {
    if (frame.type === 'interrupt') {
      this.interruption.abort()
      return
    }
    const question = this.questions.get(frame.id)
    this.questions.delete(frame.id)
    if ('failure' in frame) question?.reject(new Error(frame.failure))
    else question?.resolve(frame.answer)
  }
}
