import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BackgroundShells } from '../../platform/agent-program/background-shells'
import { sendSignal } from '../../platform/agent-program/process-tree'
import { standInFor, TEMPORARY_PLACES } from '../../platform/agent-program/room'
import { getDrellisClaudeConfigDir } from '../config/agent-program/program-config-file'
import { log } from '../logging/product-log'

const open = new Set<string>()
const ofEndedTurns = new Set<string>()
process.once('exit', () => {
  for (const folder of open) rmSync(folder, { recursive: true, force: true })
})

const OWNER_IN_NAME = /^korvane-(\d+)-\w{6}$/

/** Where a turn's commands and tools keep temporary files. Nobody else knows its name. */
export function openTemporaryFolder(): string {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), `korvane-${process.pid}-`))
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

/** People call their own folders "korvane-2024-photos". */
async function isTemporaryFolder(folder: string): Promise<boolean> {
  const infos = [folder, ...TEMPORARY_PLACES.map(place => standInFor(place, folder))].map(path => lstat(path))
  const found = await Promise.all(infos).catch(() => [])
  return found.length > 0 && found.every(info => info.isDirectory() && info.uid === (process.getuid?.() ?? info.uid))
}

/** What a killed program has left, but for the folders of commands that go on running. Never fails. */
export async function clearTemporaryFolders(): Promise<void> {
  try {
    const place = realpathSync(tmpdir())
    for (const name of await readdir(place)) {
      const owner = Number(OWNER_IN_NAME.exec(name)?.[1])
      const folder = join(place, name)
      const isInUse = owner === process.pid ? open.has(folder) : sendSignal([owner], 0)
      if (!owner || isInUse) continue
      if (await isTemporaryFolder(folder)) await leaveTemporaryFolder(folder)
    }
  } catch (error) {
    log.warn('Temporary files of an earlier run were left behind.', error)
  }
}
