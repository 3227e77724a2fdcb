export type SourceType = 'mcp' | 'api' | 'local'

/** A connection to an MCP server, remote or a local program. */
export interface McpSourceConfig {
  /** Absent counts as a remote server. */
  transport?: 'http' | 'sse' | 'stdio'
  url?: string
  authType?: 'oauth' | 'bearer' | 'none'
  clientId?: string
  command?: string
  args?: string[]
  env?: Record<string, string>
  headers?: Record<string, string>
  /** Headers whose values are kept together in the credential store. */
  headerNames?: string[]
}

export type GoogleService = 'gmail' | 'calendar' | 'drive' | 'docs' | 'sheets' | 'youtube' | 'searchconsole'
export type SlackService = 'messaging' | 'channels' | 'users' | 'files' | 'full'
export type MicrosoftService = 'outlook' | 'microsoft-calendar' | 'onedrive' | 'teams' | 'sharepoint'

/** Renews a token by calling the API itself. */
export interface RenewEndpoint {
  path: string
  method?: string
  headers?: Record<string, string>
  body?: Record<string, unknown>
  tokenField?: string
  expiresInField?: string
  fallbackTtlSecs?: number
}

export interface ApiSourceConfig {
  baseUrl: string
  authType: 'bearer' | 'header' | 'query' | 'basic' | 'oauth' | 'none'
  headerName?: string
  headerNames?: string[]
  queryParam?: string
  /** The word before a bearer token. */
  authScheme?: string
  defaultHeaders?: Record<string, string>
  testEndpoint?: {
    method: 'GET' | 'POST'
    path: string
    body?: Record<string, unknown>
    headers?: Record<string, string>
  }
  googleService?: GoogleService
  googleScopes?: string[]
  googleOAuthClientId?: string
  googleOAuthClientSecret?: string
  slackService?: SlackService
  slackUserScopes?: string[]
  microsoftService?: MicrosoftService
  microsoftScopes?: string[]
  oauth?: {
    authorizationUrl: string
    tokenUrl: string
    clientId: string
    clientSecret?: string
    scopes?: string[]
    audience?: string
    extraParams?: Record<string, string>
  }
  renewEndpoint?: RenewEndpoint
}

export interface LocalSourceConfig {
  path: string
  format?: string
}

/** A source as it is stored, without its secrets. Keys that this version doesn't know pass through. */
export interface FolderSourceConfig {
  id: string
  name: string
  /** Unique per workspace: the key in server maps, tool names and the credential store. */
  slug: string
  enabled: boolean
  provider: string
  type: SourceType
  mcp?: McpSourceConfig
  api?: ApiSourceConfig
  local?: LocalSourceConfig
  brand?: { color?: unknown }
  /** One emoji or a web address. */
  icon?: string
  tagline?: string
  isAuthenticated?: boolean
  /** "connected", "needs_auth", "local_disabled" or "failed"; absent when never tested. */
  connectionStatus?: string
  connectionError?: string
  lastTestedAt?: number
  createdAt?: number
  updatedAt?: number
}

/** Instructions that the agent reads before it uses a source. */
export interface SourceGuide {
  raw: string
  scope?: string
  guidelines?: string
  context?: string
  apiNotes?: string
  cache?: unknown
}

export type CredentialStatus = 'not_required' | 'missing' | 'expired' | 'present' | 'unknown'

export interface LoadedSource {
  config: FolderSourceConfig
  guide: SourceGuide | null
  folderPath: string
  workspaceRootPath: string
  workspaceId: string
  iconPath?: string
  isBuiltin?: boolean
  /** Attached by whoever inspected the source's credentials. */
  credentialStatus?: CredentialStatus
  /** How a local server is started, with its keys masked. Pages get no more of its arguments. */
  commandLine?: string
}

export type CreateSourceInput = Pick<FolderSourceConfig, 'name' | 'provider' | 'type'> &
  Partial<Pick<FolderSourceConfig, 'enabled' | 'mcp' | 'api' | 'local' | 'icon'>>
