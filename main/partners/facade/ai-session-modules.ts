import type { ListedLlmConnections, LlmConnection, ProvisionedLlmResult } from '../../../common/config/llm-connection'
import type { LoadedSkill } from '../../../common/config/skill'
import type { Workspace, WorkspaceDefaults } from '../../../common/config/stored-config'
import type { WorkspaceSettings, WorkspaceSettingsView } from '../../../common/config/workspace-settings'
import type { LocalProductTaskInput, ProductTaskFollowUpInput } from '../../../common/partners/product-task'
import type { SessionRuntimePolicy } from '../../../common/partners/runtime-policy'
import type { Session, StoredSession } from '../../../common/sessions/session-types'
import type { CreateSourceInput, FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import type { SessionManager } from '../../sessions/session-manager'
import type { InstalledPort } from '../../store/install-once'

// Most operations take a workspace by its id, its name or its root folder.

/** Where a partner's conversations run, and under which rules. The partner profiles answer it. */
export interface ProductTaskWorkspaceGateway {
  /** Creates the partner's agent workspace when it has none yet. */
  ensureSessionWorkspace(wkpCode: string): Promise<Workspace>
  getRuntimePolicy(wkpCode: string, extraPromptAppend?: string): SessionRuntimePolicy
}

/** The sources that the partner of a root folder may use. They belong to its role, not to the workspace. */
export interface SourceScopeGateway {
  get(workspaceRootPath: string): string[]
  set(workspaceRootPath: string, sourceSlugs: string[]): void
}

export interface NewWorkspaceSource extends CreateSourceInput {
  tagline?: string
}

/** What stands behind the front. */
export interface AiSessionModules {
  sessions: SessionManager
  /** Installed by start-up, once the partner profiles exist. */
  partnerWorkspaces: InstalledPort<ProductTaskWorkspaceGateway>
  sourceScope: InstalledPort<SourceScopeGateway>

  tasks: {
    createLocalProductTaskSession(input: LocalProductTaskInput): Promise<Session>
    followUpLocalProductTask(input: ProductTaskFollowUpInput): Promise<void>
    /** As it was last stored: text that is still streaming isn't in it. */
    getStoredSession(sessionId: string): Promise<(StoredSession & { workspaceId: string }) | null>
    /** Does nothing for an unknown session. */
    setSessionModel(sessionId: string, model: string): Promise<void>
    /** Cuts the session's app runs first, so that they write nothing back. */
    cancelProcessing(sessionId: string): Promise<void>
    /** The same. */
    deleteSession(sessionId: string): Promise<void>
  }

  workspaces: {
    /** A folder that is a workspace already keeps its configuration and takes the defaults. */
    createWorkspaceAtPath(name: string, rootPath: string, defaults?: WorkspaceDefaults, workspaceId?: string): Workspace
    getWorkspaceOrThrow(workspace: string): Workspace
  }

  officialConnector: {
    /** Gives the workspace the maker's connector, switched off. Never fails. */
    ensureOfficialConnectorSource(workspaceRootPath: string): void
    ensureOfficialConnectorSources(): void
  }

  sources: {
    /** The sources of all workspaces. */
    listSources(): Promise<LoadedSource[]>
    getWorkspaceSources(workspace: string): Promise<LoadedSource[]>
    createWorkspaceSource(workspace: string, input: NewWorkspaceSource): Promise<LoadedSource>
    updateWorkspaceSource(workspace: string, slug: string, patch: Partial<FolderSourceConfig>): Promise<LoadedSource>
    deleteWorkspaceSource(workspace: string, slug: string): Promise<void>
    authorizeWorkspaceSource(workspace: string, slug: string): Promise<LoadedSource>
    saveWorkspaceSourceCredential(workspace: string, slug: string, credential: string): Promise<LoadedSource>
  }

  settings: {
    /** Null when the workspace has no configuration. */
    getWorkspaceSettings(workspace: string): WorkspaceSettingsView | null
    /** Key and value come from a page and are checked here. */
    updateWorkspaceSetting(workspace: string, key: keyof WorkspaceSettings, value: unknown): void
    removeWorkspacePermissionRule(workspace: string, ruleId: string): void
    /** The skills of all workspaces. */
    listSkills(): LoadedSkill[]
  }

  image: {
    /** A data address, or null when there is none. */
    readWorkspaceImage(workspace: string, relativePath: string): string | null
    /** Takes the place of every earlier picture, of whatever type. */
    writeWorkspaceImage(workspace: string, relativePath: string, base64: string, mimeType: string): void
  }

  connections: {
    getLlmConnections(): LlmConnection[]
    getLlmConnectionsWithDefault(): Promise<ListedLlmConnections>
    /** False when the connection can't be the default. */
    setDefaultLlmConnection(slug: string): Promise<boolean>
  }

  provisionedLlm: {
    /** Fetches the account's language model and installs it. The source says in logs who asked. */
    refresh(source: string): Promise<ProvisionedLlmResult>
    /** Removes its key. */
    clear(): Promise<void>
  }
}

/** What the class behind a member implements: `class ProductTaskSessions implements AiSessionModule<'tasks'>`. */
export type AiSessionModule<Name extends keyof AiSessionModules> = AiSessionModules[Name]
