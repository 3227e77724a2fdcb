import { homedir } from 'node:os'
import { join } from 'node:path'
import type { LoadedSkill } from '../../../common/config/skill'
import { isSkillFolderName, loadSkillFromDir, loadSkillsFromDir } from './skill-file'
import { getBuiltinSkillsDir, loadBuiltinSkills, loadSkill, loadWorkspaceSkills, skillsCache } from './skill-port'

/** The user's own skills, which every workspace sees. */
export const GLOBAL_AGENT_SKILLS_DIR = join(homedir(), '.agents', 'skills')

const SKILLS_CACHE_TTL = 5 * 60_000

export interface SkillFolders {
  builtinSkillsDir?: string
  globalSkillsDir?: string
}

/** Every skill that a workspace sees. Its own skills win over global ones, and these over built-in ones. */
export function loadAllSkills(workspaceRoot: string, folders: SkillFolders = {}): LoadedSkill[] {
  const builtinSkillsDir = getBuiltinSkillsDir(folders.builtinSkillsDir)
  const globalSkillsDir = folders.globalSkillsDir ?? GLOBAL_AGENT_SKILLS_DIR
  const key = [workspaceRoot, builtinSkillsDir, globalSkillsDir].join('::')
  const cached = skillsCache.get(key)
  if (cached && Date.now() - cached.loadedAt < SKILLS_CACHE_TTL) return cached.skills

  const found = [
    ...loadBuiltinSkills(builtinSkillsDir),
    ...loadSkillsFromDir(globalSkillsDir, 'global'),
    ...loadWorkspaceSkills(workspaceRoot),
  ]
  // A later skill takes the place of an earlier one with the same slug.
  const skills = [...new Map(found.map(skill => [skill.slug, skill])).values()]
  skillsCache.set(key, { skills, loadedAt: Date.now() })
  return skills
}

export function loadSkillBySlug(workspaceRoot: string, slug: string, folders: SkillFolders = {}): LoadedSkill | null {
  if (!isSkillFolderName(slug)) return null
  return (
    loadSkill(workspaceRoot, slug) ??
    loadSkillFromDir(folders.globalSkillsDir ?? GLOBAL_AGENT_SKILLS_DIR, slug, 'global') ??
    loadSkillFromDir(getBuiltinSkillsDir(folders.builtinSkillsDir), slug, 'builtin')
  )
}
