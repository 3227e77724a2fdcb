import type { WorkspaceSessionProfile } from '../../../common/partners/profile'
import { uniqueStrings } from '../../../common/unique-strings'
import {
  buildDefaultRuntimeRoleProfile,
  DEFAULT_PROMPTS,
  normalizeRoleId,
  safeRuntimeId,
} from '../../digital-humans/runtime/role-defaults'
import {
  changeRoleToolScope,
  findRuntimeTemplateInstall,
  type RuntimeTemplateInstall,
  writeRuntimeInstall,
} from '../../digital-humans/template-install'
import { log } from '../../logging/product-log'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { requireText } from '../../store/stored-values'
import { type BusinessWorkspaces, requirePartnerFolder } from '../profile/business-workspaces'
import type { PartnerModule } from '../profile/partner-modules'
import type { WorkspaceSessionStorage } from '../profile/workspace-session-storage'

/** Which sources and agents the role of a partner may use. */
export class RoleScopes implements PartnerModule<'scopes'> {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: BusinessWorkspaces,
    private readonly files: FileAssetService,
    /** Reference of the Python that partners work with. */
    private readonly pythonRef: string,
  ) {}

  setEnabledSourceSlugs(wkpCode: string, slugs: readonly string[]): void {
    this.changeSources(wkpCode, () => slugs)
  }

  addEnabledSource(wkpCode: string, slug: string): WorkspaceSessionProfile {
    const added = requireText('Source slug', slug)
    this.changeSources(wkpCode, current => [...current, added])
    return this.storage.get(wkpCode)
  }

  removeEnabledSource(wkpCode: string, slug: string): WorkspaceSessionProfile {
    const removed = requireText('Source slug', slug)
    this.changeSources(wkpCode, current => current.filter(enabled => enabled !== removed))
    return this.storage.get(wkpCode)
  }

  syncRuntimeRoleAgentScopeForWorkspace(wkpCode: string, agentSlugs: readonly string[]): boolean {
    const folder = this.workspaces.getWorkspaceLocalPath(wkpCode)
    const install = folder && findRuntimeTemplateInstall(folder)
    if (!install) {
      log.info('[workspace-session] runtime runnable agent scope sync skipped', {
        wkpCode,
        reason: folder ? 'runtime-install-missing' : 'workspace-root-missing',
      })
      return false
    }
    changeRoleToolScope(install, { agents: [...agentSlugs] })
    log.info('[workspace-session] runtime runnable agent scope synced', {
      wkpCode,
      digitalHumanInstanceId: install.instance.id,
      agentCount: agentSlugs.length,
    })
    return true
  }

  private changeSources(wkpCode: string, change: (current: readonly string[]) => readonly string[]): void {
    const folder = requirePartnerFolder(this.workspaces, wkpCode)
    const install = findRuntimeTemplateInstall(folder) ?? this.installDefaultRole(wkpCode, folder)
    const sources = uniqueStrings(change(uniqueStrings(install.policy.roleProfile?.toolScope?.sources)))
    changeRoleToolScope(install, { sources })
    log.info('[workspace-session] runtime source scope synced', {
      wkpCode,
      digitalHumanInstanceId: install.instance.id,
      sourceCount: sources.length,
    })
  }

  /** A partner gets its role with its first conversation. Whoever connects a source before that gives it one. */
  private installDefaultRole(wkpCode: string, workspaceRoot: string): RuntimeTemplateInstall {
    const profile = buildDefaultRuntimeRoleProfile()
    const agents = this.storage.get(wkpCode).enabledAgentSlugs
    return writeRuntimeInstall(this.files, {
      digitalHumanInstanceId: safeRuntimeId('dh', wkpCode),
      roleId: normalizeRoleId(profile),
      workspaceRoot,
      templateRef: { id: `runtime-${wkpCode}`, version: 'runtime', name: 'Runtime Digital Human' },
      roleProfile: { ...profile, toolScope: { ...profile.toolScope, agents } },
      systemPrompt: DEFAULT_PROMPTS.system,
      rolePrompt: DEFAULT_PROMPTS.role,
      pythonRef: this.pythonRef,
    })
  }
}
