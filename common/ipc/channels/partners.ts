import type { Workspace } from '../../config/stored-config'
import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../digital-humans/role-template'
import type {
  KnowledgeDeletionResult,
  KnowledgeDocument,
  KnowledgeDocumentInput,
  KnowledgeDocumentPatch,
  KnowledgeFilesView,
  KnowledgeFolder,
  KnowledgeFolderInput,
  KnowledgeFolderPatch,
  KnowledgeImportOptions,
  KnowledgeImportResult,
  KnowledgeLabelling,
  KnowledgeLibraryView,
  KnowledgeOverview,
  KnowledgeSourceSummary,
} from '../../knowledge/records'
import type {
  MaterialDetails,
  MaterialImportResult,
  NewMaterial,
  WorkspaceMaterialAsset,
  WorkspaceMaterialLibraryState,
  WorkspaceMaterialList,
  WorkspaceMaterialQuery,
} from '../../partners/material'
import type {
  AvailableAgent,
  WorkspaceChannelConfig,
  WorkspaceChannelInput,
  WorkspaceContext,
  WorkspaceKnowledgeSettings,
  WorkspacePythonRuntimeStatus,
  WorkspaceSessionProfile,
} from '../../partners/profile'
import type {
  AgentRun,
  RunnableAgent,
  RunnableAgentInput,
  RunnableAgentValidation,
  RunnableAgentVersion,
} from '../../partners/runnable-agent'
import type { SessionRuntimePolicy } from '../../partners/runtime-policy'
import type {
  NewWorkspaceTask,
  OutputRequirementInput,
  TaskStartInput,
  TaskStartResult,
  WorksetAttachment,
  WorkspaceTaskDetails,
  WorkspaceTaskQuery,
  WorkspaceTaskSummary,
} from '../../partners/task'
import { type Request, request, sessionRequest } from '../contract'
import type { FileFilter } from './ai'

/**
 * A partner's profile as pages see it: `STORED_SECRET_PLACEHOLDER` stands for each stored secret. A page that sends
 * the placeholder back keeps the secret.
 */
export interface PageProfile extends Omit<WorkspaceSessionProfile, 'channelConfigs'> {
  channelConfigs: PageChannelConfig[]
}

export interface PageChannelConfig extends WorkspaceChannelConfig {
  hasClientSecret: boolean
}

/** Whether people reach the partner through a chat channel at this moment. */
export interface ChannelState {
  status: 'disconnected' | 'connecting' | 'connected' | 'error'
  /** For the user. */
  error?: string
}

/** Somebody who may write to a partner's robot from now on. */
export interface AdmittedSender {
  senderId: string
  senderName: string
}

interface StoredAgentResult {
  agent: RunnableAgent
  version: RunnableAgentVersion
}

/** The small agents of partners. Without a root folder they are those of all partners. */
export const runnableAgent = {
  listAgents: request<[workspaceRootPath?: string], RunnableAgent[]>('runnable-agent:list'),
  getAgent: request<[slug: string, workspaceRootPath?: string], RunnableAgent | null>('runnable-agent:get'),
  deleteAgent: request<[slug: string, workspaceRootPath?: string], boolean>('runnable-agent:delete'),
  readAgent: request<
    [workspaceRootPath: string, slug: string],
    Pick<RunnableAgent, 'slug' | 'manifest' | 'skill' | 'currentVersion' | 'updatedAt'> | null
  >('runnable-agent:read'),
  createAgent: request<[workspaceRootPath: string, input: RunnableAgentInput], StoredAgentResult>(
    'runnable-agent:create',
  ),
  updateAgent: request<[workspaceRootPath: string, input: RunnableAgentInput & { slug: string }], StoredAgentResult>(
    'runnable-agent:update',
  ),
  validate: request<[manifest: unknown, skill: unknown], RunnableAgentValidation>('runnable-agent:validate'),
  validateManifest: request<[manifest: unknown], RunnableAgentValidation>('runnable-agent:manifest:validate'),
  validateSkill: request<[skill: unknown], RunnableAgentValidation>('runnable-agent:skill:validate'),
  listRunsBySession: sessionRequest<[], AgentRun[]>('runnable-agent:runs:list-by-session'),
  getRun: request<[runId: string], AgentRun | null>('runnable-agent:runs:get'),
  runInSession: sessionRequest<[slug: string, input: Record<string, unknown>], AgentRun>(
    'runnable-agent:run-in-session',
  ),
}

export interface ImportDialogOptions {
  title?: string
  filters?: FileFilter[]
}

const partner = <More extends unknown[], R>(action: string) =>
  request<[wkpCode: string, ...More], R>(`workspace-session:${action}`)

/** A partner: its profile, what it may use and where it works. */
export const workspaceSession = {
  get: partner<[], PageProfile>('get'),
  list: request<[], PageProfile[]>('workspace-session:list'),
  /** An empty slug follows the default connection. */
  setLlmConnection: partner<[llmConnectionSlug: string | null], PageProfile>('set-llm-connection'),
  setSystemPromptAppend: partner<[text: string], PageProfile>('set-system-prompt-append'),
  setDigitalHumanTemplateRef: partner<[templateRef: DigitalHumanTemplateRef | null], PageProfile>(
    'set-digital-human-template-ref',
  ),
  setDigitalHumanRoleProfile: partner<[profile: DigitalHumanRoleProfile | null], PageProfile>(
    'set-digital-human-role-profile',
  ),
  setDigitalHumanOverrides: partner<[overrides: Record<string, unknown>], PageProfile>('set-digital-human-overrides'),
  setKnowledgeSettings: partner<[settings: WorkspaceKnowledgeSettings], PageProfile>('set-knowledge-settings'),
  addEnabledAgent: partner<[slug: string], PageProfile>('add-enabled-agent'),
  removeEnabledAgent: partner<[slug: string], PageProfile>('remove-enabled-agent'),
  addEnabledSource: partner<[slug: string], PageProfile>('add-enabled-source'),
  removeEnabledSource: partner<[slug: string], PageProfile>('remove-enabled-source'),
  upsertChannelConfig: partner<[channel: WorkspaceChannelInput], PageProfile>('upsert-channel-config'),
  removeChannelConfig: partner<[channelType: string], PageProfile>('remove-channel-config'),
  listAvailableAgents: partner<[], AvailableAgent[]>('list-available-agents'),

  getWorkspaceContext: partner<[], WorkspaceContext>('get-workspace-context'),
  /** The partner's content folder. */
  getWorkspacePath: partner<[], string>('get-workspace-path'),
  getSystemPromptAppend: partner<[extraPromptAppend?: string], string | undefined>('get-system-prompt-append'),
  getRuntimePolicy: partner<[extraPromptAppend?: string], SessionRuntimePolicy>('get-runtime-policy'),
  /** The agent workspace in which the partner's sessions run; made when it is missing. */
  ensureSessionWorkspace: partner<[], Workspace>('ensure-session-workspace'),
  findSessionWorkspace: partner<[], Workspace | null>('find-session-workspace'),
  /** The partner's AGENTS.md. */
  readContextFile: partner<[], string>('read-context-file'),
  writeContextFile: partner<[content: string], void>('write-context-file'),
  getPythonRuntimeStatus: partner<[], WorkspacePythonRuntimeStatus>('get-python-runtime-status'),
  ensurePythonRuntime: partner<[], WorkspacePythonRuntimeStatus>('ensure-python-runtime'),
}

export const partnerChannels = {
  getChannelState: partner<[channelType: string], ChannelState>('get-channel-state'),
  /** Takes the code that the robot gave a stranger. */
  admitSender: partner<[channelType: string, code: string], AdmittedSender>('admit-sender'),
}

/** What a partner has read. */
export const partnerKnowledge = {
  listKnowledgeFiles: partner<[], KnowledgeFilesView>('list-knowledge-files'),
  listKnowledgeLibrary: partner<[], KnowledgeLibraryView>('list-knowledge-library'),
  listKnowledgeOverview: partner<[], KnowledgeOverview>('list-knowledge-overview'),
  createKnowledgeFolder: partner<[input: KnowledgeFolderInput], KnowledgeFolder>('create-knowledge-folder'),
  updateKnowledgeFolder: partner<[folderId: string, patch: KnowledgeFolderPatch], KnowledgeFolder>(
    'update-knowledge-folder',
  ),
  deleteKnowledgeFolder: partner<[folderId: string], KnowledgeFolder>('delete-knowledge-folder'),
  createKnowledgeDocument: partner<[input: KnowledgeDocumentInput], KnowledgeDocument>('create-knowledge-document'),
  getKnowledgeDocument: partner<[docId: string], KnowledgeDocument>('get-knowledge-document'),
  saveKnowledgeDocument: partner<[docId: string, input: KnowledgeDocumentPatch], KnowledgeDocument>(
    'save-knowledge-document',
  ),
  /** Saves, and lets the partner know the document as it is now. */
  syncKnowledgeDocument: partner<[docId: string, input: KnowledgeDocumentPatch], KnowledgeDocument>(
    'sync-knowledge-document',
  ),
  deleteKnowledgeDocument: partner<[docId: string], KnowledgeDeletionResult>('delete-knowledge-document'),
  deleteKnowledgeSource: partner<[sourceIdOrPath: string], KnowledgeDeletionResult>('delete-knowledge-source'),
  updateKnowledgeSourceMetadata: partner<
    [sourceIdOrPath: string, patch: Partial<KnowledgeLabelling>],
    KnowledgeSourceSummary
  >('update-knowledge-source-metadata'),
  /** Asks the user for files first. */
  importKnowledgeFiles: partner<[options?: ImportDialogOptions & KnowledgeImportOptions], KnowledgeImportResult>(
    'import-knowledge-files',
  ),
}

/** Pictures, videos and other files that a partner works with. */
export const partnerMaterials = {
  getMaterialLibraryState: partner<[], WorkspaceMaterialLibraryState>('get-material-library-state'),
  listMaterials: partner<[query?: WorkspaceMaterialQuery], WorkspaceMaterialList>('list-materials'),
  getMaterial: partner<[materialId: string], WorkspaceMaterialAsset | null>('get-material'),
  addMaterialFromPath: partner<[input: NewMaterial], WorkspaceMaterialAsset>('add-material-from-path'),
  addMaterialFromArtifact: partner<[artifactId: string, input: MaterialDetails], WorkspaceMaterialAsset>(
    'add-material-from-artifact',
  ),
  deleteMaterial: partner<[materialId: string], WorkspaceMaterialAsset | null>('delete-material'),
  /** Asks the user for files, or for a folder, first. */
  importMaterialFiles: partner<
    [
      options?: ImportDialogOptions &
        Pick<MaterialDetails, 'source' | 'usage' | 'tags'> & { selectionMode?: 'files' | 'folder' },
    ],
    MaterialImportResult
  >('import-material-files'),
}

const task = <More extends unknown[], R>(
  action: string,
  about?: Pick<Request<[wkpCode: string, ...More], R>, 'sessionOf'>,
) => request<[wkpCode: string, ...More], R>(`workspace-task-tracking:${action}`, about)

/** The tasks that a partner works on over several conversations. */
export const taskTracking = {
  list: task<[query?: WorkspaceTaskQuery], WorkspaceTaskSummary[]>('list'),
  get: task<[taskId: string], WorkspaceTaskDetails | null>('get'),
  create: task<[input: NewWorkspaceTask, sessionId?: string], WorkspaceTaskDetails>('create', {
    sessionOf: (_wkpCode, _input, sessionId) => sessionId,
  }),
  attachWorkset: task<[input: WorksetAttachment], WorkspaceTaskDetails>('attach-workset'),
  detachWorkset: task<[input: { taskId: string; taskWorksetReferenceId: string }], WorkspaceTaskDetails>(
    'detach-workset',
  ),
  setOutputRequirement: task<[input: OutputRequirementInput], WorkspaceTaskDetails>('set-output-requirement'),
  start: task<[input: TaskStartInput], TaskStartResult>('start', { sessionOf: (_wkpCode, input) => input?.sessionId }),
  continue: task<[input: TaskStartInput], TaskStartResult>('continue', {
    sessionOf: (_wkpCode, input) => input?.sessionId,
  }),
  answerAttempt: task<[input: { taskId: string; attemptId: string }], WorkspaceTaskDetails>('answer-attempt'),
  stopAttempt: task<[input: { taskId: string; attemptId: string }], WorkspaceTaskDetails>('stop-attempt'),
  pause: task<[taskId: string], WorkspaceTaskDetails>('pause'),
  complete: task<[input: { taskId: string; idempotencyKey: string }], WorkspaceTaskDetails>('complete'),
  reopen: task<[taskId: string], WorkspaceTaskDetails>('reopen'),
  archive: task<[taskId: string], WorkspaceTaskDetails>('archive'),
}
