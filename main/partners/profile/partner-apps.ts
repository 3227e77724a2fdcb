/*
 * Decides which apps a partner may use by comparing its stored choice with the apps that its
 * business workspace has at the moment. The comparison is made when the choice is saved and again
 * when it is resolved, since the workspace can change in between. Until a choice has been saved,
 * every app of the workspace is callable.
 */
import type { WorkspaceAppAccess, WorkspaceSessionProfile } from '../../../common/partners/profile'
import { uniqueStrings } from '../../../common/unique-strings'
import { log } from '../../logging/product-log'
import { textOrNull } from '../../store/stored-values'
import type { BusinessWorkspaces } from './business-workspaces'
import type { WorkspaceSessionStorage } from './workspace-session-storage'

/** Which apps of its business workspace a partner may use. */
export class PartnerApps {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: BusinessWorkspaces,
  ) {}

  /**
   * Shows the apps whether or not they are enabled. A workspace without a detail gives an empty
   * list, not an error.
   */
  listWorkspaceAppAccess(wkpCode: string): WorkspaceAppAccess[] {
    const apps = this.workspaces.getWorkspaceDetail(wkpCode)?.apps ?? []
    return apps.map(({ appCode, appName, appIcon, appVersion }) => ({
      appCode,
      appName,
      appIcon,
      appVersion: textOrNull(appVersion),
    }))
  }

  setEnabledAppIds(wkpCode: string, appIds: readonly string[]): WorkspaceSessionProfile {
    const usable = this.usableAppIds(wkpCode)
    const requested = uniqueStrings(appIds)
    // Unknown ids are dropped without an error and only counted in the log: with usable a and b, a
    // request for b and c saves b.
    const enabledAppIds = requested.filter(appId => usable.includes(appId))
    // The flag tells "nothing chosen yet" from "chosen: none". With it set, an empty list means no
    // apps at all.
    const profile = this.storage.upsert(wkpCode, { enabledAppIds, appScopeConfigured: true })
    log.info('[workspace-session] digital human app scope saved', {
      wkpCode,
      enabledCount: enabledAppIds.length,
      usableCount: usable.length,
      rejectedCount: requested.length - enabledAppIds.length,
    })
    return profile
  }

  /** The apps that the partner's sessions may call. The profile is read when it isn't given. */
  resolveCallableAppIds(wkpCode: string, profile = this.storage.get(wkpCode)): string[] {
    const usable = this.usableAppIds(wkpCode)
    if (!profile.appScopeConfigured) return usable
    // With a and b saved and a workspace that now has b and c, only b remains; c has to be enabled
    // first.
    return profile.enabledAppIds.filter(appId => usable.includes(appId))
  }

  private usableAppIds(wkpCode: string): string[] {
    return uniqueStrings(this.workspaces.getWorkspaceDetail(wkpCode)?.apps.map(({ appCode }) => appCode))
  }
}
