import type { LoadedSkill } from '../../../common/config/skill'
import { uniqueStrings } from '../../../common/unique-strings'
import { loadBuiltinSkills, loadSkill } from './skill-port'

/** The skills that one agent run may use, ordered by slug. */
export interface RuntimeSkillCatalog {
  skills: LoadedSkill[]
  slugs: string[]
  /** Takes a name as the agent writes it, such as "korvane-runtime:pdf". */
  resolve(slugOrQualifiedName: string): LoadedSkill | undefined
}

export interface RuntimeSkillCatalogOptions {
  workspaceRoot: string
  allowedWorkspaceSkillSlugs?: readonly string[]
  builtinSkillsDir?: string
}

/** All built-in skills, and those of the workspace that the run is allowed. */
export function loadRuntimeSkillCatalog({
  workspaceRoot,
  allowedWorkspaceSkillSlugs = [],
  builtinSkillsDir,
}: RuntimeSkillCatalogOptions): RuntimeSkillCatalog {
  const allowedSlugs = uniqueStrings(
    allowedWorkspaceSkillSlugs.map(normalizeSkillSlug).filter(slug => slug !== undefined),
  )
  const available = [
    ...loadBuiltinSkills(builtinSkillsDir).filter(({ slug }) => normalizeSkillSlug(slug) === slug),
    ...allowedSlugs.map(slug => loadSkill(workspaceRoot, slug)).filter(skill => skill !== null),
  ]
  const skillOfSlug = new Map(available.map(skill => [skill.slug, skill]))
  const skills = [...skillOfSlug.values()].sort((a, b) => a.slug.localeCompare(b.slug))
  return {
    skills,
    slugs: skills.map(({ slug }) => slug),
    resolve: name => skillOfSlug.get(normalizeSkillSlug(name) ?? ''),
  }
}

/** The slug in a name that may carry the plugin's name before a colon; nothing when no skill can be called that. */
export function normalizeSkillSlug(name: string): string | undefined {
  const slug = name.slice(name.lastIndexOf(':') + 1).trim()
  return /^[A-Za-z0-9._-]+$/.test(slug) && slug !== '.' && slug !== '..' ? slug : undefined
}
