import type { LoadedSkill } from '../../../common/config/skill'
import { installOnce } from '../../store/install-once'
import { resolveBuiltinSkillsRoot } from './builtin-skills-root'
import { loadSkillsFromDir } from './skill-file'

export interface SkillFileNode {
  name: string
  type: 'file' | 'directory'
  /** Of a file. */
  size?: number
  /** Of a directory. */
  children?: SkillFileNode[]
}

/** The skills of each workspace. A locator is a workspace's id, its business code or its root folder. */
export interface SkillApplicationPort {
  list(workspaceLocator: string): LoadedSkill[]
  get(workspaceLocator: string, slug: string): LoadedSkill | null
  /** Takes a skill folder or its SKILL.md. */
  importFromPath(workspaceLocator: string, sourcePath: string, requestedSlug?: string): LoadedSkill
  importFromPathAsync?(workspaceLocator: string, sourcePath: string, requestedSlug?: string): Promise<LoadedSkill>
  /** False when there was no such skill. */
  delete(workspaceLocator: string, slug: string): boolean
  listFiles(workspaceLocator: string, slug: string): SkillFileNode[]
}

const port = installOnce<SkillApplicationPort>('Skill application gateway is not configured')

export const configureSkillApplicationPort = port.install
export const skillPort = port.reach

/** Merged skill lists by workspace and folders. What changes a skill empties it. */
export const skillsCache = new Map<string, { skills: LoadedSkill[]; loadedAt: number }>()

export const invalidateSkillsCache = (): void => skillsCache.clear()

export const getBuiltinSkillsDir = (explicitRoot?: string): string => resolveBuiltinSkillsRoot({ explicitRoot })

export const loadBuiltinSkills = (builtinSkillsDir?: string): LoadedSkill[] =>
  loadSkillsFromDir(getBuiltinSkillsDir(builtinSkillsDir), 'builtin')

export const loadWorkspaceSkills = (workspaceLocator: string): LoadedSkill[] =>
  port.peek()?.list(workspaceLocator) ?? []

export const loadSkill = (workspaceLocator: string, slug: string): LoadedSkill | null =>
  port.peek()?.get(workspaceLocator, slug) ?? null

/** Blocks until the files are copied; `importSkillFromPathAsync` doesn't. */
export function importSkillFromPath(workspaceLocator: string, sourcePath: string, slug?: string): LoadedSkill {
  const skill = skillPort().importFromPath(workspaceLocator, sourcePath, slug)
  invalidateSkillsCache()
  return skill
}

export async function importSkillFromPathAsync(
  workspaceLocator: string,
  sourcePath: string,
  slug?: string,
): Promise<LoadedSkill> {
  const store = skillPort()
  const skill = store.importFromPathAsync
    ? await store.importFromPathAsync(workspaceLocator, sourcePath, slug)
    : store.importFromPath(workspaceLocator, sourcePath, slug)
  invalidateSkillsCache()
  return skill
}

export function deleteSkill(workspaceLocator: string, slug: string): boolean {
  const isDeleted = skillPort().delete(workspaceLocator, slug)
  if (isDeleted) invalidateSkillsCache()
  return isDeleted
}
