/*
 * Builds the parts that make up the partner service and joins them into one object. The parts work
 * on one shared storage wherever they need the profile, so a change made through one is seen by
 * the others. They are created in order of need: apps before policy, scopes before agents, policy
 * before materials, Python before the agent workspace. The result offers the parts themselves and,
 * beside them, selected methods that can be called directly.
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
import { WorkspaceSessionStorage } from './workspace-session-storage'

/**
 * What the caller has to supply. The service creates none of these itself, and it offers no method
 * here to close them, so their lifetime stays with the caller.
 */
export interface PartnerSurroundings {
  database: DatabaseRuntime
  files: FileAssetService
  workspaces: BusinessWorkspaces
  agents: AgentLibrary
  /**
   * Two methods suffice, because the sessions are handed only to the agent workspace.
   */
  sessions: Pick<AiSessionService, 'getWorkspaces' | 'createWorkspaceAtPath'>
  /** Gives a partner its role, when it has none yet. */
  ensurePartnerRuntime(wkpCode: string): RuntimeTemplateInstall
  runtimeHome: RuntimeHomePaths
  /**
   * Without a value, the Python environments are created with undefined default options.
   */
  pythonDefaults?: RuntimePythonEnsureInput
}

/** The partners, each named by its code. Whatever changes a partner's profile gives the profile back. */
export type WorkspaceSessionService = ReturnType<typeof createWorkspaceSessionService>

export function createWorkspaceSessionService(surroundings: PartnerSurroundings) {
  // `agents` and `ensurePartnerRuntime` are not taken out here: the name `agents` is needed below
  // for the part that binds agents to partners.
  const { database, files, workspaces, sessions, runtimeHome, pythonDefaults } = surroundings
  // Profiles and channels announce their changes on this one emitter, and `on` listens to it. With
  // an emitter of its own, a part's changes would not reach those listeners.
  const events = new EventEmitter()
  const storage = new WorkspaceSessionStorage(database, files)
  const environments = new RuntimePythonEnvironmentService(runtimeHome, { defaultEnsureOptions: pythonDefaults })
  // The function is passed without its object, so an implementation of `ensurePartnerRuntime`
  // can't count on `this` being the surroundings.
  const scopes = new RoleScopes(storage, workspaces, surroundings.ensurePartnerRuntime)
  const apps = new PartnerApps(storage, workspaces)
  const python = new PartnerPython(workspaces, environments, runtimeHome)
  const policy = new RuntimePolicies(storage, workspaces, apps, files)
  const profiles = new ProfileChanges(storage, workspaces, events)
  const channels = new PartnerChannels(storage, workspaces, events)
  const agents = new PartnerAgents(storage, surroundings.agents, scopes)
  const materials = new MaterialLibrary(database, files, storage, policy)
  const agentWorkspace = new PartnerAgentWorkspace(sessions, workspaces, python)
  const context = new PartnerContext(workspaces)
  // The service type is derived from this object, so a new entry is part of the type at once. The
  // methods are bound because they would lose their part as `this` when called on the service or
  // passed around. Binding happens once: replacing a method on a part later doesn't change the
  // entry here.
  return {
    profiles,
    channels,
    agents,
    apps,
    policy,
    scopes,
    materials,
    agentWorkspace,
    context,
    python,

    // What other subjects of the program ask of partners. Each is the function itself.
    on: events.on.bind(events),
    get: profiles.get.bind(profiles),
    getWorkspacePath: profiles.getWorkspacePath.bind(profiles),
    upsertChannelConfig: channels.upsertChannelConfig.bind(channels),
    getDingTalkConfigs: channels.getDingTalkConfigs.bind(channels),
    addEnabledAgent: agents.addEnabledAgent.bind(agents),
    removeEnabledAgent: agents.removeEnabledAgent.bind(agents),
    listWorkspaceAppAccess: apps.listWorkspaceAppAccess.bind(apps),
    setEnabledAppIds: apps.setEnabledAppIds.bind(apps),
    resolveCallableAppIds: apps.resolveCallableAppIds.bind(apps),
    getRuntimePolicy: policy.getRuntimePolicy.bind(policy),
    getRuntimePromptExtraSections: policy.getRuntimePromptExtraSections.bind(policy),
    setEnabledSourceSlugs: scopes.setEnabledSourceSlugs.bind(scopes),
    addEnabledSource: scopes.addEnabledSource.bind(scopes),
    setWorkspaceContentArtifactResolver: materials.setWorkspaceContentArtifactResolver.bind(materials),
    listMaterials: materials.listMaterials.bind(materials),
    getMaterial: materials.getMaterial.bind(materials),
    ensureSessionWorkspace: agentWorkspace.ensureSessionWorkspace.bind(agentWorkspace),
    getBusinessWorkspacePath: context.getBusinessWorkspacePath.bind(context),
  }
}
