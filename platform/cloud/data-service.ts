/*
 * Trades a login token for a short-lived access token, and answers MCP requests that carry such a
 * token with a few built-in sample figures. A client first posts the exchange form, then sends the
 * issued token as the authorization header of its MCP calls. Both steps name the purpose 'data' to
 * the same key service, so what one issues the other can check. No state is kept here between
 * requests.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { z } from 'zod'
import { APP_VERSION } from '../../common/app-constants'
import { readBody, readJson, sendJson } from './http'
import type { Accounts } from './records/accounts'
import type { SignedKeys } from './signed-keys'

/**
 * In seconds, as expires_in requires; issuing multiplies by 1000 because Date.now() counts
 * milliseconds.
 */
const TOKEN_LIFETIME_S = 60 * 60

const Exchange = z.object({
  grant_type: z.literal('urn:ietf:params:oauth:grant-type:token-exchange'),
  client_id: z.literal('tml-product'),
  subject_token: z.string().min(1),
  subject_token_type: z.literal('urn:tml:params:oauth:token-type:login-token'),
  resource: z.string().min(1),
})

/** The data service of official connectors: it takes tokens that a login was exchanged for. */
export class DataService {
  constructor(
    private readonly accounts: Accounts,
    private readonly keys: SignedKeys,
  ) {}

  async exchangeToken(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A body that is too large comes back as undefined and yields no fields, so it ends in the
    // same 400 as an incomplete form. If a field is repeated, its last value counts.
    const fields = new URLSearchParams((await readBody(request))?.toString('utf8'))
    const exchange = Exchange.safeParse(Object.fromEntries(fields))
    if (!exchange.success) {
      return sendJson(response, 400, { error: 'invalid_request', error_description: '令牌置换请求不完整。' })
    }
    const account = this.accounts.findByToken(exchange.data.subject_token)
    if (!account) {
      return sendJson(response, 400, { error: 'invalid_grant', error_description: '登录已过期，请重新登录。' })
    }
    sendJson(response, 200, {
      access_token: this.keys.issue('data', account.id, Date.now() + TOKEN_LIFETIME_S * 1000),
      issued_token_type: 'urn:ietf:params:oauth:token-type:access_token',
      token_type: 'Bearer',
      expires_in: TOKEN_LIFETIME_S,
    })
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (this.keys.accountOf('data', request.headers.authorization) === undefined) {
      response.setHeader('www-authenticate', 'Bearer error="invalid_token"')
      return sendJson(response, 401, { error: 'invalid_token', error_description: '访问令牌无效或已过期。' })
    }
    // Each request stands alone, so that a restart breaks no connection.
    const server = createTools()
    // Without a session id generator the transport is stateless, and it replies with plain JSON
    // instead of an event stream.
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined, enableJsonResponse: true })
    // Registered before the first await below, so the server is also closed when the client hangs
    // up early.
    response.once('close', () => void server.close())
    await server.connect(transport)
    // The request stream can be read only once, so the parsed body is handed over. Bad or
    // oversized JSON rejects with a Refusal, which is left to the caller.
    await transport.handleRequest(request, response, request.method === 'POST' ? await readJson(request) : undefined)
  }
}

/**
 * Seven daily counts per brand; the share is a fraction, so 0.82 means 82 percent.
 */
const BRANDS = [
  { brand: '青禾茶饮', industry: '餐饮', mentions: [128, 141, 133, 162, 190, 175, 204], positiveShare: 0.82 },
  { brand: '木石家居', industry: '家居', mentions: [64, 59, 71, 68, 66, 80, 77], positiveShare: 0.74 },
  { brand: '远帆户外', industry: '运动', mentions: [92, 97, 88, 120, 143, 139, 151], positiveShare: 0.79 },
]
const NOTE = '内置示例数据，仅供练习。'

function createTools(): McpServer {
  const server = new McpServer({ name: 'korvane-practice-data', version: APP_VERSION })
  const annotations = { readOnlyHint: true }
  const answer = (data: object) => ({
    content: [{ type: 'text' as const, text: JSON.stringify({ note: NOTE, ...data }, null, 2) }],
  })

  server.registerTool('list_brands', { description: `列出可以查询的品牌。${NOTE}`, inputSchema: {}, annotations }, () =>
    answer({ brands: BRANDS.map(({ brand, industry }) => ({ brand, industry })) }),
  )
  server.registerTool(
    'brand_mentions',
    {
      description: `查询一个品牌最近七天每天被提到的次数和正面评价的比例。${NOTE}`,
      inputSchema: { brand: z.string().describe('品牌名称，来自 list_brands') },
      annotations,
    },
    ({ brand }) => {
      // The match is exact apart from surrounding spaces. An unknown name gives an error result
      // that points to list_brands, so the caller can correct itself.
      const found = BRANDS.find(entry => entry.brand === brand.trim())
      if (found) return answer({ brand: found.brand, days: found.mentions, positiveShare: found.positiveShare })
      return { isError: true, content: [{ type: 'text', text: `没有品牌“${brand}”。请先用 list_brands 查看名称。` }] }
    },
  )
  return server
}
