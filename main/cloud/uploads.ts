import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { request as httpRequest } from 'node:http'
import { request as httpsRequest } from 'node:https'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { z } from 'zod'
import { type UploadAddress, type UploadRequest, uploadAddress } from '../../common/cloud/files'
import type { UploadInput } from '../../common/ipc/channels/apps'
import { CloudRefusal, type HttpRequestClient } from './cloud-http-client'

const STALLED_AFTER_MS = 10_000

const addressSchema = z.object({ uploadUrl: z.string().min(1), downloadUrl: z.string().min(1) })

/** Puts files into the cloud's storage, which hands them out under an address of their own. */
export class AssetUploadService {
  constructor(private readonly client: HttpRequestClient) {}

  async upload({ path, name, type, uploadType }: UploadInput): Promise<{
    success: true
    downloadUrl: string
    fileName: string
  }> {
    const file = { contentType: type, type: uploadType || 'assets', fileName: name }
    const { size } = await stat(path)
    const { uploadUrl, downloadUrl } = await getUploadAddress(this.client, file)
    await uploadOssFile(uploadUrl, createReadStream(path), size, type)
    return { success: true, downloadUrl, fileName: name }
  }
}

export async function getUploadAddress(client: HttpRequestClient, file: UploadRequest): Promise<UploadAddress> {
  try {
    return await client.ask(uploadAddress, file, addressSchema)
  } catch (error) {
    // The network's own words for it are "fetch failed".
    if (error instanceof TypeError) throw new Error('无法连接服务，请检查网络后重试', { cause: error })
    if (!(error instanceof CloudRefusal)) throw error
    const { code, msg } = error.envelope
    throw new Error((code !== 'success' && msg) || '获取上传地址失败', { cause: error })
  }
}

/**
 * Sends the bytes to a presigned address, without the user's login. Such an address wants to know the length first.
 * An upload may take as long as it needs; only a connection on which nothing moves is given up.
 */
export function uploadOssFile(url: string, data: Readable, size: number, contentType: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const send = url.startsWith('https:') ? httpsRequest : httpRequest
    const headers = { 'Content-Type': contentType || 'application/json', 'Content-Length': size }
    const upload = send(url, { method: 'PUT', headers, timeout: STALLED_AFTER_MS }, reply => {
      reply.resume()
      const status = reply.statusCode ?? 0
      if (status >= 200 && status < 300) resolve()
      else reject(new Error(`HTTP ${status}`))
    })
    upload.once('timeout', () => upload.destroy(new Error('上传中断：连接长时间没有进展')))
    pipeline(data, upload).catch(reject)
  })
}
