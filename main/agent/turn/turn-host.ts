import type { SecurityAuditInput } from '../../../common/config/permissions'
import type { LoadedSkill } from '../../../common/config/skill'
import type { PermissionPromptType } from '../../../common/sessions/session-requests'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { RuntimeSkillPlugin } from '../../config/skills/runtime-skill-plugin'
import type { PrerequisiteManager } from '../../permissions/checks/prerequisite-manager'
import type { PermissionManager } from '../../permissions/modes/permission-manager'
import type {
  AgentBackend,
  BackendCallbacks,
  BackendConfig,
  ContextPartsOptions,
  MiniAgentConfig,
  TurnEventAdapter,
} from '../backend/backend-types'
import type { SourceStateOptions } from '../prompt/source-manager'
import type { RunningTurn } from './running-turn'

/** A tool call that waits for the user. */
export interface PendingPermission {
  resolve(allowed: boolean): void
  toolName: string
  command: string
  promptType?: PermissionPromptType
}

/** Where a branch forks the conversation of its parent. */
export interface BranchOrigin {
  sdkSessionId: string
  sdkCwd?: string
  /** The parent's last response that the branch takes over. */
  sdkTurnId?: string
}

/** Taken at the first turn, so that the system prompt stays the same and the provider can cache it. */
export interface PinnedPreferences {
  prompt: string
  includeCoAuthoredBy: boolean
  /** The user has been told that later changes don't count here. */
  isDriftNotified: boolean
}

/** The backend as the modules of a turn see it. */
export interface TurnHost extends BackendCallbacks, Pick<AgentBackend, 'getModel' | 'getThinkingLevel'> {
  readonly config: BackendConfig
  readonly runtimeWorkspaceId: string
  /** The application's session id. */
  readonly modeSessionId: string
  readonly workingDirectory: string

  currentTurn: RunningTurn | null
  /** The agent program's conversation. */
  sessionId: string | null
  /** Nothing for a session that is no branch, and as soon as the branch has a conversation of its own. */
  branchOrigin: BranchOrigin | null
  pinnedPreferences: PinnedPreferences | null

  readonly pendingPermissions: Map<string, PendingPermission>
  readonly permissionManager: PermissionManager
  readonly prerequisiteManager: PrerequisiteManager
  readonly eventAdapter: TurnEventAdapter
  readonly runtimeSkillPlugin: RuntimeSkillPlugin
  readonly runtimeSkillCatalog: {
    readonly slugs: readonly string[]
    resolve(name: string): LoadedSkill | undefined
  }
  readonly sourceManager: {
    getActiveSlugs(): Set<string>
    getAllSources(): LoadedSource[]
    isSourceActive(slug: string): boolean
    /** Every source counts as introduced afterwards. */
    formatSourceState(options?: SourceStateOptions): string
  }
  readonly promptBuilder: { buildContextParts(options: ContextPartsOptions, sourceState?: string): string[] }

  debug(text: string): void
  emitSecurityAudit(audit: SecurityAuditInput): void
  getMiniAgentConfig(): MiniAgentConfig
  /** Source guides have to be read again, and sources are introduced again. */
  resetPrerequisiteState(): void
  buildRecoveryContext(): string | null
}
