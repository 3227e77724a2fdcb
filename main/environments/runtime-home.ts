import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { getKorvaneRuntimeHome } from '../config/sessions/session-folders'
import { isPathWithinDirectoryForCreation } from '../store/path-containment'
import { expandPath } from '../store/paths'
import { type PythonEnvironmentPaths, pythonEnvironmentPaths } from './create-venv'

/** Where the runtime keeps what does not live in the database. Ids come from outside and may not leave their folder. */
export interface RuntimeHomePaths {
  readonly root: string
  fileResourceIndexFile(workspaceId: string): string
  pythonEnvDir(envId: string): string
  pythonEnv(envId: string): PythonEnvironmentPaths
  pythonEnvManifestFile(envId: string): string
  pythonEnvHealthFile(envId: string): string
}

export function createRuntimeHomePaths(): RuntimeHomePaths {
  const root = getKorvaneRuntimeHome()
  const environments = resolveRequiredOwnedRoot('KORVANE_EXECUTION_ENVS_HOME')
  // What links lead to can only be told for folders that exist.
  for (const folder of [root, environments]) mkdirSync(folder, { recursive: true })
  const pythonEnvDir = (envId: string) => withinOwnedRoot(environments, join(environments, 'python', safeId(envId)))
  return {
    root,
    fileResourceIndexFile: workspaceId =>
      withinOwnedRoot(root, join(root, 'file-resource-index', `${safeId(workspaceId)}.json`)),
    pythonEnvDir,
    pythonEnv: envId => pythonEnvironmentPaths(pythonEnvDir(envId)),
    pythonEnvManifestFile: envId => join(pythonEnvDir(envId), 'manifest.json'),
    pythonEnvHealthFile: envId => join(pythonEnvDir(envId), 'health.json'),
  }
}

function resolveRequiredOwnedRoot(variable: string): string {
  const folder = process.env[variable]?.trim()
  if (!folder) throw new Error(`${variable} is required`)
  return expandPath(folder)
}

/** The absolute path, which must lie in the folder also after following links. */
function withinOwnedRoot(ownedRoot: string, candidate: string): string {
  if (!isPathWithinDirectoryForCreation(candidate, ownedRoot)) {
    throw new Error(`Path escapes runtimeHome: ${candidate}`)
  }
  return resolve(candidate)
}

function safeId(value: string): string {
  const id = value.trim()
  if (!/^[A-Za-z0-9][\w.-]*$/.test(id)) throw new Error(`Unsafe runtimeHome id: ${value}`)
  return id
}
