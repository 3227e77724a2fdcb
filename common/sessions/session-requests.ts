/** What kind of permission a tool call needs. */
export type PermissionPromptType = 'file_write' | 'bash' | 'mcp_mutation' | 'api_mutation' | 'admin_approval'

/** A tool call that waits for the user's permission. */
export interface PermissionRequest {
  /** "perm-" and the tool-use id. */
  requestId: string
  /** Set by the session manager. */
  sessionId?: string
  toolName: string
  /** The command, path, tool or endpoint to approve. */
  command: string
  description: string
  type?: PermissionPromptType
  reason?: string
  /** The remaining fields belong to administrator approvals. */
  appName?: string
  impact?: string
  requiresSystemPrompt?: boolean
  /** How long the approval may be remembered, as the check suggests. */
  rememberForMinutes?: number
  /** SHA-256 of the command, hexadecimal. */
  commandHash?: string
  approvalTtlSeconds?: number
}

/** How far "allow always" reaches: into the workspace's rules, or only to the end of the session. */
export type ApprovalScope = 'workspace' | 'session'

export type UserInputQuestionType = 'single_choice' | 'multi_choice' | 'text' | 'confirm'

export interface UserInputOption {
  /** Unique within its question. */
  id: string
  label: string
  value?: string
  description?: string
  recommended?: true
  metadata?: Record<string, unknown>
}

export interface UserInputQuestion {
  /** Unique within its request. */
  id: string
  question: string
  header?: string
  type: UserInputQuestionType
  options?: UserInputOption[]
  optionLayout?: 'buttons' | 'list'
  required: boolean
  placeholder?: string
}

/** One to four questions that a running turn asks the user. */
export interface UserInputRequest {
  requestId: string
  sessionId: string
  title?: string
  reason?: string
  questions: UserInputQuestion[]
  /** ISO-8601 */
  createdAt: string
  /** ISO-8601 */
  expiresAt: string
}

/** The user's answer to one question, as a page or a chat channel gives it. */
export interface UserInputResponseAnswer {
  questionId: string
  selectedOptionIds?: string[]
  selectedOptionValues?: string[]
  selectedOptionLabels?: string[]
  text?: string
  skipped?: boolean
}

export interface UserInputResponse {
  requestId: string
  cancelled?: boolean
  answers: UserInputResponseAnswer[]
}

/** One answer, matched with its question and options, as the model reads it. */
export interface UserInputAnswer {
  questionId: string
  question: string
  type: UserInputQuestionType
  selectedOptionIds?: string[]
  selectedOptionLabels?: string[]
  selectedOptionValues?: string[]
  selectedOptions?: UserInputOption[]
  text?: string
  skipped?: true
}

export interface AskUserResult {
  requestId: string
  cancelled: boolean
  answers: UserInputAnswer[]
}

export type CredentialInputMode = 'bearer' | 'basic' | 'header' | 'query' | 'multi-header'

interface AuthRequestFields {
  requestId: string
  sessionId: string
  sourceSlug: string
  sourceName: string
}

export interface CredentialAuthRequest extends AuthRequestFields {
  type: 'credential'
  mode: CredentialInputMode
  labels?: { credential?: string; username?: string; password?: string }
  description?: string
  hint?: string
  headerName?: string
  headerNames?: string[]
  /** Where the credentials will be used, so that a form can offer stored passwords. */
  sourceUrl?: string
  /** Only with mode "basic". */
  passwordRequired?: boolean
}

export interface OAuthRequest extends AuthRequestFields {
  type: 'oauth' | 'oauth-google' | 'oauth-slack' | 'oauth-microsoft'
  /** Which service of the provider is wanted, such as "gmail" or "onedrive". */
  service?: string
}

/** A source that needs the user's authorisation before the turn can go on. */
export type AuthRequest = CredentialAuthRequest | OAuthRequest

export type AuthRequestType = AuthRequest['type']

/** What the user entered for a credential request. */
export interface CredentialResponse {
  cancelled?: boolean
  username?: string
  password?: string
  value?: string
  headers?: Record<string, string>
}

/** How an authorisation ended. */
export interface AuthResult {
  requestId: string
  sourceSlug: string
  success: boolean
  cancelled?: boolean
  error?: string
  email?: string
  workspace?: string
}
