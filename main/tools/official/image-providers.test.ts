/*
 * Runs the providers that the environment selects against a local HTTP server, so requests and
 * downloads go through real fetch calls. A test puts the provider's answer in `reply`, calls
 * `generate`, and then compares the images or the error with what it expects. The server leaves
 * the last POST in `received`, where the request can be checked. `address` is filled in once the
 * server listens, so the environments that contain it are built by functions inside the tests. The
 * mock provider at the end needs no server.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import sharp from 'sharp'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { normalizeOfficialImageGenerationArgs } from './image-input'
import { resolveOfficialImageGenerationProvider } from './resolve-image-provider'

/** Plays both providers and the place where they keep their images. */
const service = createServer(async (request, response) => {
  // A GET is the download of an image and a POST is a generation request. The image's text names
  // its path, so a test can tell which address was fetched and in what order the results came
  // back.
  const { url = '', method, headers } = request
  if (method === 'GET') {
    response.writeHead(url === '/gone' ? 404 : 200).end(`image of ${url}`)
    return
  }
  // Stored before the answer goes out, so it is set by the time `generate` settles. Downloads
  // return earlier and leave it alone.
  received = { url, headers, body: await json(request) }
  response.writeHead(reply.status ?? 200, { 'x-request-id': 'r1' }).end(JSON.stringify(reply.body))
})
let received: { url: string; headers: IncomingHttpHeaders; body: unknown }
let reply: { status?: number; body: unknown }
let address: string

beforeAll(async () => {
  // Port 0 lets the system pick a free port, which is known only after listening has begun.
  await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
})
afterAll(() => {
  // Connections that fetch keeps open could otherwise hold up the closing of the server.
  service.closeAllConnections()
  service.close()
})

/**
 * Arguments take the same way as in the tool, so defaults and the older `count` are covered too.
 * As the function is async, an error thrown while choosing the provider also arrives as a
 * rejection.
 */
const generate = async (environment: Record<string, string | undefined>, args: object = {}) => {
  const provider = resolveOfficialImageGenerationProvider(environment)
  const { images } = await provider.generate(normalizeOfficialImageGenerationArgs({ prompt: 'a fox', ...args }))
  return images
}
/**
 * The slash at the end of the base address has to go before the path is added, or the request
 * would arrive at `/v1//images/generations`. An empty model counts as none and gives
 * `gpt-image-1`.
 */
const openai = (model = '') => ({
  DRELLIS_IMAGE_PROVIDER: 'openai',
  OPENAI_API_KEY: 'key',
  OPENAI_BASE_URL: `${address}/v1/`,
  DRELLIS_IMAGE_MODEL: model,
})
/**
 * The blanks and the capital in the name must not matter: this selects the provider that calls
 * itself `qwen`.
 */
const qwen = () => ({
  DRELLIS_IMAGE_PROVIDER: ' Wan ',
  DASHSCOPE_API_KEY: 'key',
  DASHSCOPE_BASE_URL: `${address}/qwen`,
})

describe('OpenAI', () => {
  beforeEach(() => {
    // One entry of each kind, so both the decoding and the download are used in a single call.
    reply = { body: { data: [{ b64_json: Buffer.from('inline').toString('base64') }, { url: `${address}/b` }] } }
  })

  it('gives images inline and by address', async () => {
    const images = await generate(openai(), { n: 2, size: '1024x1536', quality: 'high' })
    expect(received).toMatchObject({ url: '/v1/images/generations', headers: { authorization: 'Bearer key' } })
    expect(received.body).toEqual({
      model: 'gpt-image-1',
      prompt: 'a fox',
      n: 2,
      size: '1024x1536',
      quality: 'high',
      output_format: 'png',
    })
    expect(images.map(({ data }) => String(data))).toEqual(['inline', 'image of /b'])
    expect(images[0]).toMatchObject({ width: 1024, height: 1536, provider: 'openai', extension: 'png' })
  })

  it.each([
    ['GPT-Image-1', { output_format: 'png' }],
    ['gpt-image-2', {}],
    ['dall-e-3', { response_format: 'b64_json' }],
  ])('asks %s for a format that it knows', async (model, format) => {
    await generate(openai(model))
    // The default quality `auto` is left out of the request, so the exact comparison has no such
    // field.
    expect(received.body).toEqual({ model, prompt: 'a fox', n: 1, size: '2048x2048', ...format })
  })
})

describe('Qwen', () => {
  const content = (...images: string[]) => ({
    output: { choices: [{ message: { content: images.map(image => ({ image: address + image })) } }] },
  })

  it('gives images by address', async () => {
    reply = { body: content('/a', '/b') }
    // The older `count` becomes `n`, the seed 0 must survive although it is falsy, and the blank
    // negative prompt is trimmed to nothing and left out.
    const images = await generate(qwen(), { size: '2688x1536', count: 2, seed: 0, negative_prompt: ' ' })
    expect(received).toMatchObject({ url: '/qwen', headers: { authorization: 'Bearer key' } })
    expect(received.body).toEqual({
      model: 'qwen-image-2.0-pro',
      input: { messages: [{ role: 'user', content: [{ text: 'a fox' }] }] },
      parameters: { size: '2688*1536', n: 2, prompt_extend: true, watermark: false, seed: 0 },
    })
    expect(images.map(({ data }) => String(data))).toEqual(['image of /a', 'image of /b'])
  })

  it('fails when one of them is gone', async () => {
    reply = { body: content('/a', '/gone') }
    // The status is that of the failed download, not the 200 of the generation request before it.
    await expect(generate(qwen())).rejects.toMatchObject({ message: '图片生成失败，请调整描述后重试。', status: 404 })
  })
})

it.each([
  ['qwen', { body: { code: 'DataInspectionFailed', message: 'Unsafe content' } }, '这张图片无法生成，请换一种描述。'],
  ['qwen', { body: { code: 'InvalidApiKey' } }, '图片生成暂不可用，请稍后再试。'],
  ['qwen', { body: { status_code: 500 } }, '图片生成失败，请调整描述后重试。'],
  ['qwen', { body: {} }, '图片生成失败，请调整描述后重试。'],
  ['openai', { status: 400, body: { error: { code: 'moderation_blocked' } } }, '这张图片无法生成，请换一种描述。'],
  ['openai', { status: 401, body: 'no record' }, '图片生成暂不可用，请稍后再试。'],
  ['openai', { status: 400, body: { error: { message: 'No api key' } } }, '图片生成失败，请调整描述后重试。'],
])('explains a refusal by %s: %j', async (name, refusal, message) => {
  // Words about content win over the rest: `Unsafe content` is a refusal. `InvalidApiKey` comes
  // with the status 200, so the text alone reveals the key trouble. OpenAI's `No api key` with 400
  // stays a plain failure, because that provider passes no pattern for keys.
  reply = refusal
  const environment = name === 'qwen' ? qwen() : openai()
  await expect(generate(environment)).rejects.toMatchObject({ message, provider: name, requestId: 'r1' })
})

it.each([{ DRELLIS_IMAGE_PROVIDER: 'other' }, { DRELLIS_IMAGE_PROVIDER: 'openai' }, { DASHSCOPE_API_KEY: 'key' }])(
  'is not available with %j',
  async environment => {
    await expect(generate(environment)).rejects.toThrow('图片生成暂不可用，请稍后再试。')
  },
)

it('draws placeholders that are images', async () => {
  const environment = { DRELLIS_IMAGE_PROVIDER: 'mock' }
  const args = { size: '1024x1024', n: 2 }
  const [first, second] = await generate(environment, args)
  const [again] = await generate(environment, { ...args, n: 1 })
  // The number of images plays no part in the colours, while the index does: image 0 is the same
  // in both calls and differs from image 1.
  expect(first?.data.equals(again?.data ?? Buffer.of())).toBe(true)
  expect(first?.data.equals(second?.data ?? Buffer.of())).toBe(false)
  const { data: pixels, info } = await sharp(first?.data).raw().toBuffer({ resolveWithObject: true })
  expect(info).toMatchObject({ width: 1024, height: 1024, channels: 4 })
  // At x = 0 and y = 0 the gradients add nothing, so the first pixel is the first three bytes of
  // the hash, with the alpha 255.
  expect([...pixels.subarray(0, 4)]).toEqual([...createHash('sha256').update('a fox:0').digest().subarray(0, 3), 255])
})
