/*
 * Lays out a catalog's skills as a plugin folder with a manifest and one entry for each skill. The
 * folder's name is derived from the catalog, so a repeated call finds the earlier folder and
 * brings it up to date. Skills are linked where possible and copied otherwise.
 */
import { cpSync, lstatSync, mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { sha256 } from '../../../platform/sha256'
import type { RuntimeSkillCatalog } from './runtime-skill-catalog'

export const RUNTIME_SKILL_PLUGIN_NAME = 'korvane-runtime'

/** The skills of a run, laid out as a plugin folder for the agent program. */
export interface RuntimeSkillPlugin {
  type: 'local'
  name: string
  path: string
  skillSlugs: string[]
}

const MANIFEST = {
  name: RUNTIME_SKILL_PLUGIN_NAME,
  version: '1.0.0',
  description: 'Runtime-authorized Korvane Skills',
}

/** Makes a folder with exactly the catalog's skills. Equal catalogs of a run share it. */
export function createRuntimeSkillPluginProjection(
  catalog: RuntimeSkillCatalog,
  runtimeDir: string,
): RuntimeSkillPlugin {
  const path = join(runtimeDir, 'skill-plugins', projectionScopeKey(catalog))
  const manifestFolder = join(path, '.claude-plugin')
  const skillsFolder = join(path, 'skills')
  mkdirSync(manifestFolder, { recursive: true })
  mkdirSync(skillsFolder, { recursive: true })
  // The path is made absolute because a relative link target would be read from the link's own
  // folder.
  for (const skill of catalog.skills) projectSkillPackage(resolve(skill.path), join(skillsFolder, skill.slug))
  writeFileSync(join(manifestFolder, 'plugin.json'), `${JSON.stringify(MANIFEST, null, 2)}\n`)
  return { type: 'local', name: RUNTIME_SKILL_PLUGIN_NAME, path, skillSlugs: catalog.slugs }
}

function projectionScopeKey({ skills }: RuntimeSkillCatalog): string {
  // The text of a skill is not part of the key, so editing one keeps the folder.
  const scope = skills.map(({ slug, source, path }) => ({ slug, source, path: resolve(path) }))
  return sha256(JSON.stringify(scope)).slice(0, 16)
}

function realPathOf(path: string): string | undefined {
  try {
    return realpathSync(path)
  } catch {
    return undefined
  }
}

function projectSkillPackage(packagePath: string, target: string): void {
  // Looks at the entry itself, so a link that leads nowhere is noticed too.
  const existing = lstatSync(target, { throwIfNoEntry: false })
  if (existing?.isSymbolicLink() && realPathOf(target) === realPathOf(packagePath)) return
  // Removes a link without touching its target. A copied folder goes as well, so that it is made
  // afresh.
  if (existing) rmSync(target, { recursive: true })
  try {
    // A junction needs no special rights on Windows, unlike a symbolic link.
    symlinkSync(packagePath, target, process.platform === 'win32' ? 'junction' : 'dir')
  } catch {
    // Some file systems have no links.
    cpSync(packagePath, target, { recursive: true })
  }
}
