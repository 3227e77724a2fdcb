import { z } from 'zod'
import { type CloudResponse, type Endpoint, placeRequest } from '../../common/cloud/endpoint'
import { getCurrentAuthProfile } from '../account/current-profile'
import { log } from '../logging/product-log'
import { type CloudRequest, request } from './cloud-request'

const cloudResponse = z.looseObject({
  code: z.union([z.string(), z.number()]),
  msg: z.string().nullish(),
  result: z.unknown().optional(),
  data: z.unknown().optional(),
})

/** After so much silence the cloud counts as gone. A long answer may take longer. */
const LONGEST_SILENCE_MS = 30_000

export type HttpRequest = Pick<CloudRequest, 'url' | 'method' | 'params' | 'data' | 'headers' | 'timeout'>

/** The cloud was reached but gave nothing to work with. */
export class CloudRefusal extends Error {
  constructor(
    readonly envelope: CloudResponse,
    message = envelope.msg || '云服务拒绝了请求',
  ) {
    super(message)
  }
}

/** The main process's way to the cloud, in the name of whoever is signed in. */
export class HttpRequestClient {
  /** Fails unless the cloud answers "success". */
  async request(description: HttpRequest): Promise<CloudResponse> {
    // A user whose profile can't be read must not go out as a stranger.
    getCurrentAuthProfile()
    const headers = { 'Content-Type': 'application/json', Accept: 'application/json', ...description.headers }
    const envelope = await exchange({ ...description, headers })
    log.info(`[cloud] ${description.url.split('?')[0]} code=${envelope.code} msg=${envelope.msg}`)
    if (envelope.code !== 'success') throw new CloudRefusal(envelope)
    return envelope
  }

  /** Calls one of the endpoints of `common/cloud/`. The schema checks the result. */
  async ask<Q extends object, R>(endpoint: Endpoint<Q, R>, query: Q, schema: z.ZodType<R>): Promise<R> {
    const envelope = await this.request(placeRequest(endpoint, query))
    const result = schema.safeParse(envelope.result ?? envelope.data)
    if (!result.success) throw new CloudRefusal(envelope, '云服务的回答不完整')
    return result.data
  }
}

async function exchange({ timeout = LONGEST_SILENCE_MS, ...description }: HttpRequest): Promise<CloudResponse> {
  try {
    const { data } = await request({ ...description, idleTimeout: timeout })
    const envelope = cloudResponse.safeParse(data)
    if (!envelope.success) throw new Error('云服务返回了无法识别的内容')
    return { ...envelope.data, msg: envelope.data.msg ?? '' }
  } catch (error) {
    // Only the text: the error also holds what the server answered.
    log.error('response error', error instanceof Error ? error.message : error)
    throw error
  }
}
