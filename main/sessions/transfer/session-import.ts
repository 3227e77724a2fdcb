/*
 * Exports a session as a bundle and builds a new session from such a bundle, either under its old
 * id (`move`) or as a copy with an id of its own (`fork`). An import first checks the bundle and
 * picks the fields that may travel, then settles which connection and conversation the session
 * goes on with. After that it writes the folder, the files and the session. The registry and the
 * pages learn of it only when all of this has worked; a failure on the way leads to the cleanup
 * and is thrown on.
 */
import { rm } from 'node:fs/promises'
import { z } from 'zod'
import { PERMISSION_MODE_ORDER } from '../../../common/config/permission-modes'
import { isValidThinkingLevel, type ThinkingLevel } from '../../../common/config/thinking-levels'
import type { SessionHeader, StoredMessage, StoredSession } from '../../../common/sessions/session-types'
import { getLlmConnection, getLlmConnections } from '../../config/llm/llm-connections'
import {
  restoreFiles,
  type SessionBundle,
  serializeSession,
  validateBundle,
  validateBundleFile,
} from '../../config/sessions/session-bundle'
import { ensureSessionDirForPersistence, getSessionPath } from '../../config/sessions/session-folders'
import { generateSessionId, getExistingSessionIds, saveSession } from '../../config/sessions/session-storage'
import { loadSource } from '../../config/sources/sources'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import { getWorkspaceByNameOrId } from '../../config/workspaces'
import { copyMessages } from '../creation/message-copies'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { createManagedSession } from '../records/managed-session'
import { DEFAULT_TOKEN_USAGE } from '../records/message-records'
import type { Conversations } from '../registry/conversations'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import type { SessionRemoval } from '../registry/session-removal'
import { findExportableSession } from './session-transfer'

/**
 * A value of the wrong type is dropped instead of failing the import. A list goes as a whole:
 * `['a', 3]` becomes undefined, not `['a']`.
 */
const text = z.string().optional().catch(undefined)
const texts = z.array(z.string()).optional().catch(undefined)
const time = z.number().optional().catch(undefined)
const flag = z.boolean().optional().catch(undefined)
/**
 * Each broken counter falls back to 0 by itself, so the others of the same usage record keep their
 * values.
 */
const count = z.number().catch(0)

/** What an imported session keeps of the old one. Everything else belongs to the place that it comes from. */
const carriedFieldsSchema = z.object({
  createdAt: z.number(),
  lastMessageAt: time,
  sdkSessionId: text,
  name: text,
  isFlagged: flag,
  hidden: flag,
  sessionStatus: text,
  labels: texts,
  permissionMode: z.enum(PERMISSION_MODE_ORDER).optional().catch(undefined),
  previousPermissionMode: z.enum(PERMISSION_MODE_ORDER).optional().catch(undefined),
  enabledSourceSlugs: texts,
  allowedSkillSlugs: texts,
  workingDirectory: text,
  model: text,
  llmConnection: text,
  connectionLocked: flag,
  thinkingLevel: z.custom<ThinkingLevel>(isValidThinkingLevel).optional().catch(undefined),
  transferredSessionSummary: text,
  transferredSessionSummaryApplied: flag,
  tokenUsage: z
    .looseObject({ inputTokens: count, outputTokens: count, totalTokens: count, contextTokens: count, costUsd: count })
    .catch({ ...DEFAULT_TOKEN_USAGE }),
})

/**
 * Used as a test only: the messages go on as they came, with all their other fields. One message
 * without an id or a type refuses the whole bundle.
 */
const messagesSchema = z.array(z.looseObject({ id: z.string().min(1), type: z.string().min(1) }))

type CarriedFields = z.output<typeof carriedFieldsSchema>

/** Takes whole sessions, with their messages and files, out of a workspace and into another. */
export class SessionImport {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly conversations: Conversations,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly removal: SessionRemoval,
  ) {}

  async exportSession(sessionId: string, workspaceId: string): Promise<SessionBundle | null> {
    const { registry, persistence } = this
    const session = findExportableSession(registry, sessionId, workspaceId)
    if (!session) return null
    // Saved first, though with no changes, because `serializeSession` gets just the root path and
    // the id, not the session in memory.
    await persistence.saveHeader(session, {})
    return serializeSession(session.workspace.rootPath, sessionId)
  }

  async importSession(
    workspaceId: string,
    bundle: unknown,
    mode: 'move' | 'fork',
  ): Promise<{ sessionId: string; warnings?: string[] }> {
    const { header, messages, files } = readBundle(bundle)
    const workspace = getWorkspaceByNameOrId(workspaceId)
    if (!workspace) throw new Error(`Workspace ${workspaceId} not found`)
    const { rootPath } = workspace
    // An id names a folder and a row in all workspaces together.
    if (mode === 'move' && getExistingSessionIds(header.id).has(header.id)) {
      throw new Error(`Session ${header.id} already exists in target workspace`)
    }
    // A copy gets a new id, which is why only a move is checked against the existing ones.
    const id = mode === 'move' ? header.id : generateSessionId()
    // Throws if `createdAt` isn't a number, the one field without a fallback; no folder exists yet
    // at this point. Keys that the schema doesn't name are stripped, among them `sharedId` and
    // `sharedUrl`, so an imported session starts out unshared.
    const carried = carriedFieldsSchema.parse(header)
    const connection = mode === 'move' ? movedConnection(carried) : forkedConversation(rootPath, carried)
    const folder = getSessionPath(rootPath, id)
    // Later spreads win, and an explicit undefined in them clears a carried field. The id, the
    // paths and the time of last use come after them all, so nothing from the bundle can replace
    // them.
    const stored: StoredSession = {
      ...carried,
      ...connection,
      ...(mode === 'fork' && this.branchOff(header, messages)),
      id,
      workspaceRootPath: rootPath,
      sdkCwd: rootPath,
      lastUsedAt: Date.now(),
      messages: copyMessages(messages, getSessionPath(rootPath, header.id), folder),
    }

    const { registry, conversations, publisher, removal } = this
    const session = createManagedSession(stored, workspace)
    try {
      ensureSessionDirForPersistence(stored)
      await restoreFiles(folder, files)
      // Last, because an id that was stored once can't be imported again.
      await saveSession(stored)
      // Still within the `try`, so a failure to load takes the same way through the cleanup as a
      // failure to write.
      await conversations.ensureMessagesLoaded(session)
    } catch (error) {
      await removal.discard(session)
      // `force` keeps this from failing when the error came before the folder was made, which
      // would hide the error that matters.
      await rm(folder, { recursive: true, force: true })
      throw error
    }
    registry.add(session)
    publisher.send(session, { type: 'session_created' })
    const warnings = describeMissing(rootPath, carried, mode)
    return { sessionId: id, ...(warnings.length > 0 && { warnings }) }
  }

  /** Beside its original, a copy gets a conversation of its own: if both resumed one, each would hear the other. */
  private branchOff({ id, sdkSessionId }: SessionHeader, messages: readonly StoredMessage[]): Partial<StoredSession> {
    // The original counts as present if the registry has a session with the old id that holds the
    // same conversation. Without a conversation id there is nothing to share, and the fields stay
    // as they are.
    const isBesideOriginal = sdkSessionId && this.registry.get(id)?.sdkSessionId === sdkSessionId
    if (!isBesideOriginal) return {}
    // Branches after the last message: with messages m1, m2 and m3, the copy branches from m3. An
    // empty transcript leaves the message id undefined.
    return { sdkSessionId: undefined, branchFromSessionId: id, branchFromMessageId: messages.at(-1)?.id }
  }
}

/** Everything is checked before anything is written. */
function readBundle(bundle: unknown): SessionBundle['session'] & Pick<SessionBundle, 'files'> {
  // `validateBundle` must come first, since the second check already reads
  // `bundle.session.messages`.
  if (!validateBundle(bundle) || !messagesSchema.safeParse(bundle.session.messages).success) {
    throw new Error('Invalid session bundle')
  }
  for (const file of bundle.files) {
    const problem = validateBundleFile(file)
    if (problem) throw new Error(`Invalid bundle file: ${problem}`)
  }
  return { ...bundle.session, files: bundle.files }
}

/**
 * A session that names no connection isn't missing one, so it causes neither a reset nor a
 * warning.
 */
const isMissing = (llmConnection: string | undefined): boolean =>
  llmConnection !== undefined && !getLlmConnection(llmConnection)

/** A session whose connection isn't known here uses the default one. */
const movedConnection = ({ llmConnection }: CarriedFields): Partial<StoredSession> =>
  isMissing(llmConnection) ? { llmConnection: undefined, connectionLocked: false } : {}

/** The copy resumes the provider's conversation where a connection of the same kind can reach it. */
function forkedConversation(rootPath: string, { sdkSessionId, llmConnection }: CarriedFields): Partial<StoredSession> {
  // Undefined if the session names no connection or one that isn't known here. Then no compatible
  // one is looked for, and the copy starts without the old conversation.
  const providerType = llmConnection && getLlmConnection(llmConnection)?.providerType
  const compatible = sdkSessionId && providerType ? findCompatibleLlmConnection(rootPath, providerType) : undefined
  // The conversation id is kept only together with a connection that can resume it. The undefined
  // fields are written out so that they overwrite the carried ones when `importSession` spreads
  // this over them.
  return {
    sdkSessionId: compatible && sdkSessionId,
    llmConnection: compatible,
    connectionLocked: false,
    thinkingLevel: undefined,
    workingDirectory: undefined,
  }
}

function findCompatibleLlmConnection(workspaceRootPath: string, providerType: string): string | undefined {
  const preferred = loadWorkspaceConfig(workspaceRootPath)?.defaults.defaultLlmConnection
  const compatible = getLlmConnections().filter(connection => connection.providerType === providerType)
  // The workspace's default wins if it has the right provider type, otherwise the first match in
  // the configured order. Without a match the result is undefined.
  return (compatible.find(({ slug }) => slug === preferred) ?? compatible[0])?.slug
}

/** Sentences for the user. A copy looks for another connection by itself. */
function describeMissing(
  rootPath: string,
  { enabledSourceSlugs = [], llmConnection }: CarriedFields,
  mode: 'move' | 'fork',
): string[] {
  // Missing sources are only reported; their slugs stay enabled in the stored session.
  const missing = enabledSourceSlugs.filter(slug => !loadSource(rootPath, slug))
  const warnings = missing.length > 0 ? [`Sources not available in target workspace: ${missing.join(', ')}`] : []
  return mode === 'move' && isMissing(llmConnection)
    ? [...warnings, `LLM connection "${llmConnection}" not found in target — session will use default`]
    : warnings
}
