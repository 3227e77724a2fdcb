export interface SkillMetadata {
  name: string
  /** A Chinese display name. */
  name_zh?: string
  description: string
  globs?: string[]
  alwaysAllow?: string[]
  /** One emoji or a web address. */
  icon?: string
  /** Slugs of the sources the skill needs. */
  requiredSources?: string[]
}

export type SkillSource = 'builtin' | 'global' | 'workspace'

/** A folder of instructions that the agent can load on demand. */
export interface LoadedSkill {
  slug: string
  metadata: SkillMetadata
  /** The instructions: everything after the front matter. */
  content: string
  iconPath?: string
  path: string
  source: SkillSource
  updatedAt: string
}

/** A skill in a list: its instructions may be long, and no list shows them. */
export type ListedSkill = Omit<LoadedSkill, 'content'>
