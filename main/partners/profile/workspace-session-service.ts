import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../../common/digital-humans/role-template'
import type { MaterialDetails, NewMaterial, WorkspaceMaterialQuery } from '../../../common/partners/material'
import type {
  WorkspaceChannelInput,
  WorkspaceKnowledgeSettings,
  WorkspaceSessionProfile,
} from '../../../common/partners/profile'
import type { CHANNEL_CONFIG_CHANGED, ContentArtifactResolver, PartnerModules } from './partner-modules'

type ChannelListener = (wkpCode: string) => void

/** A partner for pages and other services, named by its code. What happens stands in the module of a line. */
export class WorkspaceSessionService {
  constructor(private readonly modules: PartnerModules) {}

  on = (event: typeof CHANNEL_CONFIG_CHANGED, listener: ChannelListener) => this.modules.events.on(event, listener)
  off = (event: typeof CHANNEL_CONFIG_CHANGED, listener: ChannelListener) => this.modules.events.off(event, listener)

  get = (code: string) => this.modules.profiles.get(code)
  list = () => this.modules.profiles.list()
  setLlmConnection = (code: string, slug: string | null) => this.modules.profiles.setLlmConnection(code, slug)
  setSystemPromptAppend = (code: string, text: string) => this.modules.profiles.setSystemPromptAppend(code, text)
  setDigitalHumanTemplateRef = (code: string, templateRef: DigitalHumanTemplateRef | null) =>
    this.modules.profiles.setDigitalHumanTemplateRef(code, templateRef)
  setDigitalHumanRoleProfile = (code: string, role: DigitalHumanRoleProfile | null) =>
    this.modules.profiles.setDigitalHumanRoleProfile(code, role)
  setDigitalHumanOverrides = (code: string, overrides: Record<string, unknown>) =>
    this.modules.profiles.setDigitalHumanOverrides(code, overrides)
  setKnowledgeSettings = (code: string, settings: WorkspaceKnowledgeSettings) =>
    this.modules.profiles.setKnowledgeSettings(code, settings)
  readContextFile = (code: string) => this.modules.profiles.readContextFile(code)
  writeContextFile = (code: string, content: string) => this.modules.profiles.writeContextFile(code, content)
  getWorkspacePath = (code: string) => this.modules.profiles.getWorkspacePath(code)
  delete = (code: string) => this.modules.profiles.delete(code)

  upsertChannelConfig = (code: string, channel: WorkspaceChannelInput) =>
    this.modules.channels.upsertChannelConfig(code, channel)
  removeChannelConfig = (code: string, channelType: string) =>
    this.modules.channels.removeChannelConfig(code, channelType)
  getDingTalkConfigs = () => this.modules.channels.getDingTalkConfigs()

  listAvailableAgents = (code: string) => this.modules.agents.listAvailableAgents(code)
  addEnabledAgent = (code: string, slug: string) => this.modules.agents.addEnabledAgent(code, slug)
  removeEnabledAgent = (code: string, slug: string) => this.modules.agents.removeEnabledAgent(code, slug)

  listWorkspaceAppAccess = (code: string) => this.modules.apps.listWorkspaceAppAccess(code)
  setEnabledAppIds = (code: string, appIds: readonly string[]) => this.modules.apps.setEnabledAppIds(code, appIds)
  resolveCallableAppIds = (code: string, profile?: WorkspaceSessionProfile) =>
    this.modules.apps.resolveCallableAppIds(code, profile)

  getRuntimePolicy = (code: string, extra?: string) => this.modules.policy.getRuntimePolicy(code, extra)
  getSystemPromptAppend = (code: string, extra?: string) => this.modules.policy.getSystemPromptAppend(code, extra)
  getRuntimePromptExtraSections = (code: string, extra?: string) =>
    this.modules.policy.getRuntimePromptExtraSections(code, extra)
  getRuntimeRoleProfile = (code: string) => this.modules.policy.getRuntimeRoleProfile(code)
  findRuntimeTemplateInstall = (workspaceRoot: string) => this.modules.policy.findRuntimeTemplateInstall(workspaceRoot)

  setEnabledSourceSlugs = (code: string, slugs: readonly string[]) =>
    this.modules.scopes.setEnabledSourceSlugs(code, slugs)
  addEnabledSource = (code: string, slug: string) => this.modules.scopes.addEnabledSource(code, slug)
  removeEnabledSource = (code: string, slug: string) => this.modules.scopes.removeEnabledSource(code, slug)
  syncRuntimeRoleAgentScopeForWorkspace = (code: string, agentSlugs: readonly string[]) =>
    this.modules.scopes.syncRuntimeRoleAgentScopeForWorkspace(code, agentSlugs)

  setWorkspaceContentArtifactResolver = (resolver: ContentArtifactResolver) =>
    this.modules.materials.setWorkspaceContentArtifactResolver(resolver)
  isMaterialLibraryEnabled = (code: string) => this.modules.materials.isMaterialLibraryEnabled(code)
  getMaterialLibraryState = (code: string) => this.modules.materials.getMaterialLibraryState(code)
  listMaterials = (code: string, query?: WorkspaceMaterialQuery) => this.modules.materials.listMaterials(code, query)
  getMaterial = (code: string, materialId: string) => this.modules.materials.getMaterial(code, materialId)
  addMaterialFromPath = (code: string, input: NewMaterial) => this.modules.materials.addMaterialFromPath(code, input)
  addMaterialFromArtifact = (code: string, artifactId: string, details?: MaterialDetails) =>
    this.modules.materials.addMaterialFromArtifact(code, artifactId, details)
  importMaterialFiles = (code: string, paths: readonly string[], details?: MaterialDetails) =>
    this.modules.materials.importMaterialFiles(code, paths, details)
  deleteMaterial = (code: string, materialId: string) => this.modules.materials.deleteMaterial(code, materialId)

  ensureSessionWorkspace = (code: string) => this.modules.agentWorkspace.ensureSessionWorkspace(code)
  findSessionWorkspace = (code: string) => this.modules.agentWorkspace.findSessionWorkspace(code)

  getWorkspaceContext = (code: string) => this.modules.context.getWorkspaceContext(code)
  getBusinessWorkspacePath = (code: string) => this.modules.context.getBusinessWorkspacePath(code)
  getPythonRuntimeStatus = (code: string) => this.modules.python.getPythonRuntimeStatus(code)
  ensurePythonRuntime = (code: string) => this.modules.python.ensurePythonRuntime(code)
}
