import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { LlmBootstrap } from '../../common/cloud/account'
import { cutText } from '../../common/cut-text'
import { codeOfReply } from '../../common/sessions/parse-error'
import { sha256 } from '../sha256'
import { readBody, sendJson } from './http'
import type { PracticeModel } from './practice-model/practice-model'
import type { Account } from './records/accounts'
import type { ModelProvider } from './settings'
import type { SignedKeys } from './signed-keys'

/** No real model's name, so that the composer says who answers. */
const PRACTICE_MODEL_NAME = 'practice-model'

const PASSED_ON = ['content-type', 'accept', 'anthropic-version', 'anthropic-beta']
const HANDED_BACK = ['content-type', 'request-id', 'x-request-id', 'retry-after']

const LONGEST_QUOTE = 300

const failure = (type: string, message: string) => ({ type: 'error', error: { type, message } })

/** The account's language models: those of a provider, or the built-in practice model. */
export class ModelGateway {
  constructor(
    private readonly baseUrl: string,
    private readonly keys: SignedKeys,
    private readonly practiceModel: PracticeModel,
    private readonly provider?: ModelProvider,
  ) {}

  /** The same for an account until the settings or its key change, so that the program has nothing to write. */
  bootstrap(account: Account): LlmBootstrap {
    const models = this.provider?.models ?? [PRACTICE_MODEL_NAME]
    const virtualKey = this.keys.issue('model', account.id)
    const source = JSON.stringify([this.baseUrl, this.provider?.url, models, virtualKey])
    return {
      gatewayBaseUrl: `${this.baseUrl}/model/`,
      virtualKey,
      modelOffers: models.map(code => ({ code })),
      bootstrapRevision: sha256(source).slice(0, 16),
      state: 'PROVISIONED',
    }
  }

  async serve(request: IncomingMessage, response: ServerResponse, { pathname }: URL): Promise<void> {
    if (this.keys.accountOf('model', request.headers.authorization) === undefined) {
      return sendJson(
        response,
        401,
        failure('authentication_error', '模型密钥无效或登录已过期，请退出登录后重新登录。'),
      )
    }
    if (request.method !== 'POST' || pathname !== '/model/v1/messages') {
      return sendJson(response, 404, failure('not_found_error', `模型网关没有这个地址：${pathname}`))
    }
    const body = await readBody(request)
    if (!body) return sendJson(response, 413, failure('request_too_large', '请求内容过大，模型网关无法处理。'))
    if (this.provider) await forward(this.provider, request, body, response)
    else await this.practiceModel.answer(body, request.headers, response)
  }
}

/** Request and reply stay as they are; only the key is the provider's, and only here it is known where that stands. */
async function forward(
  { url, key, auth }: ModelProvider,
  request: IncomingMessage,
  body: Buffer,
  response: ServerResponse,
): Promise<void> {
  const left = new AbortController()
  response.once('close', () => left.abort())
  const headers = new Headers(auth === 'bearer' ? { authorization: `Bearer ${key}` } : { 'x-api-key': key })
  for (const name of PASSED_ON) {
    const value = request.headers[name]
    if (value) headers.set(name, String(value))
  }
  let reply: Response
  try {
    reply = await fetch(messagesAddress(url), { method: 'POST', headers, body, signal: left.signal })
  } catch (error) {
    if (left.signal.aborted) return
    const reason = error instanceof Error && error.cause instanceof Error ? error.cause.message : String(error)
    const message = `连接不上模型服务 ${new URL(url).host}（${reason}）。请检查网络、代理和本地云端设置（settings.json）中的模型地址。`
    return sendJson(response, 502, failure('api_error', message))
  }
  // Some providers quote the key that they refuse.
  if (reply.status === 401)
    return sendJson(response, 401, explainRefusedKey(url, (await reply.text()).replaceAll(key, '***')))
  const handedBack = HANDED_BACK.flatMap(name => {
    const value = reply.headers.get(name)
    return value ? [[name, value] as const] : []
  })
  response.writeHead(reply.status, Object.fromEntries(handedBack))
  if (!reply.body) return void response.end()
  // Either side may leave in the middle; the other then sees a broken stream, as it would without this gateway.
  await pipeline(Readable.fromWeb(reply.body), response).catch(() => response.destroy())
}

/** A refusal for another reason than the key, such as an empty account, keeps its words. */
function explainRefusedKey(url: string, reply: string): object {
  const words = cutText(/"message"\s*:\s*"((?:[^"\\]|\\.)*)"/.exec(reply)?.[1] ?? reply, LONGEST_QUOTE)
  const isAboutKey = ['invalid_api_key', 'expired_oauth_token'].includes(codeOfReply(401, words))
  const advice = `模型服务 ${new URL(url).host} 不接受您填写的密钥（${words}）。请检查 settings.json 里的密钥，改好后重新启动程序。`
  return failure('authentication_error', isAboutKey ? advice : words)
}

/** Providers give their address with or without the version at its end. */
function messagesAddress(url: string): string {
  const base = url.replace(/\/+$/, '')
  return base.endsWith('/v1') ? `${base}/messages` : `${base}/v1/messages`
}
