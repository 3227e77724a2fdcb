/*
 * Downloads a role template over HTTP or HTTPS into a file. Redirects are followed by hand, so
 * that each new address passes the same check as the first. The body goes to disk piece by piece
 * while its size is counted, and too large a one ends in an error. `downloadStoreTemplate` chooses
 * the file name and folder, and `downloadFile` does the transfer.
 */
import { createWriteStream } from 'node:fs'
import { get as getHttp, type IncomingMessage } from 'node:http'
import { get as getHttps } from 'node:https'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { StoreTemplateDownloadInput, StoreTemplateDownloadResult } from '../../common/digital-humans/role-template'
import { inHandedFolder } from './handed-folders'
import { requireInput, toSafeTemplateFileName, toText } from './naming'
import { ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES } from './zip-format'

/** Without any activity; a download that keeps coming may take as long as it needs. */
const STORE_TEMPLATE_DOWNLOAD_TIMEOUT_MS = 60_000
const MAX_REDIRECTS = 10

export async function downloadStoreTemplate(input: StoreTemplateDownloadInput): Promise<StoreTemplateDownloadResult> {
  const id = requireInput(input.id, '缺少数字人职业模板 ID')
  const address = requireInput(input.downloadUrl, '缺少数字人职业模板下载地址')
  // `.zip` is cut off because it is added again below. With no name left, id and version take its
  // place, as in `t1@latest` for a template without a version.
  const name = toText(input.fileName).replace(/\.zip$/i, '') || `${id}@${toText(input.version) || 'latest'}`
  return inHandedFolder('store', async tempDir => {
    const templatePath = join(tempDir, `${toSafeTemplateFileName(name)}.zip`)
    return { templatePath, bytes: await downloadFile(address, templatePath) }
  })
}

/**
 * Answers the number of bytes. A failure may leave a part of the file, so callers give it a folder that they remove.
 * Not by `fetch`, which unpacks compressed bodies, so that their digest fails, and follows redirects unchecked.
 */
export async function downloadFile(
  address: string,
  outputPath: string,
  timeout = STORE_TEMPLATE_DOWNLOAD_TIMEOUT_MS,
): Promise<number> {
  let url = validateHttpUrl(address)
  // `<=` allows the first request and ten redirects after it, eleven requests in all.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await request(url, timeout)
    const { statusCode: status = 0, headers } = response
    if (status >= 200 && status < 300) return saveBody(response, outputPath)
    // An answer whose body is not read would otherwise hold its connection open.
    response.destroy()
    if (status < 300 || status >= 400 || !headers.location) throw new Error(`下载数字人模板失败：HTTP ${status}`)
    // A location may be relative, such as `/b.zip`, and is resolved against the address that sent
    // it, not the first one.
    url = validateHttpUrl(headers.location, url)
  }
  throw new Error('下载失败：重定向次数过多')
}

function validateHttpUrl(address: string, base?: URL): URL {
  if (!URL.canParse(address, base?.href)) throw new Error('数字人模板下载地址不是有效 URL')
  const url = new URL(address, base)
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error('数字人模板下载地址仅支持 http/https')
  return url
}

const request = (url: URL, timeout: number): Promise<IncomingMessage> =>
  new Promise((resolve, reject) => {
    let response: IncomingMessage | undefined
    const sent = (url.protocol === 'https:' ? getHttps : getHttp)(url, { timeout }, begun => {
      response = begun
      resolve(begun)
    })
    sent.on('error', reject)
    // Before the headers arrive, destroying the request rejects the promise. Afterwards the
    // promise is settled, so the response is destroyed instead and the error surfaces while
    // `saveBody` reads.
    sent.on('timeout', () => (response ?? sent).destroy(new Error('下载数字人模板超时')))
  })

async function saveBody(response: IncomingMessage, outputPath: string): Promise<number> {
  let bytes = 0
  // Counts the bytes that really arrive, whatever the headers announce. The piece that crosses the
  // limit is not passed on to the file.
  async function* counted(pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      bytes += piece.length
      if (bytes > ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES) throw new Error('数字人模板文件过大')
      yield piece
    }
  }
  try {
    await pipeline(counted(response), createWriteStream(outputPath))
  } catch (cause) {
    // Node says no more than "aborted".
    const isCut = (cause as NodeJS.ErrnoException).code === 'ECONNRESET'
    throw isCut ? new Error('下载失败：连接中断，请重试', { cause }) : cause
  } finally {
    response.destroy()
  }
  return bytes
}
