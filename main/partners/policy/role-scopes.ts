/*
 * Changes the tool scope of a partner's installed role. The source methods meet in changeSources,
 * which reads the current list, applies the change and writes the result back, and which has a
 * role made first when the partner has none. The agent sync makes no role; its return value tells
 * whether there was one to change.
 */
import type { WorkspaceSessionProfile } from '../../../common/partners/profile'
import { uniqueStrings } from '../../../common/unique-strings'
import {
  changeRoleToolScope,
  findRuntimeTemplateInstall,
  type RuntimeTemplateInstall,
} from '../../digital-humans/template-install'
import { log } from '../../logging/product-log'
import { requireText } from '../../store/stored-values'
import { type BusinessWorkspaces, requirePartnerFolder } from '../profile/business-workspaces'
import type { WorkspaceSessionStorage } from '../profile/workspace-session-storage'

/** Which sources and agents the role of a partner may use. */
export class RoleScopes {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: BusinessWorkspaces,
    private readonly ensurePartnerRuntime: (wkpCode: string) => RuntimeTemplateInstall,
  ) {}

  /**
   * Replaces the whole list, whatever was enabled before.
   */
  setEnabledSourceSlugs(wkpCode: string, slugs: readonly string[]): void {
    this.changeSources(wkpCode, () => slugs)
  }

  addEnabledSource(wkpCode: string, slug: string): WorkspaceSessionProfile {
    const added = requireText('Source slug', slug)
    // Adding a source that is already enabled leaves the list as it was, since changeSources
    // removes the duplicate.
    this.changeSources(wkpCode, current => [...current, added])
    return this.storage.get(wkpCode)
  }

  removeEnabledSource(wkpCode: string, slug: string): WorkspaceSessionProfile {
    const removed = requireText('Source slug', slug)
    this.changeSources(wkpCode, current => current.filter(enabled => enabled !== removed))
    return this.storage.get(wkpCode)
  }

  /** Lets the partner's role use exactly these agents. False for a partner that has no role yet. */
  syncRuntimeRoleAgentScopeForWorkspace(wkpCode: string, agentSlugs: readonly string[]): boolean {
    const folder = this.workspaces.getWorkspaceLocalPath(wkpCode)
    // A missing folder passes through as a falsy value, so the check below covers both cases and
    // the log tells them apart.
    const install = folder && findRuntimeTemplateInstall(folder)
    if (!install) {
      log.info('[workspace-session] runtime runnable agent scope sync skipped', {
        wkpCode,
        reason: folder ? 'runtime-install-missing' : 'workspace-root-missing',
      })
      return false
    }
    // These agents are an upper limit: RuntimePolicies later keeps only those that the partner's
    // profile has enabled too.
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
    // A new role is made only when none is found. An error over a damaged role passes through, so
    // that role isn't replaced.
    const install = findRuntimeTemplateInstall(folder) ?? this.ensurePartnerRuntime(wkpCode)
    // The inner call gives the change a list to work on even when the role has none. The outer one
    // is needed because the change may bring in a duplicate: crm added to crm ends as a single
    // crm.
    const sources = uniqueStrings(change(uniqueStrings(install.policy.roleProfile?.toolScope?.sources)))
    changeRoleToolScope(install, { sources })
    log.info('[workspace-session] runtime source scope synced', {
      wkpCode,
      digitalHumanInstanceId: install.instance.id,
      sourceCount: sources.length,
    })
  }
}
