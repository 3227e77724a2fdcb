import type {
  DigitalHumanBuilderSnapshot,
  DigitalHumanSkillSummary,
  DigitalHumanWorkspaceAssets,
  MarketSkillInstallInput,
} from '../../digital-humans/builder'
import type { RoleMemory } from '../../digital-humans/memory'
import type {
  DigitalHumanTemplateSummary,
  StoreTemplateDownloadInput,
  StoreTemplateDownloadResult,
  TemplateExportInput,
  TemplateExportResult,
  TemplateInstantiationInput,
  TemplateInstantiationResult,
  TemporaryTemplateExportInput,
  TemporaryTemplateExportResult,
} from '../../digital-humans/role-template'
import { request, sessionRequest } from '../contract'

interface BuilderChange {
  snapshot: DigitalHumanBuilderSnapshot
}

interface SkillChange extends BuilderChange {
  skill: DigitalHumanSkillSummary
}

/** A partner's role as its page edits it, and the packages that roles come in. */
export const digitalHumanTemplate = {
  /** Takes a folder or a zip file. */
  inspectLocal: request<[templatePath: string], DigitalHumanTemplateSummary>('digital-human-template:inspect-local'),
  getWorkspaceAssets: request<[wkpCode: string], DigitalHumanWorkspaceAssets>(
    'digital-human-template:workspace-assets',
  ),
  getBuilderSnapshot: request<[wkpCode: string], DigitalHumanBuilderSnapshot>(
    'digital-human-template:builder-snapshot',
  ),
  saveRolePrompt: request<[input: { wkpCode: string; content: string }], BuilderChange>(
    'digital-human-template:save-role-prompt',
  ),
  saveSystemPrompt: request<[input: { wkpCode: string; content: string }], BuilderChange>(
    'digital-human-template:save-system-prompt',
  ),
  /** Apps that the partner can't call are left out. */
  saveAppScope: request<[input: { wkpCode: string; appIds: string[] }], BuilderChange>(
    'digital-human-template:save-app-scope',
  ),
  importSkill: request<[input: { wkpCode: string; sourcePath: string; slug?: string }], SkillChange>(
    'digital-human-template:import-skill',
  ),
  installMarketSkill: request<
    [input: MarketSkillInstallInput],
    SkillChange & { bytes: number; sha256: string; version: string }
  >('digital-human-template:install-market-skill'),
  deleteSkill: request<[input: { wkpCode: string; slug: string }], SkillChange & { deleted: boolean }>(
    'digital-human-template:delete-skill',
  ),
  /** `initialized` is false when the partner had its role already. */
  initializeBuilder: request<[input: { wkpCode: string }], BuilderChange & { initialized: boolean }>(
    'digital-human-template:initialize-builder',
  ),
  instantiateLocal: request<[input: TemplateInstantiationInput], TemplateInstantiationResult>(
    'digital-human-template:instantiate-local',
  ),
  downloadStore: request<[input: StoreTemplateDownloadInput], StoreTemplateDownloadResult>(
    'digital-human-template:download-store',
  ),
  exportLocal: request<[input: TemplateExportInput], TemplateExportResult>('digital-human-template:export-local'),
  exportTemp: request<[input: TemporaryTemplateExportInput], TemporaryTemplateExportResult>(
    'digital-human-template:export-temp',
  ),
  cleanupTemp: request<[input: { tempDir: string }], void>('digital-human-template:cleanup-temp'),
}

export interface RuntimeSessionInput {
  sessionId: string
  workspaceId: string
  workspaceRoot: string
}

/** A session, tied to the partner's role that it runs under. */
export interface ConnectedRuntimeSession extends RuntimeSessionInput {
  digitalHumanInstanceId: string
  roleInstanceId: string
  runtimePolicyRef: string
}

export interface RoleMemoryQuery {
  kind?: string
  sourceSessionId?: string
  sourceTaskId?: string
  minConfidence?: number
  textIncludes?: string
  limit?: number
}

const withSession = <Input extends RuntimeSessionInput, R>(channel: string) =>
  request<[input: Input], R>(channel, { sessionOf: input => input?.sessionId })

export const digitalHumanRuntime = {
  start: withSession<RuntimeSessionInput & { userMessage: string }, ConnectedRuntimeSession>(
    'digital-human-runtime:start',
  ),
  ensureSession: withSession<RuntimeSessionInput, ConnectedRuntimeSession>('digital-human-runtime:ensure-session'),
  startIfMatched: withSession<
    RuntimeSessionInput & { userMessage: string },
    { matched: true; session: ConnectedRuntimeSession }
  >('digital-human-runtime:start-if-matched'),
  listRoleMemory: sessionRequest<[query?: RoleMemoryQuery], RoleMemory[]>('digital-human-runtime:list-role-memory'),
}
