import type { DigitalHumanTemplateRef } from './role-template'

/** A skill that belongs to a partner. */
export interface DigitalHumanSkill {
  slug: string
  name: string
  /** A Chinese display name. */
  name_zh?: string
  description: string
  /** The instructions: everything after the front matter. */
  content: string
  path: string
  updatedAt: string
}

/** A skill as the pages show it. A skill that was already gone when it was deleted has no time. */
export type DigitalHumanSkillSummary = Pick<DigitalHumanSkill, 'slug' | 'name' | 'name_zh' | 'description'> & {
  updatedAt?: string
}

export interface DigitalHumanPromptView {
  ref: string | null
  content: string
  chars: number
  /** 16 digits that change with the content. */
  hash: string
  editable: boolean
}

/** An app of the partner, and whether its role may call it. */
export interface DigitalHumanAppScope {
  appCode: string
  appName: string
  appVersion: string | null
  icon: string | null
  isExpired: boolean
  callable: boolean
}

/** Everything that the role page of a partner shows. */
export interface DigitalHumanBuilderSnapshot {
  wkpCode: string
  templateRef: DigitalHumanTemplateRef | null
  runtime: {
    digitalHumanInstanceId: string | null
    runtimePolicyRef: string | null
    runtimeEnvironmentRefs: { python?: string }
    workspaceRoot: string | null
    initialized: boolean
  }
  systemPrompt: DigitalHumanPromptView
  rolePrompt: DigitalHumanPromptView
  assets: {
    appIds: string[]
    callableAppIds: string[]
    appScopes: DigitalHumanAppScope[]
    agentSlugs: string[]
    sourceSlugs: string[]
    skillSlugs: string[]
    skills: DigitalHumanSkillSummary[]
    enabledSkillSlugs: string[]
    knowledgeCount: number
    materialLibraryEnabled: boolean
  }
}

export interface DigitalHumanWorkspaceAssets {
  wkpCode: string
  templateRef: DigitalHumanTemplateRef | null
  knowledgeFiles: string[]
  skillSlugs: string[]
  skills: DigitalHumanSkillSummary[]
  apps: string[]
  agents: string[]
  sources: string[]
  materialLibraryEnabled: boolean
}

/** A skill as the market offers it. */
export interface MarketSkillInstallInput {
  wkpCode: string
  skillId: string | number
  slug: string
  version: string
  name?: string
  nameCn?: string
  description?: string
  descriptionCn?: string
  iconUrl?: string
  downloadUrl: string
  sha256: string
  /** In bytes. */
  size?: number
}
