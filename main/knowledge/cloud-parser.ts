/*
 * Turns a document into Markdown through MinerU and records each stage of an attempt for the
 * audit. A file goes to the light parsing first, unless its kind needs the precise one. If the
 * light parsing fails at its page limit and a token is set, the whole attempt is repeated with the
 * precise one. Each attempt checks the address, the token and the file, in this order, before
 * anything is uploaded.
 */
import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { errorText } from '../../common/error-text'
import { inMegabytes } from '../../common/limits'
import type { CloudParsingSettings } from '../../common/partners/profile'
import { mineruHosts } from '../config/endpoints'
import { log } from '../logging/product-log'
import { hasMineruPreciseAccess, validateMineruApiEndpoint } from './cloud-parsing-settings'
import { type KnowledgeImportFailureReasonCode, knowledgeImportFailureReasonCode } from './import-failure'
import {
  hasExtension,
  isMineruPreciseRequiredFile,
  type KnowledgeMediaType,
  supportsCloudExtractionFallback,
} from './media-type'
import { AGENT_API, type ParsingApi, PRECISE_API } from './parsing-apis'
import { ParsingRequests } from './parsing-requests'

const POLL_INTERVAL_MS = 2_000
const PAGE_LIMIT_ERROR = /page count exceeds API limit|20 pages|page_range/i
/**
 * userFacingCloudExtractionFailureReason finds both pieces of advice by comparing the whole text,
 * so they must be thrown unchanged, with nothing put before or after.
 */
const PAGE_LIMIT_ADVICE =
  '该 PDF 超过 MinerU 轻量解析 20 页限制；请在本地知识库高级设置中填写 MinerU 访问令牌启用精准解析，或拆分为 20 页以内后导入。'
const TOKEN_ADVICE = 'MinerU 精准解析需要访问令牌，请在本地知识库高级设置中填写。'

export interface KnowledgeCloudParser {
  /** The document as Markdown. */
  parse(path: string, mediaType: KnowledgeMediaType): Promise<string>
}

/** One stage of an attempt. It names neither the file nor the token. */
export interface KnowledgeCloudParsingAuditEvent {
  id: string
  createdAt: string
  provider: 'mineru'
  sourceId: string
  stage: 'blocked' | 'requested' | 'completed' | 'failed'
  fileSize: number
  mediaType: KnowledgeMediaType
  endpointHost: string
  reasonCode?: KnowledgeImportFailureReasonCode
  textChars?: number
}

export interface CloudParserOptions {
  /**
   * Without one, a random id is made for each parser, so both attempts at a document carry the
   * same.
   */
  sourceId?: string
  writeAudit?(event: KnowledgeCloudParsingAuditEvent): void
  signal?: AbortSignal
  fetch?: typeof fetch
  pollIntervalMs?: number
}

type Outcome = Pick<KnowledgeCloudParsingAuditEvent, 'reasonCode' | 'textChars'>

export const isCloudParsingOn = ({ enabled, provider }: CloudParsingSettings): boolean =>
  enabled && provider === 'mineru'

/** Two failures tell the user what to do. The others are the service's own words, or the network's. */
export const userFacingCloudExtractionFailureReason = (error: unknown): string =>
  [PAGE_LIMIT_ADVICE, TOKEN_ADVICE].find(advice => advice === errorText(error)) ?? '云解析未成功，已作为资料引用登记。'

/** Nothing while cloud parsing is switched off. All checks wait until a document is parsed. */
export function createKnowledgeCloudParser(
  settings: CloudParsingSettings,
  options: CloudParserOptions = {},
): KnowledgeCloudParser | undefined {
  if (!isCloudParsingOn(settings)) return undefined
  const { sourceId = randomUUID(), writeAudit, signal, pollIntervalMs = POLL_INTERVAL_MS } = options
  const requests = new ParsingRequests(options.fetch ?? fetch, signal)
  const accessToken = settings.accessToken.trim()

  async function attempt(api: ParsingApi, path: string, mediaType: KnowledgeMediaType): Promise<string> {
    // Stands before the audit and outside the try: an address that is refused throws without
    // leaving an event. A blank setting means the official host.
    const endpoint = new URL(validateMineruApiEndpoint(settings.endpoint.trim() || `https://${mineruHosts().api}`))
    // A file that can't be read counts as 0 bytes here, so that the audit can still be written.
    // assertUploadAllowed asks again and throws the real error.
    const fileSize = (await stat(path).catch(() => undefined))?.size ?? 0
    const facts = { provider: 'mineru' as const, sourceId, fileSize, mediaType, endpointHost: endpoint.hostname }
    const audit = (stage: KnowledgeCloudParsingAuditEvent['stage'], outcome?: Outcome) =>
      writeAudit?.({ id: randomUUID(), createdAt: new Date().toISOString(), ...facts, stage, ...outcome })

    // Tells a refusal on our side from a failure after the request was recorded. A missing token
    // ends as "blocked", a timeout of the service as "failed".
    let stageOfFailure: 'blocked' | 'failed' = 'blocked'
    try {
      if (api.needsToken && !accessToken) throw new Error(TOKEN_ADVICE)
      await assertUploadAllowed(api, path, mediaType)
      audit('requested')
      stageOfFailure = 'failed'
      const markdown = await api.parse({ requests, endpoint, accessToken, path, pollIntervalMs })
      audit('completed', { textChars: markdown.length })
      return markdown
    } catch (error) {
      audit(stageOfFailure, { reasonCode: knowledgeImportFailureReasonCode(error) })
      throw error
    }
  }

  return {
    async parse(path, mediaType) {
      // Comes first, as the default address would otherwise be built from an empty host.
      if (!mineruHosts().api) throw new Error('当前环境暂不支持云解析')
      if (isMineruPreciseRequiredFile(path)) return attempt(PRECISE_API, path, mediaType)
      try {
        // The await is needed: a promise returned as it is would reject outside this try, and the
        // page limit would never lead to the precise parsing.
        return await attempt(AGENT_API, path, mediaType)
      } catch (error) {
        if (!PAGE_LIMIT_ERROR.test(errorText(error))) throw error
        if (!hasMineruPreciseAccess(settings)) throw new Error(PAGE_LIMIT_ADVICE)
        log.info('[workspace-session] MinerU agent page limit reached, switching to precise', { sourceId, mediaType })
        // Uploads the file anew and writes its own events, so the audit shows "failed" and then a
        // second "requested".
        return attempt(PRECISE_API, path, mediaType)
      }
    },
  }
}

async function assertUploadAllowed(api: ParsingApi, path: string, mediaType: KnowledgeMediaType): Promise<void> {
  if (!supportsCloudExtractionFallback(mediaType) || !hasExtension(path, api.extensions)) {
    throw new Error(api.unsupported)
  }
  const stats = await stat(path)
  if (!stats.isFile()) throw new Error('只能上传文件到云解析服务')
  if (stats.size === 0) throw new Error('空文件不能上传到云解析服务')
  // A file of exactly the limit still passes.
  if (stats.size > api.maxBytes) throw new Error(`${api.label}单个文件不能超过 ${inMegabytes(api.maxBytes)}`)
}
