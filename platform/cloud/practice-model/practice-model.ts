import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import { composeAnswer, errorBody, type ScriptedAnswer } from '../../agent-program/testing/scripted-reply'
import { type MessagesRequestBody, ScriptedRequest } from '../../agent-program/testing/scripted-request'
import type { ApiStreamEvent } from '../../agent-sdk/messages-api'
import { sendJson } from '../http'
import { chooseReply } from './choose-reply'
import type { PracticeAnswer, PracticeReply } from './practice-reply'

/** About as fast as one reads along. */
const PACE_MS = 24

/** Replies for one conversation, in this order. */
export interface ModelScript {
  /** Some text that stands in the conversation's messages. */
  conversation: string
  replies: (PracticeReply | { events: ApiStreamEvent[] })[]
}

/** Stands in for a language model. It has no intelligence, and says so. */
export class PracticeModel {
  private readonly scripts: ModelScript[] = []

  constructor(
    private readonly settingsFile: string,
    private readonly pace = PACE_MS,
  ) {}

  play(script: ModelScript): void {
    this.scripts.push({ ...script, replies: [...script.replies] })
  }

  async answer(body: Buffer, headers: IncomingHttpHeaders, response: ServerResponse): Promise<void> {
    const content = readRequest(body)
    if (!content) return sendJson(response, 400, errorBody({ status: 400, error: '模型请求的格式不正确。' }))
    const request = new ScriptedRequest(content, headers, '')
    const reply = this.nextOfScript(request) ?? chooseReply(request, this.settingsFile)
    if ('events' in reply) return this.stream(reply.events, response, 0)
    if ('status' in reply) return sendJson(response, reply.status, errorBody(reply))
    const usage = { input_tokens: lengthOfRequest(content), output_tokens: lengthOf(reply) }
    const { response: whole, events } = composeAnswer({ ...inPieces(reply), usage }, request)
    if (!request.body.stream) return sendJson(response, 200, whole)
    await this.stream(events, response, this.pace && (reply.pace ?? this.pace))
  }

  private nextOfScript(request: ScriptedRequest): ModelScript['replies'][number] | undefined {
    const said = JSON.stringify(request.body.messages)
    const script = this.scripts.find(
      ({ conversation, replies }) => replies.length > 0 && said.includes(JSON.stringify(conversation).slice(1, -1)),
    )
    return script?.replies.shift()
  }

  private async stream(
    events: ReturnType<typeof composeAnswer>['events'],
    response: ServerResponse,
    pace: number,
  ): Promise<void> {
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
    for (const event of events) {
      // The user stopped the answer: nobody reads the rest.
      if (response.destroyed) return
      if (event instanceof Promise) {
        await event
        continue
      }
      if (pace > 0 && event.type === 'content_block_delta') await pause(pace)
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
    }
    response.end()
  }
}

const Message = z.looseObject({
  role: z.enum(['user', 'assistant']),
  content: z.union([z.string(), z.array(z.unknown())]),
})
const Request = z.looseObject({ model: z.string(), messages: z.array(Message) })

function readRequest(body: Buffer): MessagesRequestBody | undefined {
  try {
    // The blocks of a message are read with care for unknown ones; only their frame has to be right.
    return Request.parse(JSON.parse(body.toString('utf8'))) as MessagesRequestBody
  } catch {
    return undefined
  }
}

/** Roughly, in tokens. A picture counts for little, however many bytes it has: else the conversation would look full. */
const lengthOfRequest = (request: MessagesRequestBody): number =>
  Math.ceil(Buffer.byteLength(JSON.stringify(request, (name, value) => (name === 'data' ? '' : value))) / 4)

/** Roughly, in tokens. */
const lengthOf = ({ text = '', thinking = '' }: PracticeAnswer): number =>
  Math.ceil((text.length + thinking.length) / 2)

/** Chinese has no blanks to part it at, so a text goes out a few characters at a time. */
function inPieces({ text, thinking, json, tools, breakWith }: PracticeAnswer): ScriptedAnswer {
  const parted = (whole: string) => whole.match(/.{1,4}/gsu) ?? []
  return {
    json,
    tools,
    breakWith,
    ...(text && { text: parted(text) }),
    ...(thinking && { thinking: parted(thinking) }),
  }
}
