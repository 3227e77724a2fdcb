import {
  normalizeFilePermissionMode,
  parseCyclablePermissionModes,
  parsePermissionMode,
} from '../../../common/config/permission-modes'
import type { ListedSkill } from '../../../common/config/skill'
import type { WorkspaceConfig } from '../../../common/config/stored-config'
import { normalizeThinkingLevel } from '../../../common/config/thinking-levels'
import type { WorkspaceSettings, WorkspaceSettingsView } from '../../../common/config/workspace-settings'
import {
  listWorkspacePermissionRules,
  removeWorkspacePermissionRule,
} from '../../config/permission-rules/workspace-rules'
import { loadAllSkills } from '../../config/skills/merged-skills'
import { getGitBashPath } from '../../config/stored-config'
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../config/workspace-config'
import { getSandboxRuntimeStatus } from '../../permissions/sandbox/agent-shell-runtime'
import { normalizeTrustedDirectories } from '../../sessions/creation/trusted-directories'
import type { SessionManager } from '../../sessions/session-manager'
import type { InstalledPort } from '../../store/install-once'
import { textOrNull } from '../../store/stored-values'
import type { AgentWorkspaces } from './agent-workspaces'
import type { SourceScopeGateway } from './source-scope-gateway'

/** Changes the configuration before it is saved. */
type Change = (config: WorkspaceConfig, value: unknown) => void

const text = (value: unknown) => textOrNull(value) ?? undefined

/** The value comes from a page, and a stored one that nobody can read would lock the workspace. */
const CHANGES: Record<Exclude<keyof WorkspaceSettings, 'enabledSourceSlugs'>, Change> = {
  name: (config, value) => {
    config.name = String(value ?? '').trim()
  },
  model: ({ defaults }, value) => {
    defaults.model = text(value)
  },
  permissionMode: ({ defaults }, value) => {
    defaults.permissionMode = parsePermissionMode(text(value) ?? '')
  },
  filePermissionMode: ({ defaults }, value) => {
    defaults.filePermissionMode = normalizeFilePermissionMode(value)
  },
  cyclablePermissionModes: ({ defaults }, value) => {
    defaults.cyclablePermissionModes = Array.isArray(value) ? parseCyclablePermissionModes(value) : undefined
  },
  thinkingLevel: ({ defaults }, value) => {
    defaults.thinkingLevel = normalizeThinkingLevel(value)
  },
  workingDirectory: ({ defaults }, value) => {
    defaults.workingDirectory = text(value)
  },
  trustedDirectories: (config, value) => {
    // The newest entry stands last and counts, also when it spells a listed folder in another way ("~/notes").
    const newestFirst = Array.isArray(value) ? [...value].reverse() : []
    config.trustedDirectories = normalizeTrustedDirectories(newestFirst).reverse()
  },
  localMcpEnabled: (config, value) => {
    config.localMcpServers = { enabled: Boolean(value) }
  },
  defaultLlmConnection: ({ defaults }, value) => {
    defaults.defaultLlmConnection = text(value)
  },
}

/** What a workspace's settings page shows and changes. */
export class WorkspaceSettingsOperations {
  constructor(
    private readonly sessions: Pick<SessionManager, 'registry' | 'folders' | 'edits' | 'idlePools'>,
    private readonly workspaces: Pick<AgentWorkspaces, 'getWorkspaceOrThrow'>,
    private readonly sourceScope: Pick<InstalledPort<SourceScopeGateway>, 'peek'>,
    /** Where the application may have brought its own shell along. */
    private readonly resourcesRoot?: string,
  ) {}

  /** Null when the workspace has no configuration. */
  getWorkspaceSettings(workspace: string): WorkspaceSettingsView | null {
    const { rootPath } = this.workspaces.getWorkspaceOrThrow(workspace)
    const config = loadWorkspaceConfig(rootPath)
    if (!config) return null
    const { name, defaults, trustedDirectories, localMcpServers } = config
    const { model, permissionMode, cyclablePermissionModes, thinkingLevel, workingDirectory } = defaults
    const resourcesRoots = this.resourcesRoot ? [this.resourcesRoot] : []
    const { bashSandbox, gitBash, managedSandbox } = getSandboxRuntimeStatus(getGitBashPath(), resourcesRoots)
    return {
      name,
      model,
      permissionMode,
      filePermissionMode: normalizeFilePermissionMode(defaults.filePermissionMode),
      cyclablePermissionModes,
      thinkingLevel,
      workingDirectory,
      trustedDirectories: normalizeTrustedDirectories(trustedDirectories),
      localMcpEnabled: localMcpServers.enabled,
      defaultLlmConnection: defaults.defaultLlmConnection,
      enabledSourceSlugs: this.sourceScope.peek()?.get(rootPath) ?? [],
      sandboxStatus: bashSandbox,
      gitBashStatus: gitBash,
      managedSandboxStatus: managedSandbox,
      permissionRules: listWorkspacePermissionRules(rootPath),
    }
  }

  /** Key and value come from a page and are checked here. */
  updateWorkspaceSetting(workspace: string, key: keyof WorkspaceSettings, value: unknown): void {
    const { id, rootPath } = this.workspaces.getWorkspaceOrThrow(workspace)
    if (key === 'enabledSourceSlugs') {
      this.setSourceScope(rootPath, value)
      return
    }
    if (!Object.hasOwn(CHANGES, key)) throw new Error(`Invalid workspace setting key: ${key}`)
    const config = loadWorkspaceConfig(rootPath)
    if (!config) throw new Error(`Failed to load workspace config: ${workspace}`)
    CHANGES[key](config, value)
    saveWorkspaceConfig(rootPath, config)
    // Agents that are at work follow at once.
    if (key === 'trustedDirectories') {
      this.sessions.folders.updateWorkspaceTrustedDirectories(id, config.trustedDirectories)
    } else if (key === 'filePermissionMode') {
      this.sessions.edits.updateWorkspaceFilePermissionMode(id, normalizeFilePermissionMode(value))
    } else if (key === 'localMcpEnabled' && !value) {
      this.sessions.idlePools.disconnectSources(rootPath)
    }
  }

  private setSourceScope(rootPath: string, value: unknown): void {
    const scope = this.sourceScope.peek()
    if (!scope) throw new Error('连接器运行时设置尚未准备好')
    if (!Array.isArray(value) || !value.every(slug => typeof slug === 'string')) throw new Error('Invalid source scope')
    scope.set(rootPath, value)
    this.sessions.idlePools.disconnectSources(rootPath, slug => !value.includes(slug))
  }

  removeWorkspacePermissionRule(workspace: string, ruleId: string): void {
    const { id, rootPath } = this.workspaces.getWorkspaceOrThrow(workspace)
    removeWorkspacePermissionRule(rootPath, ruleId)
    // The conversation in which the rule was granted remembers it too, and would go on unasked.
    this.sessions.edits.forgetWorkspaceApprovals(id)
  }

  /** The skills of all workspaces. */
  listSkills(): ListedSkill[] {
    return this.sessions.registry.getWorkspaces().flatMap(({ rootPath }) => {
      try {
        return loadAllSkills(rootPath).map(({ content: _, ...skill }) => skill)
      } catch {
        // A workspace that can't be read must not hide the others.
        return []
      }
    })
  }
}
