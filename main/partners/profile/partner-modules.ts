import type { Workspace } from '../../../common/config/stored-config'
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../../common/digital-humans/role-template'
import type { EventEmitter } from '../../../common/event-emitter'
import type {
  MaterialDetails,
  MaterialImportResult,
  NewMaterial,
  WorkspaceMaterialAsset,
  WorkspaceMaterialLibraryState,
  WorkspaceMaterialList,
  WorkspaceMaterialQuery,
} from '../../../common/partners/material'
import type {
  AvailableAgent,
  DingTalkBinding,
  WorkspaceAppAccess,
  WorkspaceChannelInput,
  WorkspaceContext,
  WorkspaceKnowledgeSettings,
  WorkspacePythonRuntimeStatus,
  WorkspaceSessionProfile,
} from '../../../common/partners/profile'
import type { SessionRuntimePolicy } from '../../../common/partners/runtime-policy'
import type { RuntimeTemplateInstall } from '../../digital-humans/template-install'

/** Tells the code of a partner whose chat channels may have changed. */
export const CHANNEL_CONFIG_CHANGED = 'workspaceSession:channelConfigChanged'

/** The file of a partner's delivery. Fails when there is none. */
export type ContentArtifactResolver = (
  wkpCode: string,
  artifactId: string,
) => { artifactId: string; absolutePath: string; displayName: string }

/**
 * What stands behind the front of the partner profiles. A partner is named by its code; whatever changes its profile
 * gives it back.
 */
export interface PartnerModules {
  events: EventEmitter

  profiles: {
    get(wkpCode: string): WorkspaceSessionProfile
    /** The profile of every business workspace, in their order. */
    list(): WorkspaceSessionProfile[]
    setLlmConnection(wkpCode: string, slug: string | null): WorkspaceSessionProfile
    setSystemPromptAppend(wkpCode: string, text: string): WorkspaceSessionProfile
    setDigitalHumanTemplateRef(wkpCode: string, templateRef: DigitalHumanTemplateRef | null): WorkspaceSessionProfile
    setDigitalHumanRoleProfile(wkpCode: string, role: DigitalHumanRoleProfile | null): WorkspaceSessionProfile
    setDigitalHumanOverrides(wkpCode: string, overrides: Record<string, unknown>): WorkspaceSessionProfile
    setKnowledgeSettings(wkpCode: string, settings: WorkspaceKnowledgeSettings): WorkspaceSessionProfile
    readContextFile(wkpCode: string): string
    writeContextFile(wkpCode: string, content: string): void
    getWorkspacePath(wkpCode: string): string
    delete(wkpCode: string): void
  }

  channels: {
    upsertChannelConfig(wkpCode: string, channel: WorkspaceChannelInput): WorkspaceSessionProfile
    removeChannelConfig(wkpCode: string, channelType: string): WorkspaceSessionProfile
    /** The robots that can be connected, with their secrets. */
    getDingTalkConfigs(): DingTalkBinding[]
  }

  agents: {
    /** Every agent there is, marked when the partner has it. */
    listAvailableAgents(wkpCode: string): AvailableAgent[]
    /** The partner's role may use the agent from then on. */
    addEnabledAgent(wkpCode: string, slug: string): WorkspaceSessionProfile
    removeEnabledAgent(wkpCode: string, slug: string): WorkspaceSessionProfile
  }

  apps: {
    listWorkspaceAppAccess(wkpCode: string): WorkspaceAppAccess[]
    setEnabledAppIds(wkpCode: string, appIds: readonly string[]): WorkspaceSessionProfile
    /** The apps that the partner's sessions may call. The profile is read when it isn't given. */
    resolveCallableAppIds(wkpCode: string, profile?: WorkspaceSessionProfile): string[]
  }

  policy: {
    /** The extra text becomes the first of the sections that follow the role's prompts. */
    getRuntimePolicy(wkpCode: string, extraPromptAppend?: string): SessionRuntimePolicy
    getSystemPromptAppend(wkpCode: string, extraPromptAppend?: string): string | undefined
    getRuntimePromptExtraSections(wkpCode: string, extraPromptAppend?: string): string[]
    getRuntimeRoleProfile(wkpCode: string): DigitalHumanRoleProfile | null
    findRuntimeTemplateInstall(workspaceRoot: string): RuntimeTemplateInstall | null
  }

  scopes: {
    setEnabledSourceSlugs(wkpCode: string, slugs: readonly string[]): void
    addEnabledSource(wkpCode: string, slug: string): WorkspaceSessionProfile
    removeEnabledSource(wkpCode: string, slug: string): WorkspaceSessionProfile
    /** Lets the partner's role use exactly these agents. False for a partner that has no role yet. */
    syncRuntimeRoleAgentScopeForWorkspace(wkpCode: string, agentSlugs: readonly string[]): boolean
  }

  agentWorkspace: {
    /** The workspace in which the partner's sessions run; made when it is missing or the partner's folder moved. */
    ensureSessionWorkspace(wkpCode: string): Promise<Workspace>
    findSessionWorkspace(wkpCode: string): Workspace | null
  }

  context: {
    getWorkspaceContext(wkpCode: string): WorkspaceContext
    /** The partner's own folder, in which its agent works. */
    getBusinessWorkspacePath(wkpCode: string): string
  }

  materials: {
    setWorkspaceContentArtifactResolver(resolver: ContentArtifactResolver): void
    isMaterialLibraryEnabled(wkpCode: string): boolean
    getMaterialLibraryState(wkpCode: string): WorkspaceMaterialLibraryState
    listMaterials(wkpCode: string, query?: WorkspaceMaterialQuery): WorkspaceMaterialList
    getMaterial(wkpCode: string, materialId: string): WorkspaceMaterialAsset | null
    addMaterialFromPath(wkpCode: string, input: NewMaterial): Promise<WorkspaceMaterialAsset>
    addMaterialFromArtifact(wkpCode: string, id: string, details?: MaterialDetails): Promise<WorkspaceMaterialAsset>
    /** Files and folders. One that fails doesn't stop the others. */
    importMaterialFiles(
      wkpCode: string,
      paths: readonly string[],
      details?: MaterialDetails,
    ): Promise<MaterialImportResult>
    deleteMaterial(wkpCode: string, materialId: string): WorkspaceMaterialAsset | null
  }

  python: {
    getPythonRuntimeStatus(wkpCode: string): WorkspacePythonRuntimeStatus
    /** Waits until the environment is made, if it is missing. */
    ensurePythonRuntime(wkpCode: string): Promise<WorkspacePythonRuntimeStatus>
  }
}

/** What the class behind a member implements: `class PartnerApps implements PartnerModule<'apps'>`. */
export type PartnerModule<Name extends keyof PartnerModules> = PartnerModules[Name]
