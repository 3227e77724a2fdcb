/*
 * Builds the objects behind the partner profiles out of the services that the caller already
 * holds. One storage, one event emitter and one policy object are made here and shared by the
 * modules that need them. The order of construction follows their dependencies: the storage comes
 * first, the policy takes the finished app module, and the material library takes the policy.
 * Nothing is remembered between calls, so a second call gives a separate set whose emitter knows
 * none of the first one's listeners.
 */
import { EventEmitter } from '../../../common/event-emitter'
import type { RuntimeTemplateInstall } from '../../digital-humans/template-install'
import { type RuntimePythonEnsureInput, RuntimePythonEnvironmentService } from '../../environments/python-environment'
import type { RuntimeHomePaths } from '../../environments/runtime-home'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { AiSessionService } from '../facade/ai-session-service'
import { MaterialLibrary } from '../materials/material-library'
import { PartnerAgentWorkspace } from '../policy/agent-workspace'
import { PartnerPython } from '../policy/python-runtime'
import { RoleScopes } from '../policy/role-scopes'
import { RuntimePolicies } from '../policy/runtime-policy'
import { PartnerContext } from '../policy/workspace-context'
import type { BusinessWorkspaces } from './business-workspaces'
import { type AgentLibrary, PartnerAgents } from './partner-agents'
import { PartnerApps } from './partner-apps'
import { PartnerChannels } from './partner-channels'
import { ProfileChanges } from './profile-changes'
import { WorkspaceSessionService } from './workspace-session-service'
import { WorkspaceSessionStorage } from './workspace-session-storage'

export interface PartnerSurroundings {
  database: DatabaseRuntime
  files: FileAssetService
  workspaces: BusinessWorkspaces
  agents: AgentLibrary
  sessions: Pick<AiSessionService, 'getWorkspaces' | 'createWorkspaceAtPath'>
  /** Gives a partner its role, when it has none yet. */
  ensurePartnerRuntime(wkpCode: string): RuntimeTemplateInstall
  runtimeHome: RuntimeHomePaths
  pythonDefaults?: RuntimePythonEnsureInput
}

export function createWorkspaceSessionService(surroundings: PartnerSurroundings): WorkspaceSessionService {
  const { database, files, workspaces, agents, sessions, runtimeHome, pythonDefaults } = surroundings
  // The profile and channel modules both emit on this emitter and the service receives it too, so
  // one subscription hears of channel changes from either module.
  const events = new EventEmitter()
  const storage = new WorkspaceSessionStorage(database, files)
  const environments = new RuntimePythonEnvironmentService(runtimeHome, { defaultEnsureOptions: pythonDefaults })
  // The function is passed on without its object, so an implementation that relies on `this` has
  // to be bound by the caller.
  const scopes = new RoleScopes(storage, workspaces, surroundings.ensurePartnerRuntime)
  const apps = new PartnerApps(storage, workspaces)
  const python = new PartnerPython(workspaces, environments, runtimeHome)
  // Takes the same app module that the service exposes, so both work with one set of rules for
  // callable apps.
  const policy = new RuntimePolicies(storage, workspaces, apps, files)
  return new WorkspaceSessionService({
    events,
    profiles: new ProfileChanges(storage, workspaces, events),
    channels: new PartnerChannels(storage, workspaces, events),
    agents: new PartnerAgents(storage, agents, scopes),
    apps,
    policy,
    materials: new MaterialLibrary(database, files, storage, policy),
    scopes,
    agentWorkspace: new PartnerAgentWorkspace(sessions, workspaces, python),
    context: new PartnerContext(workspaces),
    python,
  })
}
