import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { debug } from '../../logging/debug-logger'
import { safeJsonParse } from '../json-text'

/** Keeps the agent program from asking its own set-up questions. */
const MINIMAL_CONFIG = { hasCompletedOnboarding: true }
const RETRY_PAUSE_MS = 100

let isChecked = false

/** The agent program's own folder for its configuration and conversations. */
export function getDrellisClaudeConfigDir(): string {
  const folder = process.env.KORVANE_CLAUDE_HOME
  if (!folder?.trim()) throw new Error('KORVANE_CLAUDE_HOME is required for Claude SDK storage')
  return folder
}

export const getDrellisClaudeJsonPath = (): string => join(getDrellisClaudeConfigDir(), '.claude.json')

/** For when the agent program found its configuration broken: the next query repairs it. */
export function resetClaudeConfigCheck(): void {
  isChecked = false
}

/** Prepares the agent program's configuration file, once in a run. */
export function ensureClaudeConfig(): void {
  if (isChecked) return
  isChecked = true
  const folder = getDrellisClaudeConfigDir()
  mkdirSync(folder, { recursive: true })
  removeLeftovers(folder)

  const path = getDrellisClaudeJsonPath()
  const stored = existsSync(path) ? readConfig(path) : undefined
  const content = JSON.stringify(stored ? { ...stored.config, ...MINIMAL_CONFIG } : MINIMAL_CONFIG)
  if (!stored || stored.hasBom || stored.config.hasCompletedOnboarding !== true) writeConfigSafe(path, content)
}

/** The agent program would offer these copies as a repair and wait for an answer. */
function removeLeftovers(folder: string): void {
  for (const name of readdirSync(folder)) {
    if (name !== '.claude.json.backup' && !name.startsWith('.claude.json.corrupted.')) continue
    try {
      rmSync(join(folder, name))
      debug(`[options] Removed stale ${name}`)
    } catch (error) {
      debug(`[options] Failed to remove ${name}:`, error)
    }
  }
}

/** Nothing for a file that the agent program could not use. */
function readConfig(path: string): { config: Record<string, unknown>; hasBom: boolean } | undefined {
  try {
    const text = readFileSync(path, 'utf8')
    const config = safeJsonParse(text)
    if (typeof config !== 'object' || config === null || Array.isArray(config)) return undefined
    return { config: { ...config }, hasBom: text.startsWith('\uFEFF') }
  } catch {
    debug('[options] isolated .claude.json is corrupted, resetting to onboarding-skipped')
    return undefined
  }
}

/** Never fails: without the file the agent program still starts. On Windows a virus scanner may hold it for a moment. */
function writeConfigSafe(path: string, content: string): void {
  try {
    writeWithRetry(path, content)
  } catch (error) {
    debug('[options] Failed to write isolated .claude.json:', error)
  }
}

function writeWithRetry(path: string, content: string): void {
  try {
    writeFileSync(path, content)
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? error.code : undefined
    if (process.platform !== 'win32' || (code !== 'EBUSY' && code !== 'EPERM')) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_PAUSE_MS)
    writeFileSync(path, content)
  }
}
