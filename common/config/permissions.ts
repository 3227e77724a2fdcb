import type { PermissionMode } from './permission-modes'

/** A folder outside the workspace that the user opened to the agent. */
export interface TrustedDirectory {
  path: string
  access: 'read' | 'read-write'
}

/** Whether shell commands run inside a sandbox of the operating system. */
export interface BashSandboxStatus {
  status: 'enforced' | 'degraded' | 'unavailable'
  backend: 'seatbelt' | 'bubblewrap' | 'none'
  /** The operating system's identifier, such as "linux". */
  platform: string
  /** A sentence for the user. */
  reason: string
}

export type SecurityAuditAction =
  | 'tool_hidden'
  | 'managed_policy_applied'
  | 'sandbox_bypassed'
  | 'sandbox_degraded'
  | 'tool_allowed'
  | 'tool_modified'
  | 'tool_blocked'
  | 'permission_prompted'
  | 'permission_approved'
  | 'permission_denied'

/** One entry of a session's security record. */
export interface SecurityAuditEvent {
  id: string
  timestamp: number
  sessionId: string
  category: 'permission' | 'visibility' | 'sandbox'
  action: SecurityAuditAction
  requestId?: string
  toolName?: string
  toolUseId?: string
  permissionMode?: PermissionMode
  reason?: string
  detail?: string
  metadata?: Record<string, unknown>
}

/** An entry before it got its id and time. */
export type SecurityAuditInput = Omit<SecurityAuditEvent, 'id' | 'timestamp'> &
  Partial<Pick<SecurityAuditEvent, 'id' | 'timestamp'>>

/** Whether Windows has the Git Bash that shell commands need there. */
export interface GitBashHealth {
  status: 'ok' | 'missing' | 'not-required'
  platform: string
  path: string | null
  /** A sentence for the user. */
  reason: string
}

/** Whether the organisation has locked the network of shell commands to a list of domains. */
export interface ManagedSandboxPolicyInfo {
  locked: boolean
  allowedDomains: string[]
  /** A sentence for the user. */
  reason: string
}

/** What shell commands run in, as the workspace settings show it. */
export interface SandboxRuntimeStatus {
  bashSandbox: BashSandboxStatus
  gitBash: GitBashHealth
  managedSandbox: ManagedSandboxPolicyInfo
}

export const HTTP_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'] as const

export type HttpMethod = (typeof HTTP_METHODS)[number]

export type PatternEntry = string | { pattern: string; comment?: string }

export interface ApiEndpointRule {
  method: HttpMethod
  /** A regular expression over the path of the request. */
  path: string
  comment?: string
}

/** Tells the agent why a command is blocked and what to do in its place. */
export interface BlockedCommandHint {
  command: string
  reason: string
  context?: string
  tryInstead?: string[]
  example?: string
  /** The hint is not for commands that match this regular expression. */
  whenNotMatching?: string
}

/** What an agent may still do in Explore mode. Every layer of rules has this form. */
export type PermissionsConfig = {
  version?: string
  /** Regular expressions over a whole shell command. */
  allowedBashPatterns?: PatternEntry[]
  /** Regular expressions over tool names such as "mcp__github__list_issues". */
  allowedMcpPatterns?: PatternEntry[]
  allowedApiEndpoints?: ApiEndpointRule[]
  /** Globs. */
  allowedWritePaths?: PatternEntry[]
  /** Accepted and ignored: the blocked tools are fixed. */
  blockedTools?: PatternEntry[]
  blockedCommandHints?: BlockedCommandHint[]
}

export const patternToValue = (entry: PatternEntry): { value: string; comment?: string } =>
  typeof entry === 'string' ? { value: entry } : { value: entry.pattern, comment: entry.comment }

/** A rule of the workspace as its settings list it. Its id holds its place in the list, so it ends with the next change. */
export interface WorkspacePermissionRule {
  id: string
  kind: 'allowedBashPattern' | 'allowedMcpPattern' | 'allowedWritePath' | 'allowedApiEndpoint'
  value: string
  comment?: string
  /** Only for API endpoints. */
  method?: string
}
