import { rm } from 'node:fs/promises'
import type { SessionHeader, SessionMetadata, StoredSession, TokenUsage } from '../../../common/sessions/session-types'
import { log } from '../../logging/product-log'
import { sessionPersistenceQueue } from './persistence-queue'
import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET, isRuntimeOwnedSession, pickSessionFields } from './session-fields'
import { ensureSessionDirForPersistence } from './session-folders'
import { generateDatePrefix, generateUniqueSessionId, sanitizeSessionId } from './session-id'
import { removeSessionLeftovers } from './session-leftovers'
import { getSessionStateStore, type SessionPage, type SessionPageOptions } from './session-state-store'

const LISTED_SESSIONS = 200

const NO_TOKENS: TokenUsage = { inputTokens: 0, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 }

export type CreateSessionOptions = Partial<
  Pick<
    SessionHeader,
    | 'name'
    | 'workingDirectory'
    | 'permissionMode'
    | 'enabledSourceSlugs'
    | 'allowedSkillSlugs'
    | 'model'
    | 'thinkingLevel'
    | 'llmConnection'
    | 'businessWorkspaceCode'
    | 'agentId'
    | 'systemPromptAppend'
    | 'systemPromptAppendOverride'
    | 'systemPromptPreset'
    | 'source'
    | 'channelMeta'
    | 'hidden'
    | 'sessionStatus'
    | 'labels'
    | 'isFlagged'
    | 'triggeredBy'
  >
> & {
  /** Leaves the first write to the caller. */
  deferPersistence?: boolean
}

/** A new session with its folder. */
export async function createSession(
  workspaceRootPath: string,
  options: CreateSessionOptions = {},
): Promise<SessionHeader> {
  const { deferPersistence = false, ...fields } = options
  const now = Date.now()
  const header: SessionHeader = pickSessionFields({
    ...fields,
    id: generateSessionId(),
    workspaceRootPath,
    createdAt: now,
    lastUsedAt: now,
    sdkCwd: fields.workingDirectory || workspaceRootPath,
    systemPromptPreset: isRuntimeOwnedSession(fields)
      ? DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET
      : fields.systemPromptPreset,
  })
  const folder = ensureSessionDirForPersistence(header)
  if (deferPersistence) return header
  try {
    await saveSession({ ...header, messages: [], tokenUsage: { ...NO_TOKENS } })
  } catch (error) {
    // Otherwise the next flush would store a session that its creator believes not to exist.
    sessionPersistenceQueue.cancel(header.id)
    await rm(folder, { recursive: true, force: true })
    throw error
  }
  return header
}

/** Completes when the session is written. */
export async function saveSession(session: StoredSession): Promise<void> {
  sessionPersistenceQueue.enqueue(session)
  await sessionPersistenceQueue.flush(session.id)
}

export const loadSession = (workspaceRootPath: string, sessionId: string): StoredSession | null =>
  getSessionStateStore().loadSession(workspaceRootPath, sanitizeSessionId(sessionId))

/** False when nothing was deleted. */
export async function deleteSession(workspaceRootPath: string, sessionId: string): Promise<boolean> {
  const id = sanitizeSessionId(sessionId)
  if (!id) return false
  // A write that comes after the deletion would bring the session back.
  sessionPersistenceQueue.cancel(id)
  try {
    if (!getSessionStateStore().deleteSession(workspaceRootPath, id)) return false
    await removeSessionLeftovers()
    return true
  } catch (error) {
    log.error(`[sessions] Failed to delete session "${id}":`, error)
    return false
  }
}

export const listSessionsPage = (workspaceRootPath: string, options?: SessionPageOptions): SessionPage =>
  getSessionStateStore().listSessions(workspaceRootPath, options)

/** The sessions used last, the newest first. */
export const listSessions = (workspaceRootPath: string): SessionMetadata[] =>
  listSessionsPage(workspaceRootPath, { limit: LISTED_SESSIONS }).items

/** The same without the archived ones. */
export const listActiveSessions = (workspaceRootPath: string): SessionMetadata[] =>
  listSessions(workspaceRootPath).filter(({ isArchived }) => !isArchived)

/** A field given as `undefined` is removed; one that is not given stays. */
export async function updateSessionMetadata(
  workspaceRootPath: string,
  sessionId: string,
  updates: Partial<SessionHeader>,
): Promise<void> {
  getSessionStateStore().updateSessionMetadata(workspaceRootPath, sanitizeSessionId(sessionId), updates)
}

/** Every id ever used in any workspace that begins so: ids name rows and folders, so a deleted session's stays taken. */
export const getExistingSessionIds = (prefix: string): Set<string> =>
  new Set(getSessionStateStore().listAllSessionIds(prefix))

/** Looks only at the ids of the day: those of years of use would be thousands. */
export function generateSessionId(): string {
  const today = new Date()
  return generateUniqueSessionId(getExistingSessionIds(generateDatePrefix(today)), today)
}
