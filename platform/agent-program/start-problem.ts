import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ErrorCode } from '../../common/sessions/error-definitions'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { configFolderOf } from './environment'
import { skipsPermissions } from './permission-flow'

/** Why this program can't begin. The application repairs a damaged configuration file and starts it again. */
export function findStartProblem(
  options: ProgramOptions,
  env: NodeJS.ProcessEnv,
  isRoot = process.platform !== 'win32' && process.geteuid?.() === 0,
): ErrorCode | undefined {
  if (isConfigurationDamaged(env)) return 'damaged_configuration'
  // Without questions every command would run with all rights of the machine.
  return skipsPermissions(options) && isRoot ? 'root_refused' : undefined
}

function isConfigurationDamaged(env: NodeJS.ProcessEnv): boolean {
  let text: string
  try {
    text = readFileSync(join(configFolderOf(env), '.claude.json'), 'utf8')
  } catch {
    return false
  }
  try {
    const content: unknown = JSON.parse(text)
    return typeof content !== 'object' || content === null || Array.isArray(content)
  } catch {
    return true
  }
}
