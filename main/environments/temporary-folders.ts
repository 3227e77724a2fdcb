import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BackgroundShells } from '../../platform/agent-program/background-shells'
import { standInFor, TEMPORARY_PLACES } from '../../platform/agent-program/room'
import { getDrellisClaudeConfigDir } from '../config/agent-program/program-config-file'
import { log } from '../logging/product-log'

const open = new Set<string>()
const ofEndedTurns = new Set<string>()
process.once('exit', () => {
  for (const folder of open) rmSync(folder, { recursive: true, force: true })
})

/** Where a turn's commands and tools keep temporary files. Nobody else knows its name. */
export function openTemporaryFolder(): string {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'korvane-'))
  for (const place of TEMPORARY_PLACES) {
    const standIn = standInFor(place, folder)
    mkdirSync(standIn)
    // Programs that run as another user write here too.
    chmodSync(standIn, 0o1777)
  }
  open.add(folder)
  return folder
}

export async function removeTemporaryFolder(folder: string): Promise<void> {
  try {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 })
    open.delete(folder)
  } catch (error) {
    log.warn('Temporary files were left behind.', error)
  }
}

/** A command that still runs in the background keeps the turn's folder until it and a later turn have ended. */
export async function leaveTemporaryFolder(folder: string): Promise<void> {
  ofEndedTurns.add(folder)
  const shells = new BackgroundShells(getDrellisClaudeConfigDir())
  for (const ended of ofEndedTurns) {
    if (await shells.hasRunningIn(ended)) continue
    ofEndedTurns.delete(ended)
    await removeTemporaryFolder(ended)
  }
}
