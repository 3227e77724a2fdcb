/*
 * Lists, imports, deletes and reads skills kept as folders under a workspace. An import first
 * checks its source, then copies it to a staging folder beside the skills, and puts it in place by
 * renaming. The previous version moves to a backup and is removed once the new one has loaded. The
 * two import methods differ only in whether copying and removing block. Locators and slugs are
 * checked before they become part of a path.
 */
import { randomUUID } from 'node:crypto'
import {
  type CopySyncOptions,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { cp, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { LoadedSkill } from '../../../common/config/skill'
import { skillSlugFromHash, toSkillSlug } from '../../../common/digital-humans/skill-slug'
import { sha256 } from '../../../platform/sha256'
import { loadSkillFromDir, loadSkillsFromDir, readSkillFile, SKILL_FILE_NAME } from './skill-file'
import { listPackageFiles } from './skill-package-files'
import type { SkillApplicationPort, SkillFileNode } from './skill-port'
import { assertLoadableSkill, unloadableSkill } from './skill-refusal'

/**
 * Keeps relative link targets as written. Otherwise Node would rewrite them to absolute paths into
 * the source folder.
 */
const COPY_OPTIONS = { recursive: true, verbatimSymlinks: true } satisfies CopySyncOptions
/**
 * With `force` a missing path is no error, which covers a staging folder already renamed and a
 * backup that was never made.
 */
const REMOVE_OPTIONS = { recursive: true, force: true }

/** Folders that stand beside the skills only while one is being replaced. */
const PASSING_FOLDER = /\.(?:install|replace)-[0-9a-f-]{36}$/

/** A package on its way into a workspace. */
interface SkillImport {
  packageRoot: string
  /**
   * May be a link and may be written in another case, such as "skill.md".
   */
  skillFile: string
  skillsDir: string
  slug: string
  staging: string
}

/** Keeps each workspace's skills as folders in the workspace's own skills folder. */
export class FilesystemSkillStore implements SkillApplicationPort {
  readonly #skillsDirOf: (workspaceLocator: string) => string

  /** The function fails for a locator that names no workspace. */
  constructor(skillsDirOf: (workspaceLocator: string) => string) {
    this.#skillsDirOf = skillsDirOf
  }

  /**
   * A staging folder holds a loadable skill too, so it would show up here during an import without
   * the filter.
   */
  list(workspaceLocator: string): LoadedSkill[] {
    return loadSkillsFromDir(this.#skillsDir(workspaceLocator), 'workspace')
      .filter(({ slug }) => !PASSING_FOLDER.test(slug))
      .sort((a, b) => a.slug.localeCompare(b.slug))
  }

  get(workspaceLocator: string, slug: string): LoadedSkill | null {
    return loadSkillFromDir(this.#skillsDir(workspaceLocator), toStoredSlug(slug), 'workspace')
  }

  importFromPath(workspaceLocator: string, sourcePath: string, requestedSlug?: string): LoadedSkill {
    const start = this.#startImport(workspaceLocator, sourcePath, requestedSlug)
    // The source already is the installed folder, so there is nothing to copy or replace.
    if ('installed' in start) return start.installed
    try {
      cpSync(start.packageRoot, start.staging, COPY_OPTIONS)
      const { skill, replaced } = installStaged(start)
      rmSync(replaced, REMOVE_OPTIONS)
      return skill
    } finally {
      // After a success the staging folder has been renamed away and this does nothing. After a
      // failure it removes the partial copy.
      rmSync(start.staging, REMOVE_OPTIONS)
    }
  }

  async importFromPathAsync(
    workspaceLocator: string,
    sourcePath: string,
    requestedSlug?: string,
  ): Promise<LoadedSkill> {
    const start = this.#startImport(workspaceLocator, sourcePath, requestedSlug)
    if ('installed' in start) return start.installed
    try {
      await cp(start.packageRoot, start.staging, COPY_OPTIONS)
      // Runs without an `await`, so no other code on this thread comes between moving the old
      // folder away and moving the new one in.
      const { skill, replaced } = installStaged(start)
      await rm(replaced, REMOVE_OPTIONS)
      return skill
    } finally {
      await rm(start.staging, REMOVE_OPTIONS)
    }
  }

  delete(workspaceLocator: string, slug: string): boolean {
    // A stored slug has no slash and starts with a letter or digit, so the path is always a direct
    // child of the skills folder.
    const path = join(this.#skillsDir(workspaceLocator), toStoredSlug(slug))
    if (!existsSync(path)) return false
    rmSync(path, { recursive: true })
    return true
  }

  listFiles(workspaceLocator: string, slug: string): SkillFileNode[] {
    const skill = this.get(workspaceLocator, slug)
    return skill ? listPackageFiles(skill.path) : []
  }

  #skillsDir(workspaceLocator: string): string {
    const locator = workspaceLocator.trim()
    if (!locator) throw new Error('Workspace locator is required')
    return this.#skillsDirOf(locator)
  }

  #startImport(
    workspaceLocator: string,
    sourcePath: string,
    requestedSlug: string | undefined,
  ): SkillImport | { installed: LoadedSkill } {
    const skillsDir = this.#skillsDir(workspaceLocator)
    const skillFile = findSkillFile(resolve(sourcePath))
    const packageRoot = dirname(skillFile)
    // An empty requested slug falls back to the folder's name. For a linked folder that is the
    // name of the link, as the real path is taken later.
    const slug = toStoredSlug(requestedSlug || basename(packageRoot))
    if (packageRoot === resolve(skillsDir, slug)) {
      const installed = loadSkillFromDir(skillsDir, slug, 'workspace')
      if (!installed) throw new Error(`SKILL.md 不可读取: ${skillFile}`)
      return { installed }
    }
    // Must come before the folder is made, so that a refused source changes nothing in the
    // workspace.
    assertLoadableSkill(readSkillFile(skillFile), skillFile)
    mkdirSync(skillsDir, { recursive: true })
    return {
      // Of a link only the link would be copied.
      packageRoot: realpathSync(packageRoot),
      skillFile,
      skillsDir,
      slug,
      staging: join(skillsDir, `.${slug}.install-${randomUUID()}`),
    }
  }
}

/** The folder name of a skill that somebody asked for by any text. */
function toStoredSlug(text: string): string {
  // Text that yields no slug gets one from its hash instead. The pattern then allows 1 to 64
  // characters and no leading dot or underscore, so "_tmp" is refused.
  const slug = toSkillSlug(text.trim()) || skillSlugFromHash(sha256(text.trim()))
  if (!/^[a-z0-9][a-z0-9._-]{0,63}$/.test(slug)) throw new Error(`Invalid skill slug: ${text}`)
  return slug
}

export const isSkillFileName = (name: string): boolean => name.toLowerCase() === SKILL_FILE_NAME.toLowerCase()

/** The SKILL.md of the folder or file that somebody chose. */
export function findSkillFile(path: string): string {
  // Follows links, and throws for a path that does not exist.
  if (statSync(path).isDirectory()) {
    const hasPlainName = existsSync(join(path, SKILL_FILE_NAME))
    // The exact name wins over other spellings. With no skill file at all the path still ends in
    // SKILL.md, and reading it fails later.
    return join(path, (!hasPlainName && readdirSync(path).find(isSkillFileName)) || SKILL_FILE_NAME)
  }
  if (!isSkillFileName(basename(path))) {
    throw new Error('请选择包含 SKILL.md 的技能目录，或直接选择 SKILL.md 文件')
  }
  return path
}

/** Puts the copied package in its place. The one that was there is left for the caller to remove. */
function installStaged({ staging, skillFile, skillsDir, slug }: SkillImport): { skill: LoadedSkill; replaced: string } {
  // Of a linked file only the link was copied, which may lead nowhere from here. Skills are found by the exact name.
  rmSync(join(staging, basename(skillFile)))
  // Copying reads through a link, so the text itself lands here. The entry removed above must be
  // gone first, or a link there would be written through to its target.
  copyFileSync(skillFile, join(staging, SKILL_FILE_NAME))
  // Tries the copy while the installed skill is still in place, so a bad package never displaces
  // it.
  if (!loadSkillFromDir(skillsDir, basename(staging), 'workspace')) throw unloadableSkill(skillFile)
  const replaced = replaceDirectory(staging, join(skillsDir, slug))
  // Loaded again because the staged skill carried the staging folder's name and path.
  const skill = loadSkillFromDir(skillsDir, slug, 'workspace')
  if (!skill) throw unloadableSkill(skillFile)
  return { skill, replaced }
}

/** Answers where the old folder went, if there was one. */
function replaceDirectory(staging: string, target: string): string {
  // Lies in the same folder as the target, so the rename stays within it. The path is returned
  // even if no folder was moved there.
  const backup = `${target}.replace-${randomUUID()}`
  if (existsSync(target)) renameSync(target, backup)
  try {
    renameSync(staging, target)
  } catch (error) {
    // Puts the old skill back before the error goes on. If that fails too, its own error replaces
    // this one.
    restoreDirectory(backup, target, error)
    throw error
  }
  return backup
}

function restoreDirectory(backup: string, target: string, cause: unknown): void {
  // Without a backup there is nothing to restore, and a target that exists must not be
  // overwritten.
  if (!existsSync(backup) || existsSync(target)) return
  try {
    renameSync(backup, target)
  } catch (error) {
    // Carries both errors, as the old skill now remains only in the backup folder.
    throw new AggregateError([cause, error], `Failed to replace Skill directory: ${target}`)
  }
}
