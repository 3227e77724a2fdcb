import { createParser } from 'eventsource-parser'
import { cutText } from '../../common/cut-text'
import { isRecord } from '../../common/is-record'
import type { ApiStreamEvent } from '../agent-sdk/messages-api'
import { ApiFailure } from './api-failure'
import { describePage, isHtmlPage } from './html-page'
import { StreamNormalizer } from './stream-normalizer'

/** So long an endpoint may take to end its reply after the last event. Only an ended one frees its connection for the next. */
const LINGER_MS = 1_000

/** Stop reasons by which services own up to half an answer. */
const BROKEN_OFF: readonly unknown[] = ['error', 'insufficient_system_resource']

/** Hands on the events of one whole response, or fails with the reason why the reply holds none. */
export async function readReply(reply: Response, onEvent: (event: ApiStreamEvent) => void): Promise<void> {
  if (!reply.ok || !reply.body) throw refusalOf(reply, await reply.text().catch(() => ''))
  const normalizer = new StreamNormalizer(onEvent)
  const parser = createParser({
    onEvent: ({ event: name, data }) => {
      const event = data === '[DONE]' ? { type: 'message_stop' } : parseRecord(data)
      if (normalizer.isStopped) return
      if (name === 'error' || event?.type === 'error' || event?.error) {
        throw ApiFailure.inStream(event ? errorOf(event) : { message: data }, requestIdOf(reply))
      }
      if (isRecord(event?.delta) && BROKEN_OFF.includes(event.delta.stop_reason)) {
        throw ApiFailure.inStream({ message: `the response broke off: ${event.delta.stop_reason}` }, requestIdOf(reply))
      }
      // A line that is no event is skipped; a stream of nothing else counts as broken off.
      if (event) normalizer.take({ type: name, ...event })
    },
  })
  const reader = reply.body.pipeThrough(new TextDecoderStream()).getReader()
  // The content type is often wrong: the first character tells a document from a stream.
  let document = ''
  let isStream = false
  let cause: unknown = new Error('the response broke off')
  try {
    while (!normalizer.isStopped) {
      const { done, value } = await reader.read()
      if (done) break
      if (!isStream) document += value
      if (isStream) parser.feed(value)
      else if (/^\s*(?:data|event|id|retry|):/.test(document)) {
        isStream = true
        parser.feed(document.trimStart())
      }
    }
    if (isStream) parser.feed('\n\n')
  } catch (error) {
    if (error instanceof ApiFailure) throw error
    // Some endpoints drop the connection after the last event.
    cause = error
  } finally {
    setTimeout(() => reader.cancel().catch(() => {}), LINGER_MS).unref()
  }
  if (!isStream && document.trim()) {
    const whole = parseRecord(document)
    // Some gateways report failures with status 200.
    if (!whole?.content || whole.error) throw refusalOf(reply, document)
    normalizer.take({ ...whole, type: 'message' })
  }
  normalizer.end()
  if (!normalizer.isStopped) throw ApiFailure.noReply(cause)
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

const requestIdOf = (reply: Response): string | undefined =>
  reply.headers.get('request-id') ?? reply.headers.get('x-request-id') ?? undefined

function refusalOf(reply: Response, text: string): ApiFailure {
  const { status, statusText } = reply
  const details = {
    status,
    requestId: requestIdOf(reply),
    retryAfterMs: retryAfterOf(reply),
  }
  if (isHtmlPage(text)) {
    return new ApiFailure(describePage(status, text), { ...details, errorType: 'proxy_error', isHtmlPage: true })
  }
  const error = errorOf(parseRecord(text) ?? {})
  const message = error.message || cutText(text.trim(), 1_000) || statusText
  return new ApiFailure(message, { ...details, errorType: error.type ?? 'error' })
}

/** The header holds seconds or a date. */
function retryAfterOf({ headers }: Response): number | undefined {
  const value = headers.get('retry-after')?.trim() ?? ''
  const wait = /^[\d.]+$/.test(value) ? Number(value) * 1_000 : Date.parse(value) - Date.now()
  return wait > 0 ? wait : undefined
}

/** Endpoints report errors as {error: {type, message}}, {error: "text"} or {message: "text"}. */
function errorOf(body: Record<string, unknown>): { type?: string; message?: string } {
  if (typeof body.error === 'string') return { message: body.error }
  const { type, message, metadata } = isRecord(body.error) ? body.error : body
  const texts = [message, isRecord(metadata) ? reasonOf(metadata.raw) : undefined]
  return {
    type: typeof type === 'string' ? type : undefined,
    message: texts.filter(text => typeof text === 'string' && text).join(': ') || undefined,
  }
}

/** What the service behind a gateway has said. */
const reasonOf = (raw: unknown): unknown => (typeof raw === 'string' && errorOf(parseRecord(raw) ?? {}).message) || raw
