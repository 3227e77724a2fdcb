import { mkdirSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { sha256 } from '../../platform/sha256'
import { getKorvaneRuntimeHome } from '../config/sessions/session-folders'
import { getPathEnvKey, mergePathList } from './path-lists'

export interface CommandPackages {
  /** The sandbox opens it for writing. */
  folder: string
  variables: Record<string, string>
}

/**
 * Where a partner's shell commands install packages, since the managed environments are read-only for them. Commands
 * can put any code there, so these variables must reach nothing else: no probe, installer or connector.
 */
export function prepareCommandPackages(workspaceId: string, env: NodeJS.ProcessEnv): CommandPackages {
  const folder = join(getKorvaneRuntimeHome(), 'command-packages', sha256(workspaceId).slice(0, 16))
  mkdirSync(folder, { recursive: true })
  const python = join(folder, 'python')
  const npmCache = join(folder, 'npm-cache')
  const path = getPathEnvKey(env)
  return {
    folder,
    variables: {
      NPM_CONFIG_CACHE: npmCache,
      npm_config_cache: npmCache,
      PIP_CACHE_DIR: join(folder, 'pip-cache'),
      UV_CACHE_DIR: join(folder, 'uv-cache'),
      PIP_TARGET: python,
      // Without it pip reports success and leaves the older version in the target.
      PIP_UPGRADE: '1',
      PYTHONPATH: mergePathList(python, env.PYTHONPATH),
      // Last, so that no package takes the name of a program that the checks know.
      [path]: [env[path], join(python, 'bin')].filter(Boolean).join(delimiter),
    },
  }
}
