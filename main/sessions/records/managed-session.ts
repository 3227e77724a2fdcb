import type { Workspace } from '../../../common/config/stored-config'
import { normalizeThinkingLevel } from '../../../common/config/thinking-levels'
import type { Session, SessionHeader, SessionMetadata } from '../../../common/sessions/session-types'
import { pickSessionFields } from '../../config/sessions/session-fields'
import { getSessionPath } from '../../config/sessions/session-folders'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { TokenRefreshManager } from '../../sources/credentials/token-refresh-manager'
import type { AgentFields } from '../agents/agent-fields'
import type { StreamingFields } from '../events/streaming-fields'
import type { DistillationFields } from '../memory/distillation-fields'
import type { TranscriptFields } from '../registry/transcript-fields'
import { sessionLog } from '../session-platform'
import type { BackgroundFields } from '../turns/background-fields'
import { FinalFileDeliveryGuard } from '../turns/final-file-delivery-guard'
import type { TurnFields } from '../turns/turn-fields'

/**
 * Everything that the program knows of one session. Each group of fields has one writer, which takes the record as its
 * own group (`const turn: TurnFields = session`) and changes it there. Everybody else reads, or asks the writer.
 */
export interface ManagedSession
  extends Readonly<Omit<SessionHeader, 'lastMessageAt'>>,
    Readonly<TranscriptFields>,
    Readonly<TurnFields>,
    Readonly<StreamingFields>,
    Readonly<BackgroundFields>,
    Readonly<AgentFields>,
    Readonly<DistillationFields> {
  readonly workspace: Workspace
  readonly finalFileDeliveryGuard: FinalFileDeliveryGuard
  readonly tokenRefreshManager: TokenRefreshManager
  /** The staleness of the partner's apps that the model was told about. Written by `AppToolset`. */
  readonly appToolsetStaleNoticeInjectedAt?: string
}

/** What a record is built from: a stored header or a whole stored session. */
export type ManagedSessionSource = SessionHeader & Partial<Omit<SessionMetadata, keyof SessionHeader>>

/** The overrides win over the source and over the values that a record starts with. */
export function createManagedSession(
  source: ManagedSessionSource,
  workspace: Workspace,
  overrides: Partial<ManagedSession> = {},
): ManagedSession {
  const { thinkingLevel, ...header } = pickSessionFields(source)
  const { preview, lastMessageRole, messageCount, lastFinalMessageId, tokenUsage } = source
  const session: ManagedSession = {
    ...header,
    preview,
    lastMessageRole,
    messageCount,
    lastFinalMessageId,
    tokenUsage,
    thinkingLevel: normalizeThinkingLevel(thinkingLevel),
    isFlagged: source.isFlagged ?? false,
    workspace,
    messages: [],
    messagesLoaded: false,
    changedMessageIds: new Set(),
    lastMessageAt: source.lastMessageAt ?? source.lastUsedAt ?? Date.now(),
    turnPhase: 'idle',
    isProcessing: false,
    processingGeneration: 0,
    messageQueue: [],
    steeredMessages: [],
    streamingText: '',
    backgroundTaskOutputs: new Map(),
    agent: null,
    finalFileDeliveryGuard: new FinalFileDeliveryGuard(),
    tokenRefreshManager: new TokenRefreshManager(getSourceCredentialManager(), { log: sessionLog.debug }),
    ...overrides,
  }
  return withBranchStrategy(session)
}

/** How a branch gets its context isn't stored, so it follows from what is. */
function withBranchStrategy(session: ManagedSession): ManagedSession {
  if (!session.branchFromMessageId) return session
  const branchContextStrategy =
    session.branchContextStrategy ?? (session.branchFromSdkSessionId ? 'sdk-fork' : 'seeded-fresh-session')
  if (branchContextStrategy === 'sdk-fork') return { ...session, branchContextStrategy }
  return {
    ...session,
    branchContextStrategy,
    branchSeedApplied: session.branchSeedApplied ?? Boolean(session.sdkSessionId),
  }
}

/** A copy for the pages and other services, without messages unless they are given. */
export function managedToSession(managed: ManagedSession, overrides: Partial<Session> = {}): Session {
  const { preview, lastMessageRole, tokenUsage, messageCount, lastFinalMessageId, workspace, isProcessing } = managed
  return {
    ...pickSessionFields(managed),
    preview,
    lastMessageRole,
    tokenUsage,
    messageCount,
    lastFinalMessageId,
    workspaceId: workspace.id,
    workspaceName: workspace.name,
    messages: [],
    isProcessing,
    sessionFolderPath: getSessionPath(workspace.rootPath, managed.id),
    supportsBranching: resolveSupportsBranching(managed),
    ...overrides,
  }
}

/** Nothing for a conversation that belongs to no partner. */
export const partnerCodeOf = ({
  businessWorkspaceCode,
  agentId,
}: Pick<SessionHeader, 'businessWorkspaceCode' | 'agentId'>): string | undefined => businessWorkspaceCode || agentId

/** Before there is an agent, nothing speaks against it. */
export const resolveSupportsBranching = ({ agent }: Pick<ManagedSession, 'agent'>): boolean =>
  agent?.supportsBranching ?? true
