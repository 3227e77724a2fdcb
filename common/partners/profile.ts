import type { WorkspaceAppCapability, WorkspaceBridgeSummary } from '../apps/workspace-apps'
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../digital-humans/role-template'

// A partner is named by the code of its business workspace. All times are ISO-8601 texts.

/** What the system remembers of a partner beyond what the cloud knows. */
export interface WorkspaceSessionProfile {
  wkpCode: string
  llmConnectionSlug: string | null
  systemPromptAppend: string
  digitalHumanRef: DigitalHumanRef
  digitalHumanTemplateRef: DigitalHumanTemplateRef | null
  digitalHumanRoleProfile: DigitalHumanRoleProfile | null
  digitalHumanOverrides: Record<string, unknown>
  knowledgeSettings: WorkspaceKnowledgeSettings
  /** The managed file with the partner's AGENTS.md. */
  agentsMdRef: string | null
  enabledAgentSlugs: string[]
  enabledAppIds: string[]
  /** Until somebody chose the apps, the partner has all of its workspace; afterwards an empty choice means none. */
  appScopeConfigured: boolean
  channelConfigs: WorkspaceChannelConfig[]
  createdAt: string
  updatedAt: string
}

/** Paths in the partner's content folder. */
export interface DigitalHumanRef {
  rootDir: string
  identityPath: string
  knowledgeManifestPath: string
}

export interface WorkspaceKnowledgeSettings {
  cloudParsing: CloudParsingSettings
}

/** Whether documents that can't be read here are sent to a parsing service. */
export interface CloudParsingSettings {
  enabled: boolean
  provider: 'mineru' | 'document-ai'
  /** Empty for the service's own address. */
  endpoint: string
  accessToken: string
}

/** A chat channel through which people reach the partner. There is one of each type. */
export interface WorkspaceChannelConfig {
  /** Such as "dingtalk". */
  channelType: string
  enabled: boolean
  config: {
    clientId: string
    clientSecret: string
    /** The senders that the user has admitted. A save without the list keeps it. */
    allowedSenders?: string[]
  }
  createdAt: string
  updatedAt: string
}

/** A channel as a page hands it in. */
export type WorkspaceChannelInput = Omit<WorkspaceChannelConfig, 'createdAt' | 'updatedAt'> &
  Partial<Pick<WorkspaceChannelConfig, 'createdAt'>>

/** A partner's DingTalk robot, with its secret. It never leaves the main process. */
export interface DingTalkBinding {
  wkpCode: string
  wkpName: string
  config: WorkspaceChannelConfig
}

export interface AvailableAgent {
  slug: string
  name: string
  description: string
  version: string
  sourceType: string
  /** Whether the partner has it. */
  enabled: boolean
}

export type WorkspaceAppAccess = Pick<WorkspaceAppCapability, 'appCode' | 'appName' | 'appIcon' | 'appVersion'>

/** The partner's business workspace as its chat page shows it. */
export interface WorkspaceContext {
  agentId: string
  generatedAt: string
  workspace: WorkspaceContextDetail | null
  /** The same as a text for the model. */
  promptContext: string | null
}

export interface WorkspaceContextDetail extends Omit<WorkspaceBridgeSummary, 'wkpIcon'> {
  apps: WorkspaceContextApp[]
}

export interface WorkspaceContextApp
  extends WorkspaceAppAccess,
    Pick<WorkspaceAppCapability, 'wkpCode' | 'updatedAt' | 'executionState'> {
  appDescription: string | null
}

/** The Python environment that partners work with. */
export interface WorkspacePythonRuntimeStatus {
  /** "base-fallback": only the interpreter that the environment is made from can be used. */
  status: 'ready' | 'base-fallback' | 'unavailable'
  venvReady: boolean
  basePythonReady: boolean
  createAttempted: boolean
  created: boolean
  workspaceRootPath: string
  runtimeDir: string
  venvPath: string
  tmpDir: string
  activePythonPath: string
  basePythonPath?: string
  dataDirPattern: string
  outputsDirPattern: string
  error?: string
}
