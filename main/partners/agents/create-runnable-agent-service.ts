/*
 * Wires the storages, run store and accounts into one agent service and hands part of it to the
 * tools of sessions through a port. Bindings are kept in the partners' profiles: a folder is first
 * turned into a partner code, then that partner's enabled slugs are read or changed.
 */
import type { AuthProfile } from '../../../common/apps/account'
import { shortLogHash } from '../../logging/log-hash'
import { log } from '../../logging/product-log'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { configureRunnableAgentApplicationPort } from '../../tools/session-tools/runnable-agent-port'
import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import { AgentAccounts } from './agent-accounts'
import { SqliteAgentRunStore } from './agent-run-store'
import { AgentVersionStorage } from './agent-version-storage'
import { type AgentBindings, type AgentSessions, RunnableAgentService } from './runnable-agent-service'
import { RunnableAgentStorage } from './runnable-agent-storage'

type Partners = Pick<WorkspaceSessionService, 'get' | 'addEnabledAgent' | 'removeEnabledAgent'>

export interface AgentSurroundings {
  database: DatabaseRuntime
  files: FileAssetService
  sessions: AgentSessions
  /** Who is signed in. */
  profile(): AuthProfile | null
  findPartnerCode(workspaceRootPath: string): string | null | undefined
  /** Asked anew for each call: the partner profiles need the agents, so they come later. */
  partners(): Partners
}

/** The agents, which the tools of sessions can reach from then on. */
export function createRunnableAgentService(surroundings: AgentSurroundings): RunnableAgentService {
  const { database, files, sessions } = surroundings
  const runs = new SqliteAgentRunStore(database)
  // Comes before the service exists, so no run that this service starts can be among those handled
  // here.
  runs.cancelInterruptedRuns()
  const accounts = new AgentAccounts(database, files, surroundings.profile)
  const service = new RunnableAgentService(
    new RunnableAgentStorage(database, files, accounts),
    runs,
    sessions,
    new AgentVersionStorage(database, files, accounts),
    createAgentBindings(surroundings),
  )
  // Tools can list, read, create and update, each for a given root folder. Deleting and running
  // are not offered here.
  configureRunnableAgentApplicationPort({
    list: root => service.listAgentsStrict(root),
    get: (root, slug) => service.getAgentForWorkspace(root, slug),
    create: (root, input) => service.createAgent(root, input),
    update: (root, input) => service.updateAgent(root, input),
  })
  return service
}

/** A partner's role follows its profile, so an agent that was just bound can run at once. */
function createAgentBindings({
  findPartnerCode,
  partners,
}: Pick<AgentSurroundings, 'findPartnerCode' | 'partners'>): AgentBindings {
  return {
    // Reads the profile on each call and keeps no copy, so a slug just added or removed counts at
    // the next check. A folder without a partner gives an empty list.
    workspaceAgentBindingResolver: root => {
      const code = findPartnerCode(root)
      return code ? partners().get(code).enabledAgentSlugs : []
    },
    bindAgentToWorkspace: (root, slug) => {
      const wkpCode = findPartnerCode(root)
      // Without a partner nothing is bound and nothing is thrown; the log shows the folder only as
      // a hash.
      if (!wkpCode) {
        log.warn('[runnable-agent] 未找到工作空间绑定目标', { workspaceRootHash: shortLogHash(root), slug })
        return
      }
      // The count is taken from the profile after the addition, so it includes this slug.
      const bindingCount = partners().addEnabledAgent(wkpCode, slug).enabledAgentSlugs.length
      log.info('[runnable-agent] 智能体已绑定到工作空间', { wkpCode, slug, bindingCount })
    },
    unbindAgentFromWorkspace: (root, slug) => {
      const wkpCode = findPartnerCode(root)
      if (!wkpCode) return
      partners().removeEnabledAgent(wkpCode, slug)
      log.info('[runnable-agent] 智能体已从工作空间解绑', { wkpCode, slug })
    },
  }
}
