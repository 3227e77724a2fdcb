/*
 * Turns a session into the configuration from which its agent is built. One part is data read
 * once, at creation: the snapshot of the session, the workspace's settings and the environment.
 * The other part is a set of callbacks that hold on to the live session, so they answer with its
 * state at the time of the call. Through them the agent reports the ID of its own conversation,
 * which is saved, and asks for messages or a summary that this conversation lacks.
 */
import type { BackendConfig, SystemPromptPreset } from '../../agent/backend/backend-types'
import type { CoreBackendConfig } from '../../agent/creation/backend-config'
import type { ResolvedBackendContext } from '../../agent/creation/backend-context'
import { removeSessionLeftovers } from '../../config/sessions/session-leftovers'
import { getEnable1MContext } from '../../config/stored-config'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import type { McpClientPool } from '../../sources/mcp/mcp-client-pool'
import { normalizeTrustedDirectories } from '../creation/trusted-directories'
import { conversationMessages } from '../records/conversation-messages'
import type { ManagedSession } from '../records/managed-session'
import type { HeaderChange } from '../registry/session-persistence'
import { sessionLog } from '../session-platform'
import { undeliveredMessages } from '../turns/queued-messages'
import type { AgentFields } from './agent-fields'
import type { AgentServices } from './agent-services'
import { copyImageForModel } from './image-copies'

const MAX_RECOVERY_MESSAGES = 6

/** What a session's agent is built from. It keeps this for its whole life. */
export function describeAgent(
  services: AgentServices,
  session: ManagedSession,
  { resolvedModel }: ResolvedBackendContext,
  mcpPool: McpClientPool,
): CoreBackendConfig {
  const { workspace, systemPromptPreset, systemPromptAppend, allowedSkillSlugs = [], thinkingLevel } = session
  // The settings are read with `?.`, so a workspace without a configuration still gets an agent.
  const config = loadWorkspaceConfig(workspace.rootPath)
  return {
    workspace,
    session: snapshotOf(session),
    thinkingLevel,
    systemPromptPreset: PRESETS.find(preset => preset === systemPromptPreset),
    systemPromptAppend,
    allowedSkillSlugs,
    trustedDirectories: normalizeTrustedDirectories(config?.trustedDirectories),
    filePermissionMode: config?.defaults.filePermissionMode,
    enable1MContext: getEnable1MContext(),
    mcpPool,
    envOverrides: environmentOf(session, resolvedModel),
    automationSystem: services.automationSystems.get(workspace.rootPath),
    isHeadless: false,
    // The workspace's watcher tells every session of a change.
    skipConfigWatcher: true,
    ...conversationCallbacks(services, session),
  }
}

/**
 * The stored preset is looked up in this list: "mini" stays "mini", while a value that isn't
 * listed becomes undefined and doesn't reach the agent as a preset.
 */
const PRESETS: readonly SystemPromptPreset[] = ['default', 'mini', 'runtime']

/**
 * The fields are taken over at creation. One that is replaced on the session later doesn't change
 * here, so whatever must stay current belongs in the callbacks.
 */
function snapshotOf(session: ManagedSession): BackendConfig['session'] {
  const { branchFromSdkSessionId, branchFromSdkCwd, branchFromSdkTurnId } = session
  // The parent's conversation is named only for a real fork. A branch that is told its history
  // through a seed must not fork as well, even if the session carries these fields.
  const isFork = session.branchContextStrategy === 'sdk-fork'
  return {
    id: session.id,
    workspaceRootPath: session.workspace.rootPath,
    sdkSessionId: session.sdkSessionId,
    ...(isFork && { branchFromSdkSessionId, branchFromSdkCwd, branchFromSdkTurnId }),
    branchFromMessageId: session.branchFromMessageId,
    createdAt: session.lastMessageAt,
    lastUsedAt: session.lastMessageAt,
    workingDirectory: session.workingDirectory,
    sdkCwd: session.sdkCwd,
    model: session.model,
    llmConnection: session.llmConnection,
    permissionMode: session.permissionMode,
    previousPermissionMode: session.previousPermissionMode,
    systemPromptAppend: session.systemPromptAppend,
    allowedSkillSlugs: session.allowedSkillSlugs,
    businessWorkspaceCode: session.businessWorkspaceCode,
    agentId: session.agentId,
    appToolsetRevision: session.appToolsetRevision,
    appToolsetStale: session.appToolsetStale,
    appToolsetStaleReason: session.appToolsetStaleReason,
    appToolsetStaleAt: session.appToolsetStaleAt,
  }
}

/** Subagents and background work use the session's model too. */
const environmentOf = ({ workspace, workingDirectory }: ManagedSession, model: string): Record<string, string> => ({
  DRELLIS_WORKSPACE_PATH: workspace.rootPath,
  ...(workingDirectory && { DRELLIS_SESSION_WORKING_DIRECTORY: workingDirectory }),
  ANTHROPIC_MODEL: model,
  ANTHROPIC_DEFAULT_HAIKU_MODEL: model,
  ANTHROPIC_DEFAULT_SONNET_MODEL: model,
  ANTHROPIC_DEFAULT_OPUS_MODEL: model,
  CLAUDE_CODE_SUBAGENT_MODEL: model,
})

/** The others reach the model by themselves, and would be told twice. */
function deliveredMessages(session: ManagedSession) {
  // A message may be in the transcript already while it is still on its way. With m1, m3 and m4 in
  // the list and m4 undelivered, m1 and m3 remain.
  const undeliveredIds = undeliveredMessages(session).map(({ messageId }) => messageId)
  return session.messages.filter(({ id, isQueued }) => !isQueued && !undeliveredIds.includes(id))
}

/** The agent program keeps a conversation of its own. These tell it what it misses, and keep track of it. */
function conversationCallbacks({ persistence }: AgentServices, session: ManagedSession): Partial<BackendConfig> {
  const { id } = session
  // The same object under another type, so a flag that is written through `fields` is set on the
  // session itself.
  const fields: AgentFields = session
  // A function and not a value, because the strategy and the flag can change after the agent was
  // built.
  const needsSeed = () => fields.branchContextStrategy === 'seeded-fresh-session' && !fields.branchSeedApplied
  const saidBefore = () => conversationMessages(deliveredMessages(session))
  // Undefined both when there is no summary and when it was already applied, so the two callbacks
  // below need just one check.
  const summary = () => (session.transferredSessionSummaryApplied ? undefined : session.transferredSessionSummary)
  /** Written at once: without its conversation, a session can't be resumed after a crash. */
  const saveConversation = (change: HeaderChange, onSaved?: () => Promise<void>) => {
    // The agent isn't kept waiting for the save. `onSaved` runs only after the save has succeeded,
    // and a failure of either ends in the log.
    persistence
      .saveHeader(session, change)
      .then(onSaved)
      .catch(error => sessionLog.error(`Failed to save the SDK session ID of session ${id}:`, error))
  }
  return {
    onSdkSessionIdUpdate(sdkSessionId) {
      // A parent is still named here until the fork has an ID of its own, so its presence tells
      // the two cases apart.
      const parentId = session.branchFromSdkSessionId
      if (!parentId) {
        sessionLog.info(`SDK session ID captured for ${id}: ${sdkSessionId}`)
        return saveConversation({ sdkSessionId })
      }
      sessionLog.info(`Branch fork established for ${id}: ${sdkSessionId} from ${parentId}`)
      // The save that stores the new ID also drops the link to the parent. If it stayed, the next
      // ID would be taken for another fork.
      const fork = { branchFromSdkSessionId: undefined, branchFromSdkCwd: undefined, branchFromSdkTurnId: undefined }
      // A deleted parent has kept its conversation until now.
      saveConversation({ sdkSessionId, ...fork }, removeSessionLeftovers)
    },
    onSdkSessionIdCleared() {
      sessionLog.info(`SDK session ID cleared for ${id} (resume recovery)`)
      // Written as undefined on purpose, so that the next start doesn't try to resume a
      // conversation that is gone.
      saveConversation({ sdkSessionId: undefined })
    },

    // Of ten messages the fifth to the tenth are returned, and all of them when there are six or
    // fewer. The two lists for branches have no such limit.
    getRecoveryMessages: () => saidBefore().slice(-MAX_RECOVERY_MESSAGES),
    getBranchFallbackMessages: () => (session.branchFromMessageId ? saidBefore() : []),
    getBranchSeedMessages: () => (needsSeed() ? saidBefore() : []),
    // After this call `needsSeed` is false, so the seed list is empty from then on, and a second
    // call leaves no second line in the log.
    markBranchSeedApplied() {
      if (!needsSeed()) return
      fields.branchSeedApplied = true
      sessionLog.info('Branch seed context applied', { sessionId: id, strategy: fields.branchContextStrategy })
    },

    // Callers get null, not undefined, when there is nothing to tell.
    getTransferredSessionSummary: () => summary() ?? null,
    markTransferredSessionSummaryApplied() {
      if (!summary()) return
      // Goes through the header, so that the summary isn't told again after a restart.
      persistence.changeHeader(session, { transferredSessionSummaryApplied: true })
      sessionLog.info('Transferred session summary applied', { sessionId: id })
    },

    onImageResize: (path, maxBytes) => copyImageForModel(session, path, maxBytes),
  }
}
