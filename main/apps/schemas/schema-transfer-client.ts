/*
 * Downloads with a plain fetch instead of the cloud client, and uploads in two steps: the cloud
 * names a pair of addresses, the bytes go to the first, and the second is returned for later
 * downloads.
 */
import { Readable } from 'node:stream'
import type { HttpRequestClient } from '../../cloud/cloud-http-client'
import { getUploadAddress, uploadOssFile } from '../../cloud/uploads'

const DOWNLOAD_TIMEOUT_MS = 30_000
const LARGEST_SCHEMA_BYTES = 32 * 1024 * 1024

/** Carries enciphered flows from and to the cloud's storage. */
export class SchemaTransferClient {
  constructor(private readonly cloud: HttpRequestClient) {}

  /** The address may be anybody's, so the user's login stays at home. */
  async downloadSchema(schemaUrl: string): Promise<Buffer> {
    // The time limit covers reading the body as well, not just the wait for the headers.
    const reply = await fetch(schemaUrl, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) })
    if (!reply.ok) {
      // Cancelling the unread body frees its connection.
      await reply.body?.cancel()
      throw new Error(`HTTP ${reply.status}`)
    }
    const parts: Uint8Array[] = []
    let size = 0
    for await (const part of reply.body ?? []) {
      // Counting while reading stops an oversized body early, whatever length its headers claim.
      size += part.length
      if (size > LARGEST_SCHEMA_BYTES) throw new Error('应用的流程文件过大')
      parts.push(part)
    }
    return Buffer.concat(parts)
  }

  async uploadSchema(fileName: string, encryptedData: string): Promise<{ downloadUrl: string }> {
    const contentType = 'text/plain'
    const { uploadUrl, downloadUrl } = await getUploadAddress(this.cloud, { contentType, type: 'app_schema', fileName })
    const bytes = Buffer.from(encryptedData)
    await uploadOssFile(uploadUrl, Readable.from(bytes), bytes.length, contentType)
    return { downloadUrl }
  }
}
