import type { ErrorAction, ErrorCode, ProviderMetadata, TypedError } from '../../../common/sessions/typed-error'

export type ErrorDefinition = Pick<TypedError, 'title' | 'message' | 'actions' | 'canRetry' | 'retryDelayMs'>

export const RETRY: ErrorAction = { key: 'r', label: 'Retry', action: 'retry' }
const toSettings = (label: string): ErrorAction => ({ key: 's', label, command: '/settings', action: 'settings' })
const OPEN_WORKSPACE: ErrorAction = { key: 'w', label: 'Open workspace menu', command: '/workspace' }

/** What the user is told about each class of failure when nothing more is known. */
export const ERROR_DEFINITIONS: Readonly<Record<ErrorCode, ErrorDefinition>> = {
  invalid_api_key: {
    title: 'Invalid API Key',
    message: 'Your API key was rejected. It may be invalid or expired.',
    actions: [toSettings('Update API key')],
    canRetry: false,
  },
  invalid_credentials: {
    title: 'Invalid Credentials',
    message: 'Your API key or OAuth token is missing or invalid.',
    actions: [toSettings('Update credentials')],
    canRetry: false,
  },
  expired_oauth_token: {
    title: 'Session Expired',
    message: 'Your session has expired. Please try signing in again.',
    actions: [{ key: 'r', label: 'Re-authenticate', action: 'reauth' }, toSettings('Switch API setup')],
    canRetry: false,
  },
  token_expired: {
    title: 'Workspace Session Expired',
    message: 'Your workspace authentication has expired. Please re-authenticate the workspace.',
    actions: [OPEN_WORKSPACE],
    canRetry: false,
  },
  rate_limited: {
    title: 'Rate Limited',
    message: 'Rate limit reached. Will auto-retry shortly.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  service_error: {
    title: 'Service Error',
    message: 'The AI service is temporarily unavailable. This usually resolves on its own.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  service_unavailable: {
    title: 'Service Unavailable',
    message: 'The AI service is experiencing issues. All credentials appear valid. Try again in a moment.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  network_error: {
    title: 'Connection Error',
    message: 'Could not reach the AI service. Check your internet connection or VPN settings.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  proxy_error: {
    title: 'Network Proxy Error',
    message:
      'A proxy, firewall, or captive portal intercepted the API request and returned an HTML page instead of the expected response.',
    actions: [RETRY, toSettings('Check proxy settings')],
    canRetry: true,
    retryDelayMs: 2000,
  },
  mcp_auth_required: {
    title: 'Workspace Authentication Required',
    message: 'Your workspace connection needs to be re-authenticated.',
    actions: [OPEN_WORKSPACE],
    canRetry: false,
  },
  mcp_unreachable: {
    title: 'MCP Server Unreachable',
    message: 'Cannot connect to the Drellis MCP server. Check your network connection.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  billing_error: {
    title: 'Payment Required',
    message: 'Your account has a billing issue. Check your provider account status.',
    actions: [toSettings('Update credentials')],
    canRetry: false,
  },
  model_no_tool_support: {
    title: 'Model Does Not Support Tools',
    message:
      'The selected model does not support tool/function calling, which is required for Drellis Agent. Please choose a model with tool support (e.g., Claude, GPT-4, Gemini).',
    actions: [toSettings('Change model')],
    canRetry: false,
  },
  invalid_model: {
    title: 'Invalid Model',
    message: 'The selected model was not found. Please check your model configuration in settings.',
    actions: [toSettings('Change model')],
    canRetry: false,
  },
  data_policy_error: {
    title: 'Data Policy Restriction',
    message:
      'OpenRouter blocked this request due to your data policy settings. Configure your privacy settings at https://openrouter.ai/settings/privacy to allow this model.',
    actions: [toSettings('Open Settings')],
    canRetry: false,
  },
  invalid_request: {
    title: 'Invalid Request',
    message: 'The API rejected this request.',
    actions: [RETRY],
    canRetry: true,
  },
  answer_refused: {
    title: 'Answer Declined',
    message: 'The model declined to answer this request. Put it in other words, or start a new session.',
    actions: [RETRY],
    canRetry: true,
  },
  empty_answer: {
    title: 'No Answer',
    message: 'The model ended its turn without an answer. Ask again, or choose another model.',
    actions: [RETRY],
    canRetry: true,
  },
  request_too_large: {
    title: 'Request Too Large',
    message: 'The request exceeds the model provider size limit.',
    actions: [RETRY],
    canRetry: true,
  },
  image_too_large: {
    title: 'Image Too Large',
    message: 'The image exceeds API limits (max 8000px or 5MB). Please resize or use a smaller image.',
    actions: [],
    canRetry: false,
  },
  provider_error: {
    title: 'AI Provider Error',
    message: 'The AI provider is experiencing issues. This usually resolves on its own — retry in a moment.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  unknown_error: {
    title: 'Error',
    message: 'Something went wrong. If this persists, check the provider status page or retry.',
    actions: [RETRY],
    canRetry: true,
  },
}

export const unreadableImageError = (details: readonly string[] = []): Omit<TypedError, 'originalError'> => ({
  code: 'invalid_request',
  title: 'Image Could Not Be Read',
  message:
    'The current model or provider could not open one of the attached images. Some models may support this format, but this request needs the image re-saved as PNG/JPEG or another format supported by the selected model, or removed before sending again.',
  details: [...details, 'The image may be damaged, mislabeled, or encoded in a format this provider does not accept.'],
  actions: [{ key: 'r', label: 'Retry after replacing image', action: 'retry' }],
  canRetry: false,
})

const PROVIDER_METADATA: ReadonlyMap<string, ProviderMetadata> = new Map(
  Object.entries({
    anthropic: {
      name: 'Anthropic',
      statusPageUrl: 'https://status.anthropic.com',
      dashboardUrl: 'https://console.anthropic.com',
    },
    anthropic_compatible: { name: 'Anthropic Compatible' },
    openai_compatible: { name: 'OpenAI Compatible' },
    local_openai_compatible: { name: 'Local Model' },
    openai: {
      name: 'OpenAI',
      statusPageUrl: 'https://status.openai.com',
      dashboardUrl: 'https://platform.openai.com',
    },
    google: {
      name: 'Google AI Studio',
      statusPageUrl: 'https://status.cloud.google.com',
      dashboardUrl: 'https://aistudio.google.com',
    },
    'amazon-bedrock': {
      name: 'Amazon Bedrock',
      statusPageUrl: 'https://health.aws.amazon.com/health/status',
      dashboardUrl: 'https://console.aws.amazon.com/bedrock',
    },
    'google-vertex': {
      name: 'Google Vertex AI',
      statusPageUrl: 'https://status.cloud.google.com',
      dashboardUrl: 'https://console.cloud.google.com/vertex-ai',
    },
    'github-copilot': {
      name: 'GitHub Copilot',
      statusPageUrl: 'https://www.githubstatus.com',
      dashboardUrl: 'https://github.com/settings/copilot',
    },
    openrouter: { name: 'OpenRouter', dashboardUrl: 'https://openrouter.ai/settings' },
    groq: {
      name: 'Groq',
      statusPageUrl: 'https://groqstatus.com',
      dashboardUrl: 'https://console.groq.com',
    },
    mistral: { name: 'Mistral', dashboardUrl: 'https://console.mistral.ai' },
    xai: { name: 'xAI', dashboardUrl: 'https://console.x.ai' },
  }),
)

export const getProviderMetadata = (providerType: string): ProviderMetadata | undefined =>
  PROVIDER_METADATA.get(providerType)
