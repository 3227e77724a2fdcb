/*
 * Keeps the list of agent slugs that a partner has and joins it with the library of all agents for
 * display. Adding and removing both read the stored list, build a new one and pass it to one
 * private save. That save writes the profile first and then gives the same list to the partner's
 * role.
 */
import type { AvailableAgent, WorkspaceSessionProfile } from '../../../common/partners/profile'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { uniqueStrings } from '../../../common/unique-strings'
import { log } from '../../logging/product-log'
import type { RoleScopes } from '../policy/role-scopes'
import type { WorkspaceSessionStorage } from './workspace-session-storage'

/** All agents, whichever partner has them. */
export interface AgentLibrary {
  listAgents(): RunnableAgent[]
  getAgent(slug: string): RunnableAgent | null
}

/** Which of the agents a partner has. */
export class PartnerAgents {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly library: AgentLibrary,
    private readonly scopes: Pick<RoleScopes, 'syncRuntimeRoleAgentScopeForWorkspace'>,
  ) {}

  /** Every agent there is, marked when the partner has it. */
  listAvailableAgents(wkpCode: string): AvailableAgent[] {
    // The library decides what is listed: a slug in the profile that the library doesn't list gets
    // no entry.
    const { enabledAgentSlugs } = this.storage.get(wkpCode)
    return this.library.listAgents().map(({ slug, manifest }) => ({
      slug,
      name: manifest.name,
      description: manifest.description,
      version: manifest.version || '0.1.0',
      sourceType: manifest.source?.type ?? 'local',
      enabled: enabledAgentSlugs.includes(slug),
    }))
  }

  /** The partner's role may use the agent from then on. */
  addEnabledAgent(wkpCode: string, slug: string): WorkspaceSessionProfile {
    // Checked before anything is written, so an unknown slug leaves profile and role as they were.
    if (!this.library.getAgent(slug)) throw new Error(`Runnable agent not found: ${slug}`)
    const { enabledAgentSlugs } = this.storage.get(wkpCode)
    return this.save(wkpCode, slug, uniqueStrings([...enabledAgentSlugs, slug]), 'bound')
  }

  /**
   * Doesn't ask the library, so an agent that is gone from there can still be taken away. A slug
   * that the partner doesn't have leaves the list the same, yet it is saved and synced again.
   */
  removeEnabledAgent(wkpCode: string, slug: string): WorkspaceSessionProfile {
    const { enabledAgentSlugs } = this.storage.get(wkpCode)
    const others = enabledAgentSlugs.filter(bound => bound !== slug)
    return this.save(wkpCode, slug, others, 'unbound')
  }

  private save(wkpCode: string, slug: string, enabledAgentSlugs: string[], change: string): WorkspaceSessionProfile {
    const profile = this.storage.upsert(wkpCode, { enabledAgentSlugs })
    // Gets the full list, not the difference. The result only goes to the log: false neither
    // undoes the binding nor fails the call.
    const inRole = this.scopes.syncRuntimeRoleAgentScopeForWorkspace(wkpCode, enabledAgentSlugs)
    log.info(`[workspace-session] runnable agent ${change}`, {
      wkpCode,
      slug,
      inRole,
      bindingCount: enabledAgentSlugs.length,
    })
    return profile
  }
}
