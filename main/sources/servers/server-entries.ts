import type { LoadedSource } from '../../../common/sources/source-types'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import type { ApiCredential } from './api-request'

/** A source with its private configuration merged in, and what it signs in with. */
export interface SourceWithCredentials {
  source: LoadedSource
  /** Null when the token is missing or expired, and when `credential` is a map of headers. */
  token: string | null
  credential: ApiCredential | null
}

/** What one turn's sources became; the keys are slugs. */
export interface SourceServerBuildResult {
  mcpServers: Record<string, McpServerConfig>
  apiServers: Record<string, InProcessServerConfig>
  errors: { sourceSlug: string; error: string }[]
}

export const SERVER_BUILD_ERRORS = {
  AUTH_REQUIRED: 'Authentication required',
  CREDENTIALS_NEEDED: 'Credentials needed',
} as const

export const normalizeMcpUrl = (url: string): string => url.replace(/\/+$/, '')
