import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { CloudResponse } from '../../common/cloud/endpoint'
import { errorText } from '../../common/error-text'
import { runtimeResourcesRoot } from '../store/resources'
import { CloudRefusal, type HttpRequestClient } from './cloud-http-client'
import { pythonTask } from './payload-cipher'

const httpRequest = z.object({
  url: z.string().min(1),
  method: z.string().optional(),
  params: z.record(z.string(), z.unknown()).optional(),
  data: z.unknown().optional(),
  headers: z.record(z.string(), z.string()).optional(),
  timeout: z.number().optional(),
})

/** Lets the pages use the payload cipher and the main process's way to the cloud. */
export class UtilityService {
  constructor(private readonly client: HttpRequestClient) {}

  encrypt(data: unknown): string {
    return pythonTask.encrypt(data, true)
  }

  decrypt(text: string): string {
    return pythonTask.decrypt(text, true)
  }

  /** Shows whether cloud and program share a key: the blank flow document there and back, in both forms. */
  async debugAesRoundTrip(): Promise<
    Record<'encrypt' | 'decrypt' | 'noCompresseEncrypt' | 'noCompresseDecrypt', string>
  > {
    const document = await readFile(join(runtimeResourcesRoot(), 'tasks/origin_schema.json'), 'utf8').catch(() => ({
      key: '0'.repeat(32),
      iv: '0'.repeat(16),
    }))
    const encrypt = pythonTask.encrypt(document)
    const noCompresseEncrypt = pythonTask.encrypt(document, true)
    return {
      encrypt,
      decrypt: pythonTask.decrypt(encrypt),
      noCompresseEncrypt,
      noCompresseDecrypt: pythonTask.decrypt(noCompresseEncrypt, true),
    }
  }

  /** Takes the description of a request or its JSON text. */
  async requestHttp(description: unknown): Promise<CloudResponse | { error: unknown }> {
    const parsed = httpRequest.safeParse(typeof description === 'string' ? parseJson(description) : description)
    if (!parsed.success) return { error: 'HTTP 请求参数无效' }
    try {
      return await this.client.request(parsed.data)
    } catch (error) {
      if (error instanceof CloudRefusal) return { error: error.envelope }
      return { error: errorText(error) }
    }
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
