import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { removeConversation } from '../../../platform/agent-program/session-store'
import { log } from '../../logging/product-log'
import { getDrellisClaudeConfigDir } from '../agent-program/program-config-file'
import { getKorvaneContentHome, getKorvaneRuntimeHome } from './session-folders'
import { type DeletedSession, getSessionStateStore } from './session-state-store'

/**
 * Removes the files and the agent program's transcripts of all deleted sessions that still have some. Only what the
 * database marks as deleted goes: after a rescue, an unknown session may be a lost one. Never fails; the next call tries
 * again.
 */
export async function removeSessionLeftovers(): Promise<void> {
  try {
    for (const session of getSessionStateStore().listSessionsWithLeftovers()) await removeLeftoversOf(session)
  } catch (error) {
    log.warn('[sessions] The deleted sessions could not be read:', error)
  }
}

async function removeLeftoversOf({ id, conversations, isAwaited }: DeletedSession): Promise<void> {
  try {
    for (const folder of await foldersOf(id)) await rm(folder, { recursive: true, force: true })
    for (const conversation of conversations) await removeConversation(getDrellisClaudeConfigDir(), conversation)
    if (!isAwaited) getSessionStateStore().noteLeftoversRemoved(id)
  } catch (error) {
    log.warn(`[sessions] Files of the deleted session ${id} are left:`, error)
  }
}

/** The files of its messages, and what its agent worked with, under whichever workspace that ran. */
async function foldersOf(sessionId: string): Promise<string[]> {
  // Nothing else may be taken for the name of a folder, such as "..".
  if (!/^[\w-]+$/.test(sessionId)) return []
  const runs = join(getKorvaneRuntimeHome(), 'work')
  const workspaces = await readdir(runs).catch(() => [])
  return [
    join(getKorvaneContentHome(), 'sessions', sessionId),
    ...workspaces.map(workspace => join(runs, workspace, sessionId)),
  ]
}
