import { setTimeout as pause } from 'node:timers/promises'
import { createParser } from 'eventsource-parser'
import { APP_VERSION, App_Name } from '../../common/app-constants'
import { buildProxyErrorMessage, looksLikeHtmlPayload } from '../agent-sdk/errors/error-vocabulary'
import type { ApiResponse, ApiStreamEvent } from '../agent-sdk/messages-api'
import { ApiFailure } from './api-failure'
import { customHeaders, messagesAddress, setting } from './environment'
import { learnOutputLimit, withinOutputLimit } from './output-limit'
import { installProviderRecorder, type RecordedCall } from './provider-recorder'
import type { MessagesRequest } from './request-body'
import { ResponseAssembly } from './response-assembly'

export { ApiFailure }

const RETRY_PAUSES_MS = [1_000, 2_000]

export interface StreamSurroundings {
  env: NodeJS.ProcessEnv
  /** The conversation whose debug log gets a failure. */
  sessionId: string
  signal: AbortSignal
}

/**
 * Sends one request and resolves to the whole response. Every event is handed on as it comes;
 * after a break the next attempt starts with a `message_start` of its own.
 */
export async function streamResponse(
  request: MessagesRequest,
  surroundings: StreamSurroundings,
  onEvent: (event: ApiStreamEvent) => void = () => {},
): Promise<ApiResponse> {
  const recorder = installProviderRecorder()
  const url = messagesAddress(surroundings.env)
  let first: RecordedCall | undefined
  let lastFailure: ApiFailure | undefined
  for (let attempt = 1; ; attempt++) {
    const body = withinOutputLimit(request.body)
    const json = JSON.stringify(body)
    const call = recorder.startCall({ url, body, json, attempt, first, retryReason: lastFailure?.text })
    first ??= call
    try {
      const response = await sendOnce(url, json, request, surroundings, call, onEvent)
      call.succeeded(response)
      return response
    } catch (error) {
      surroundings.signal.throwIfAborted()
      if (!(error instanceof ApiFailure)) throw error
      call.failed(error)
      if (error.isAboutContent && learnOutputLimit(body, error.message)) {
        lastFailure = error
        continue
      }
      const wait = RETRY_PAUSES_MS[attempt - 1]
      if (!error.canRetry || wait === undefined) {
        recorder.recordFailure(surroundings.sessionId, error)
        throw error
      }
      lastFailure = error
      await pause(wait, undefined, { signal: surroundings.signal })
    }
  }
}

async function sendOnce(
  url: string,
  json: string,
  request: MessagesRequest,
  { env, signal }: StreamSurroundings,
  call: RecordedCall,
  onEvent: (event: ApiStreamEvent) => void,
): Promise<ApiResponse> {
  let reply: Response
  try {
    reply = await fetch(url, { method: 'POST', headers: headersOf(request, env), body: json, signal })
  } catch (error) {
    throw ApiFailure.noReply(error)
  }
  call.replied(reply)
  // A stream has another type, or none. Some gateways report failures with status 200.
  const isDocument = /text\/html|application\/json/.test(reply.headers.get('content-type') ?? '')
  if (!reply.ok || isDocument || !reply.body) throw await refusalOf(reply)

  const requestId = requestIdOf(reply)
  const assembly = new ResponseAssembly()
  const parser = createParser({
    onEvent: ({ data }) => {
      const event = parseEvent(data)
      if (event?.type === 'error') throw ApiFailure.inStream(event.error, requestId)
      if (!event || event.type === 'ping') return
      if (event.type === 'content_block_delta') call.sawToken()
      assembly.take(event)
      onEvent(event)
    },
  })
  const decoder = new TextDecoder()
  try {
    for await (const chunk of reply.body) parser.feed(decoder.decode(chunk, { stream: true }))
  } catch (error) {
    if (error instanceof ApiFailure) throw error
    // Some endpoints drop the connection after the last event.
    if (!assembly.isComplete) throw ApiFailure.noReply(error)
  }
  if (!assembly.isComplete) throw ApiFailure.noReply(new Error('the response broke off'))
  return assembly.response()
}

function headersOf({ betas }: MessagesRequest, env: NodeJS.ProcessEnv): Headers {
  const headers = new Headers({ 'content-type': 'application/json', 'anthropic-version': '2023-06-01' })
  for (const beta of betas) headers.append('anthropic-beta', beta)
  const key = setting(env, 'ANTHROPIC_API_KEY')
  const token = setting(env, 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN')
  if (key) headers.set('x-api-key', key)
  if (token) headers.set('authorization', `Bearer ${token}`)
  if (setting(env, 'CLAUDE_CODE_ATTRIBUTION_HEADER') !== '0') headers.set('user-agent', `${App_Name}/${APP_VERSION}`)
  for (const [name, value] of customHeaders(env)) {
    if (name === 'anthropic-beta') headers.append(name, value)
    else headers.set(name, value)
  }
  return headers
}

/** A line that is no event is skipped; a stream of nothing else counts as broken off. */
function parseEvent(data: string): ApiStreamEvent | undefined {
  try {
    const event: unknown = JSON.parse(data)
    // The stream is the endpoint's own; unknown kinds of events do no harm further on.
    return typeof event === 'object' && event !== null && 'type' in event ? (event as ApiStreamEvent) : undefined
  } catch {
    return undefined
  }
}

const requestIdOf = (reply: Response): string | undefined =>
  reply.headers.get('request-id') ?? reply.headers.get('x-request-id') ?? undefined

async function refusalOf(reply: Response): Promise<ApiFailure> {
  const text = await reply.text().catch(() => '')
  const details = { status: reply.status, statusText: reply.statusText || undefined, requestId: requestIdOf(reply) }
  if (looksLikeHtmlPayload(text.toLowerCase())) {
    const message = buildProxyErrorMessage(text, `${reply.status} ${text}`)
    return new ApiFailure(message, { ...details, errorType: 'proxy_error', isHtmlPage: true })
  }
  const error = errorBodyOf(text)
  const message = error.message || text.trim().slice(0, 1_000) || reply.statusText || 'The endpoint gave no reason.'
  return new ApiFailure(message, { ...details, errorType: error.type ?? 'error' })
}

/** Endpoints report errors as {error: {type, message}}, {error: "text"} or {message: "text"}. */
function errorBodyOf(text: string): { type?: string; message?: string } {
  try {
    const body = JSON.parse(text)
    const error = body?.error ?? body
    if (typeof error === 'string') return { message: error }
    return {
      type: typeof error?.type === 'string' ? error.type : undefined,
      message: typeof error?.message === 'string' ? error.message : undefined,
    }
  } catch {
    return {}
  }
}
