import type { RuntimeToolScope } from './tool-scope'

/** Which template a partner's role comes from. */
export interface DigitalHumanTemplateRef {
  id: string
  version: string
  name: string
  /** "local" or "store". A role that the runtime makes by itself has none. */
  source?: string
  /** Where the package lay; null for a draft. */
  bundlePath?: string | null
}

/**
 * What a partner is and what it may use. A template fills every field; a role that the runtime makes by itself has
 * only an id, a title, its capabilities and its tool scope.
 */
export interface DigitalHumanRoleProfile {
  id?: string
  version?: string
  title?: string
  positioning?: string
  duties?: string[]
  goals?: string[]
  professionalStance?: string
  tone?: string
  boundaries?: { inScope: string[]; outOfScope: string[]; refusalPolicy: 'strict' }
  knowledge?: { requiredResources: string[]; usagePolicy: 'local-only-first' }
  toolScope?: Partial<RuntimeToolScope>
  capabilities?: { materialLibrary?: boolean }
}

/** The head of a template package. */
export interface DigitalHumanTemplateManifest {
  schemaVersion?: 1
  kind?: 'digital-human.template'
  id: string
  name: string
  version: string
  description?: string
  icon: string | null
  tags: string[]
  author?: string
  parts: string[]
}

export interface TemplateAppDependency {
  appCode: string
  name?: string
  minVersion?: string
  icon?: string
}

export interface TemplateScheduleEntry {
  id?: string
  name: string
  cron: string
  target: { type: 'app' | 'prompt'; id?: string; appCode?: string; name?: string }
  params?: Record<string, unknown>
  enabled: boolean
  queueEnabled?: boolean
}

/** What a template package holds, before anything of it is used. */
export interface DigitalHumanTemplateSummary {
  /** The folder or archive that was looked at. */
  templatePath: string
  templateRef: DigitalHumanTemplateRef
  manifest: DigitalHumanTemplateManifest
  roleProfile: DigitalHumanRoleProfile
  apps: TemplateAppDependency[]
  agentSlugs: string[]
  schedules: TemplateScheduleEntry[]
  /** The paths of both lists are relative to their folder in the package. */
  knowledgeFiles: string[]
  compiledKnowledgeFiles: string[]
  skillSlugs: string[]
  hasSystemPrompt: boolean
  hasRolePrompt: boolean
}

/** What went into a partner or into a package: app codes, slugs, schedule names and relative paths. */
export interface TemplateContentLists {
  apps: string[]
  agents: string[]
  schedules: string[]
  knowledgeFiles: string[]
  compiledKnowledgeFiles: string[]
  skills: string[]
}

export interface TemplateInstantiationInput {
  wkpCode: string
  templatePath: string
  templateSource?: string
  bundlePath?: string | null
  /** Apps that the store lists for the template. */
  requiredAppCodes?: string[]
}

export interface TemplateImportStep {
  name: string
  status: 'running' | 'done' | 'failed'
  message?: string
}

export interface TemplateInstantiationResult {
  wkpCode: string
  templateRef: DigitalHumanTemplateRef
  status: 'ready'
  runtime: {
    digitalHumanInstanceId: string
    runtimePolicyRef: string
    defaultWorkspaceRoot: string
    runtimeEnvironmentRefs: { python?: string }
  }
  steps: TemplateImportStep[]
  imported: TemplateContentLists
  warnings: string[]
}

/** What the exporting person says about the template; the rest comes from the partner. */
export type RequestedTemplateManifest = Partial<
  Pick<DigitalHumanTemplateManifest, 'id' | 'name' | 'version' | 'description' | 'icon' | 'tags' | 'author'>
>

export interface TemporaryTemplateExportInput {
  wkpCode: string
  manifest?: RequestedTemplateManifest
}

export interface TemplateExportInput extends TemporaryTemplateExportInput {
  outputPath: string
}

export interface TemplateExportResult {
  wkpCode: string
  outputPath: string
  manifest: DigitalHumanTemplateManifest
  bytes: number
  exported: TemplateContentLists
}

export interface TemporaryTemplateExportResult extends TemplateExportResult {
  /** The folder that holds the archive; the caller has it removed. */
  tempDir: string
}

export interface StoreTemplateDownloadInput {
  id: string
  version?: string
  downloadUrl: string
  fileName?: string
}

export interface StoreTemplateDownloadResult {
  templatePath: string
  tempDir: string
  bytes: number
}
