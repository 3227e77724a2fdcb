import { lstatSync, realpathSync, statSync } from 'node:fs'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { runtimeResourcesRoot } from '../../store/resources'

export const BUILTIN_SKILLS_DIR_ENV = 'KORVANE_BUILTIN_SKILLS_DIR'

const FOLDER_NAME = 'bundled-skills'

export interface BuiltinSkillsContext {
  /** Wins over everything else, whether or not it exists. */
  explicitRoot?: string
  isPackaged?: boolean
  resourcesPath?: string
  appRootPath?: string
}

/** The folder of the skills that come with the program. */
export function resolveBuiltinSkillsRoot(
  { explicitRoot, isPackaged, resourcesPath, appRootPath }: BuiltinSkillsContext = {},
  environment: Readonly<Record<string, string | undefined>> = process.env,
): string {
  const given = explicitRoot?.trim() || environment[BUILTIN_SKILLS_DIR_ENV]?.trim()
  if (given) return resolve(given)
  const bases = isPackaged
    ? [resourcesPath, ownResourcesPath(), appRootPath]
    : [appRootPath, process.cwd(), resourcesPath, ownResourcesPath()]
  const candidates = bases.filter(base => base !== undefined).map(base => resolve(base, FOLDER_NAME))
  return candidates.find(isFolder) ?? candidates[0] ?? resolve(FOLDER_NAME)
}

/** Whether the path lies in the skill's folder once links are followed. The path itself need not exist yet. */
export function isPathInsideSkillPackage(skillRoot: string, targetPath: string): boolean {
  try {
    const path = relative(realpathSync(skillRoot), realPathForCreation(resolve(targetPath)))
    // A child may be named "..data".
    return !(isAbsolute(path) || path === '..' || path.startsWith(`..${sep}`))
  } catch {
    return false
  }
}

/** The real path of the nearest ancestor that exists, with the missing names behind it. */
function realPathForCreation(path: string): string {
  if (lstatSync(path, { throwIfNoEntry: false })) return realpathSync(path)
  const parent = dirname(path)
  if (parent === path) throw new Error(`No part of the path exists: ${path}`)
  return join(realPathForCreation(parent), relative(parent, path))
}

const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

function ownResourcesPath(): string | undefined {
  try {
    return runtimeResourcesRoot()
  } catch {
    // Child processes run without a desktop shell.
    return undefined
  }
}
