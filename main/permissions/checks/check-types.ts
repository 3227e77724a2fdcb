import type { FilePermissionMode, PermissionMode } from '../../../common/config/permission-modes'
import type { BashSandboxStatus } from '../../../common/config/permissions'
import type { PermissionPromptType } from '../../../common/sessions/session-requests'
import type { SessionFolders } from '../fence/fence-types'

/** A tool's input as the model wrote it. Nothing in it has been checked. */
export type ToolInput = Readonly<Record<string, unknown>>

/** An input that a check may have rewritten. Unchanged, it is the very object that came in. */
export interface RewrittenInput {
  modified: boolean
  input: ToolInput
}

export type DebugCallback = (message: string) => void

/** A question to the user before a tool call runs. */
export interface PromptDecision {
  promptType: PermissionPromptType
  /** One line. */
  description: string
  /** The path, command, tool or endpoint to approve; "always allow" remembers it. */
  command: string
  reason?: string
  impact?: string
  /** The remaining fields belong to administrator approvals. */
  appName?: string
  /** The operating system will ask for the administrator's password as well. */
  requiresSystemPrompt?: boolean
  rememberForMinutes?: number
  commandHash?: string
  approvalTtlSeconds?: number
}

export type ApprovalKind = 'command' | 'path' | 'tool' | 'endpoint'

/** What the user allowed for the rest of a session, as the prompt decisions ask for it. */
export interface ApprovalLookup {
  /**
   * With a kind, only approvals of that kind count: commands in their exact letter case, paths in any. Without one, a
   * text counts that was approved as anything, in any letter case.
   */
  isCommandWhitelisted(text: string, kind?: ApprovalKind): boolean
  isDomainWhitelisted(domain: string): boolean
  getBaseCommand(command: string): string
  isDangerousCommand(baseCommand: string): boolean
  extractDomainFromNetworkCommand(command: string): string | undefined
}

export type PrerequisiteCheck = { allowed: true } | { allowed: false; blockReason: string }

/** What an agent must have read before it may use a tool, and the skill packages that it was given. */
export interface PrerequisiteLookup {
  checkPrerequisites(toolName: string): PrerequisiteCheck
  /** Whether a Bash command reads a skill file that had to be read. */
  trackBashSkillRead(input: ToolInput): boolean
  isRegisteredSkillPackagePath(path: string): boolean
  isBuiltinSkillPath(path: string): boolean
}

/** Everything that decides about one tool call. */
export interface PreToolUseContext extends SessionFolders {
  toolName: string
  input: ToolInput
  sessionId: string
  /** What the caller believes; the session's own mode decides. */
  permissionMode: PermissionMode
  filePermissionMode: FilePermissionMode
  authorizedInputPaths?: readonly string[]
  /** Unset before a Bash command runs. */
  privateEnvironmentVariableNames?: readonly string[]
  allowedSkillSlugs?: readonly string[]
  activeSourceSlugs: readonly string[]
  allSourceSlugs: readonly string[]
  hasSourceActivation: boolean
  permissionManager: ApprovalLookup
  prerequisiteManager?: PrerequisiteLookup
  sandboxStatus?: BashSandboxStatus
  onDebug?: DebugCallback
}

export type PreToolUseCheckResult =
  | { type: 'allow' }
  | { type: 'modify'; input: ToolInput }
  | { type: 'block'; reason: string; source?: 'prerequisite' }
  /** On approval the tool runs with `modifiedInput`, else with the input as written. */
  | ({ type: 'prompt'; modifiedInput?: ToolInput } & PromptDecision)
  | { type: 'source_activation_needed'; sourceSlug: string; sourceExists: boolean }
  | { type: 'call_llm_intercept'; input: ToolInput }
  | { type: 'spawn_session_intercept'; input: ToolInput }
