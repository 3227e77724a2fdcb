import type { AuthProfile } from '../../../common/apps/account'
import type { RevisionDiffLimits } from '../../../common/content/revision-diff'
import type { PresentedFile } from '../../../common/content/views'
import type { RuntimeScope } from '../../../common/digital-humans/tool-scope'
import type { WorkspaceMaterialQuery } from '../../../common/partners/material'
import { installOnce } from '../../store/install-once'

/** A folder that final files may come from. Files of an "in-place" folder stay where they are. */
export interface FinalFileSourceScope {
  rootPath: string
  delivery: 'default' | 'in-place'
}

/** The session that a workspace tool is called from. */
export interface WorkspaceToolContext {
  sessionId: string
  workspaceRootPath: string
  workingDirectory?: string
  /** The workspace whose content the session works on. */
  workspaceId?: string
  finalFileSourceScopes?: FinalFileSourceScope[]
  /** The partner's workspace. */
  businessWorkspaceCode?: string
  agentId?: string
  systemPromptPreset?: string
  /** The apps that the session was started with, and whether they changed since. */
  appToolsetRevision?: string
  appToolsetStale?: boolean
  appToolsetStaleReason?: string
  /** What the session's role may use. */
  runtimeScope?: RuntimeScope
}

/** An app that the model can call as a tool. */
export interface AppToolSpec {
  /** "app_" and a safe form of the app's code. */
  toolName: string
  appCode: string
  appName: string
  appVersion: string | null
  description: string
  /** Tells whether the app is still the one that was offered. */
  manifestSignature: string
  parameters: AppToolParameter[]
}

export interface AppToolParameter {
  name: string
  type?: string
  description?: string
  required: boolean
  default?: unknown
}

export interface ScheduledTaskChange {
  taskId: string
  taskName?: string
  cronExpr?: string
  enabled?: boolean
  /** The next two count for app tasks, the prompt for prompt tasks. */
  queueEnabled?: boolean
  params?: Record<string, unknown>
  prompt?: string
}

/** The model reads the answer: a text as it is, anything else as JSON. A failure's message reaches it too. */
type Answer<Input> = (context: WorkspaceToolContext, input: Input) => unknown

/** The services behind the workspace tools. Start-up must give every one to compile; a test gives those that it calls. */
export interface WorkspaceToolCallbacks {
  /** Nothing for a session without an active role. */
  resolveRuntimeScope?: (
    context: WorkspaceToolContext,
  ) => RuntimeScope | null | undefined | Promise<RuntimeScope | null | undefined>

  getAppToolSpecs?: (context: WorkspaceToolContext) => AppToolSpec[] | Promise<AppToolSpec[]>
  appCatalog?: Answer<{ query?: string }>
  runAppTool?: (context: WorkspaceToolContext, app: AppToolSpec, input: Record<string, unknown>) => unknown
  workflowPlan?: Answer<{ goal: string; answers?: Record<string, unknown>; idempotencyKey?: string }>
  workflowStart?: Answer<{ planId: string; idempotencyKey?: string }>
  workflowStatus?: Answer<{ runId: string }>
  runRunnableAgent?: Answer<{ slug: string; input: Record<string, unknown> }>

  presentFiles?: (
    context: WorkspaceToolContext,
    input: { paths: string[] },
  ) => Promise<{
    presented: true
    files: Pick<PresentedFile, 'artifactId' | 'path' | 'displayName' | 'deliveryPath'>[]
  }>
  contentList?: Answer<Record<string, never>>
  contentOpen?: Answer<{ worksetId: string }>
  contentRead?: Answer<{ worksetId: string; revisionId: string; path: string; maxBytes?: number }>
  contentDiff?: Answer<{
    worksetId: string
    fromRevisionId?: string
    toRevisionId: string
    limits?: RevisionDiffLimits
  }>

  scheduleAppTask?: Answer<{
    appCode: string
    cronExpr: string
    params?: Record<string, unknown>
    taskName?: string
    enabled?: boolean
    queueEnabled?: boolean
  }>
  schedulePromptTask?: Answer<{ prompt: string; cronExpr: string; taskName?: string; enabled?: boolean }>
  scheduledTaskList?: Answer<{ query?: string; enabled?: boolean; targetType?: 'app' | 'prompt'; limit?: number }>
  scheduledTaskUpdate?: Answer<ScheduledTaskChange>
  scheduledTaskDelete?: Answer<{ taskId: string }>
  scheduledTaskRun?: Answer<{ taskId: string }>

  taskList?: Answer<{
    scope?: 'session' | 'workspace_active' | 'workspace_all'
    statuses?: ('todo' | 'active' | 'paused' | 'completed' | 'archived')[]
    limit?: number
  }>
  taskGet?: Answer<{ taskId: string }>
  materialSearch?: Answer<WorkspaceMaterialQuery>
  materialGet?: Answer<{ materialId: string }>
  readRuntimeMemory?: Answer<{ query?: string; kind?: string; limit?: number }>
  writeRuntimeMemory?: Answer<{
    kind: string
    content: string
    sourceSessionId?: string
    confidence?: number
    tags?: string[]
  }>
  listRuntimeMemory?: Answer<{ kind?: string; limit?: number }>
  getUserProfile?: (
    context: WorkspaceToolContext,
  ) => AuthProfile | null | undefined | Promise<AuthProfile | null | undefined>
}

const installed = installOnce<WorkspaceToolCallbacks>('Workspace tools are not available for this session.')

/** Start-up installs the services once they all exist. */
export const registerGlobalWorkspaceToolCallbacks = installed.install
/** Nothing before that. */
export const getWorkspaceToolCallbacks = installed.peek
/** The same for a tool that is being called: it fails with a text for the model. */
export const requireWorkspaceToolCallbacks = installed.reach

/** Whether a session's agent hands its finished files over. The mini agent only changes settings. */
export const canDeliverFiles = (systemPromptPreset: string | undefined): boolean =>
  systemPromptPreset !== 'mini' && getWorkspaceToolCallbacks() !== undefined
