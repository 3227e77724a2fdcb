/** The class of a failure, as the user and the pages tell them apart. */
export type ErrorCode =
  | 'data_policy_error'
  | 'model_no_tool_support'
  | 'invalid_model'
  | 'proxy_error'
  | 'billing_error'
  | 'token_expired'
  | 'expired_oauth_token'
  | 'invalid_api_key'
  | 'invalid_credentials'
  | 'rate_limited'
  | 'service_error'
  | 'service_unavailable'
  | 'network_error'
  | 'mcp_auth_required'
  | 'mcp_unreachable'
  | 'image_too_large'
  | 'invalid_request'
  | 'request_too_large'
  | 'answer_refused'
  | 'empty_answer'
  | 'provider_error'
  | 'unknown_error'

/** Something the user can do about a failure. */
export interface ErrorAction {
  /** One lower-case letter. */
  key: string
  label: string
  command?: '/settings' | '/workspace'
  action?: 'retry' | 'settings' | 'reauth'
}

export interface ProviderMetadata {
  name: string
  statusPageUrl?: string
  dashboardUrl?: string
}

/** A failure that was recognised and can be explained to the user. */
export interface TypedError {
  code: ErrorCode
  title: string
  message: string
  details?: string[]
  actions: ErrorAction[]
  /** Whether the same request can succeed when it is sent again. */
  canRetry: boolean
  retryDelayMs?: number
  originalError?: string
  providerInfo?: ProviderMetadata
}
