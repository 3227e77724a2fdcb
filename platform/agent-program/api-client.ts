/// <reference lib="es2024.string" />
import { setTimeout as pause } from 'node:timers/promises'
import { APP_VERSION, App_Name } from '../../common/app-constants'
import type { ApiStreamEvent } from '../agent-sdk/messages-api'
import { ApiFailure } from './api-failure'
import { customHeaders, messagesAddress, setting } from './environment'
import { learnOutputLimit, outputRoomIn, withinOutputLimit } from './output-limit'
import { installProviderRecorder, type RecordedCall } from './provider-recorder'
import { readReply } from './read-reply'
import { learnRefusedExtra, withAcceptedExtras } from './refused-extras'
import type { MessagesRequest } from './request-body'
import { type ReceivedResponse, ResponseAssembly } from './response-assembly'

export { ApiFailure }

/**
 * One entry for each retry: two pauses make three attempts, and another entry would add a fourth.
 */
const RETRY_PAUSES_MS = [1_000, 2_000]
/**
 * Also caps what the endpoint asks for.
 */
const LONGEST_PAUSE_MS = 60_000

export interface StreamSurroundings {
  env: NodeJS.ProcessEnv
  /**
   * Ends a running request as well as a pause, and its reason is then what the caller gets.
   */
  signal: AbortSignal
  /** Ends a pause between two attempts, but no running request. */
  interrupted?: AbortSignal
  /** Told before a pause that the endpoint has asked for. */
  onWait?: (seconds: number) => void
}

/**
 * Sends one request and resolves to the whole response. Every event is handed on as it comes;
 * after a break the next attempt starts with a `message_start` of its own.
 */
export async function streamResponse(
  request: MessagesRequest,
  surroundings: StreamSurroundings,
  onEvent: (event: ApiStreamEvent) => void = () => {},
): Promise<ReceivedResponse> {
  const recorder = installProviderRecorder()
  const url = messagesAddress(surroundings.env)
  if (!url) throw ApiFailure.noConnection()
  let first: RecordedCall | undefined
  let lastFailure: ApiFailure | undefined
  // Holds for this request alone and starts without a cap. Limits found by `learnOutputLimit` are
  // kept outside this function.
  let room = Number.POSITIVE_INFINITY
  for (let attempt = 1; ; attempt++) {
    // Built anew for each attempt, since the last refusal may have changed what is accepted.
    const body = withinOutputLimit(withAcceptedExtras(request.body), room)
    const json = JSON.stringify(body, withWholeCharacters)
    const call = recorder.startCall({ url, body, json, attempt, first, retryReason: lastFailure?.text })
    first ??= call
    try {
      const response = await sendOnce(url, json, request, surroundings, call, onEvent)
      call.succeeded(response)
      return response
    } catch (error) {
      // Comes first because an aborted `fetch` is wrapped as a failure without a status, which
      // would count as worth a retry.
      surroundings.signal.throwIfAborted()
      // What `onEvent` throws, for example, goes straight to the caller.
      if (!(error instanceof ApiFailure)) throw error
      call.failed(error)
      const { isAboutRequest, message } = error
      // If the message leaves room for 5000 tokens and 8192 were asked for, the request is sent
      // again with a cap of 5000. Room of zero, or no less than was asked for, can't help, and the
      // refusal is final.
      const left = isAboutRequest ? outputRoomIn(message) : undefined
      const canAdapt =
        left === undefined
          ? isAboutRequest && (learnOutputLimit(body, message) || learnRefusedExtra(body, message))
          : left > 0 && left < Number(body.max_tokens)
      if (canAdapt) {
        room = left ?? room
        lastFailure = error
        // Goes on without a pause but counts as an attempt: a 529 right after it waits 2 seconds,
        // not 1, and has one retry left.
        continue
      }
      // Undefined from the third attempt on, which ends the loop even for a failure that could be
      // retried.
      const wait = RETRY_PAUSES_MS[attempt - 1]
      if (!error.canRetry || wait === undefined) {
        throw error
      }
      lastFailure = error
      await pauseAfter(error, wait, surroundings)
    }
  }
}

/** The API takes half an emoji for broken JSON. */
const withWholeCharacters = (_: string, value: unknown) => (typeof value === 'string' ? value.toWellFormed() : value)

async function pauseAfter({ details }: ApiFailure, shortest: number, surroundings: StreamSurroundings): Promise<void> {
  const { signal, interrupted = signal, onWait } = surroundings
  // With a shortest pause of 1000 ms, a wish for 500 ms becomes 1000 and one for 90000 becomes
  // 60000, which `onWait` hears as 60 seconds.
  const wait = Math.min(Math.max(details.retryAfterMs ?? 0, shortest), LONGEST_PAUSE_MS)
  if (details.retryAfterMs) onWait?.(Math.ceil(wait / 1_000))
  // An abort rejects here, inside the `catch` block of `streamResponse`, and so leaves the loop
  // without another attempt.
  await pause(wait, undefined, { signal: AbortSignal.any([signal, interrupted]) })
}

async function sendOnce(
  url: string,
  json: string,
  request: MessagesRequest,
  { env, signal }: StreamSurroundings,
  call: RecordedCall,
  onEvent: (event: ApiStreamEvent) => void,
): Promise<ReceivedResponse> {
  let reply: Response
  try {
    reply = await fetch(url, { method: 'POST', headers: headersOf(request, env), body: json, signal })
  } catch (error) {
    throw ApiFailure.noReply(error)
  }
  call.replied(reply)
  const assembly = new ResponseAssembly()
  await readReply(reply, event => {
    // Only deltas count as tokens; a `message_start` may come well before the model writes
    // anything.
    if (event.type === 'content_block_delta') call.sawToken()
    assembly.take(event)
    onEvent(event)
  })
  return assembly.response()
}

function headersOf({ betas }: MessagesRequest, env: NodeJS.ProcessEnv): Headers {
  const headers = new Headers({ 'content-type': 'application/json', 'anthropic-version': '2023-06-01' })
  // Appending joins several betas in one header, where `set` would keep only the last.
  for (const beta of betas) headers.append('anthropic-beta', beta)
  const key = setting(env, 'ANTHROPIC_API_KEY')
  const token = setting(env, 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN')
  if (key) headers.set('x-api-key', key)
  if (token) headers.set('authorization', `Bearer ${token}`)
  if (setting(env, 'CLAUDE_CODE_ATTRIBUTION_HEADER') !== '0') headers.set('user-agent', `${App_Name}/${APP_VERSION}`)
  // Custom headers come last, so they can replace the key, the token or the user agent, while
  // their betas join those of the request.
  for (const [name, value] of customHeaders(env)) {
    if (name === 'anthropic-beta') headers.append(name, value)
    else headers.set(name, value)
  }
  return headers
}
