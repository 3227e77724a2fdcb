import { isUtf8 } from 'node:buffer'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { createToolServer, type ToolDefinition, tool } from '../../../platform/agent-sdk'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import { readBody } from '../../../platform/read-body'
import { debug } from '../../logging/debug-logger'
import { blankOut } from '../blank-out'
import { formatBytes, looksLikeBinary } from '../results/binary-content'
import { guardLargeResult, type Summarize } from '../results/large-result-guard'
import { fetchApi } from './api-fetch'
import {
  type ApiAuth,
  type ApiCredential,
  type ApiMethod,
  buildHeaders,
  buildUrl,
  isTokenGetter,
  layHeaders,
  type TokenGetter,
} from './api-request'

const MAX_DOWNLOAD_SIZE = 500 * 1024 * 1024
const LOGGED_BODY_LENGTH = 200
const MASK = '***'

export interface ApiConfig {
  /** The source's slug. */
  name: string
  baseUrl: string
  /** The source's guide; empty when it has none. */
  documentation: string
  docsUrl?: string
  defaultHeaders?: Record<string, string>
  auth?: ApiAuth
}

const requestFields = {
  path: z.string().describe('API endpoint path, e.g., "/search" or "/v1/completions"'),
  method: z
    .enum(['GET', 'POST', 'PUT', 'DELETE', 'PATCH'])
    .describe('HTTP method - check documentation for correct method per endpoint'),
  params: z
    .record(z.string(), z.unknown())
    .optional()
    .describe(
      'Request body (POST/PUT/PATCH) or query parameters (GET). For a body that is not JSON, pass _rawBody (sent unchanged) and _contentType (defaults to "text/plain")',
    ),
  _intent: z
    .string()
    .optional()
    .describe('REQUIRED: Describe what you are trying to accomplish with this API call (1-2 sentences)'),
}

interface ApiCall {
  path: string
  method: ApiMethod
  params?: Record<string, unknown>
  _intent?: string
}

/** The tool server of a REST API. Its one tool reaches every endpoint. */
export function createApiServer(
  config: ApiConfig,
  credential: ApiCredential | TokenGetter,
  sessionPath?: string,
  summarize?: Summarize,
): InProcessServerConfig {
  debug(`[api-tools] Creating server for ${config.name}${sessionPath ? ` (session: ${sessionPath})` : ''}`)
  return createToolServer({
    name: `api_${config.name}`,
    version: '1.0.0',
    tools: [createApiTool(config, credential, sessionPath, summarize)],
  })
}

/** Without a session's folder its results are handed over as they are, whatever their size. */
export function createApiTool(
  config: ApiConfig,
  credential: ApiCredential | TokenGetter,
  sessionPath?: string,
  summarize?: Summarize,
): ToolDefinition {
  const toolName = `api_${config.name}`
  debug(`[api-tools] Creating flexible tool: ${toolName}`)

  const call = async (request: ApiCall, signal: AbortSignal): Promise<CallToolResult> => {
    let key = isTokenGetter(credential) ? await credential() : credential
    let response = await send(config, key, request, signal)
    if (response.status === 401 && isTokenGetter(credential) && typeof key === 'string') {
      // The service may have forgotten the token before its time.
      const renewed = await credential(key).catch(() => key)
      if (renewed !== key) {
        await response.body?.cancel()
        key = renewed
        response = await send(config, key, request, signal)
      }
    }
    const bytes = await readBody(response, MAX_DOWNLOAD_SIZE)
    if (!bytes) {
      const announcedSize = Number.parseInt(response.headers.get('content-length') ?? '', 10)
      const size = announcedSize ? formatBytes(announcedSize) : 'it'
      return failure(
        `Response too large: ${size} exceeds ${formatBytes(MAX_DOWNLOAD_SIZE)} limit. Use a streaming download tool for large files.`,
      )
    }
    const body = decodeOlderText(bytes, response.headers.get('content-type')) ?? bytes
    if (!response.ok) {
      const text = blankOut(body.toString(), typeof key === 'string' ? [key] : Object.values(key))
      debug(`[api-tools] ${config.name} error ${response.status}: ${text.slice(0, LOGGED_BODY_LENGTH)}`)
      return failure(`API Error ${response.status}: ${text}`)
    }
    const { params: input, _intent: intent } = request
    const notice = sessionPath && (await guardLargeResult(body, { sessionPath, toolName, input, intent, summarize }))
    return { content: [{ type: 'text', text: notice || body.toString() }] }
  }

  return tool(toolName, buildToolDescription(config), requestFields, async (request, { signal }) => {
    try {
      return await call(request, signal)
    } catch (error) {
      const message = reasonOf(error)
      debug(`[api-tools] ${config.name} request failed: ${message}`)
      return failure(`Request failed: ${message}`)
    }
  })
}

/** A failed connection says "fetch failed" and keeps the reason in its cause. */
function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return 'Unknown error'
  const { message, cause } = error
  // With several addresses tried, only the code is left.
  const reason = cause instanceof Error ? cause.message || ('code' in cause && cause.code) : ''
  return reason ? `${message}: ${reason}` : message
}

/** Some services still answer in GBK and the like, and say so. Others name an encoding that they don't use. */
function decodeOlderText(bytes: Buffer, contentType: string | null): string | undefined {
  const charset = /;\s*charset="?([\w-]+)/i.exec(contentType ?? '')?.[1]
  if (!charset || isUtf8(bytes) || looksLikeBinary(bytes)) return undefined
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return undefined
  }
}

export function buildToolDescription({ name, baseUrl, documentation, docsUrl }: ApiConfig): string {
  const introduction = `Make authenticated requests to ${name} API (${baseUrl})

Authentication is handled automatically - just specify path, method, and params.
For bodies that are not JSON, pass \`_rawBody\` in params, with an optional \`_contentType\` (e.g., "text/plain"). The \`_rawBody\` value is sent unchanged, without JSON encoding.

`
  if (!documentation) {
    return `${introduction}This API has no documentation.`
  }
  return `${introduction}${documentation}${docsUrl ? `\n\nOfficial docs: ${docsUrl}` : ''}

**Binary Files:** Binary responses (PDFs, images, archives, etc.) are detected and saved to the session downloads folder. You receive a message with the file path and size. Reference this path when telling users about downloaded files.`
}

function send(config: ApiConfig, credential: ApiCredential, call: ApiCall, signal: AbortSignal): Promise<Response> {
  const { name, baseUrl, auth, defaultHeaders } = config
  const { path, method, params } = call
  const addressWith = (key: ApiCredential) => buildUrl(baseUrl, path, method, params, auth, key)
  debug(`[api-tools] ${name}: ${method} ${addressWith(credential && MASK)}`)

  const { body, contentType } = buildBody(method, params)
  const headers = layHeaders(
    buildHeaders(auth, credential, defaultHeaders),
    contentType ? { 'Content-Type': contentType } : {},
  )
  if (contentType) debug(`[api-tools] ${name}: raw body (${contentType}): ${body?.slice(0, LOGGED_BODY_LENGTH)}`)
  debug(`[api-tools] ${name}: headers=${JSON.stringify(maskValues(headers))}, bodyLength=${body?.length ?? 0}`)

  return fetchApi(new URL(addressWith(credential)), { method, headers: sendableHeaders(headers), body, signal })
}

/** The content type is given for raw bodies only. */
function buildBody(method: ApiMethod, params: ApiCall['params']): { body?: string; contentType?: string } {
  if (method === 'GET' || !params || Object.keys(params).length === 0) return {}
  const { _rawBody: rawBody, _contentType: contentType } = params
  if (typeof rawBody !== 'string') return { body: JSON.stringify(params) }
  return { body: rawBody, contentType: typeof contentType === 'string' ? contentType : 'text/plain' }
}

/** The platform's own error quotes the value, which may be a key that was pasted with a line break. */
function sendableHeaders(entries: Record<string, string>): Headers {
  const headers = new Headers()
  for (const [name, value] of Object.entries(entries)) {
    try {
      headers.set(name, value)
    } catch {
      throw new Error(`The header ${name} holds characters that cannot be sent`)
    }
  }
  return headers
}

/** Default headers may be as secret as the credential. */
const maskValues = (headers: Record<string, string>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, /^(accept|content-type)$/i.test(name) ? value : MASK]),
  )

const failure = (text: string): CallToolResult => ({ content: [{ type: 'text', text }], isError: true })
