import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProgramOptions } from '../agent-sdk/protocol'
import { configFolderOf } from './environment'
import { skipsPermissions } from './permission-flow'

// The application recognises both texts and acts on them.

/** The application writes this file and repairs it when it hears of damage. */
export function configurationProblem(env: NodeJS.ProcessEnv): string | undefined {
  let text: string
  try {
    text = readFileSync(join(configFolderOf(env), '.claude.json'), 'utf8')
  } catch {
    return undefined
  }
  try {
    const content: unknown = JSON.parse(text)
    if (typeof content === 'object' && content !== null && !Array.isArray(content)) return undefined
  } catch {
    // No JSON at all.
  }
  return 'claude.json is a corrupted configuration file: it holds no JSON object'
}

/** Without questions every command would run with all rights of the machine. */
export function permissionProblem(
  options: ProgramOptions,
  isRoot = process.platform !== 'win32' && process.geteuid?.() === 0,
): string | undefined {
  return skipsPermissions(options) && isRoot
    ? '--dangerously-skip-permissions cannot be used with root/sudo privileges for security reasons'
    : undefined
}
