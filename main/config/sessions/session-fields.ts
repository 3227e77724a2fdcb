import type { SessionHeader } from '../../../common/sessions/session-types'

/** What is stored of a session's header, and what its copies carry. */
export const SESSION_PERSISTENT_FIELDS = [
  'id',
  'workspaceRootPath',
  'sdkSessionId',
  'sdkCwd',
  'createdAt',
  'lastUsedAt',
  'lastMessageAt',
  'name',
  'isFlagged',
  'sessionStatus',
  'labels',
  'hidden',
  'lastReadMessageId',
  'hasUnread',
  'enabledSourceSlugs',
  'allowedSkillSlugs',
  'permissionMode',
  'previousPermissionMode',
  'workingDirectory',
  'model',
  'llmConnection',
  'connectionLocked',
  'thinkingLevel',
  'businessWorkspaceCode',
  'agentId',
  'appToolsetRevision',
  'appToolsetStale',
  'appToolsetStaleReason',
  'appToolsetStaleAt',
  'systemPromptAppend',
  'systemPromptAppendOverride',
  'systemPromptPreset',
  'source',
  'channelMeta',
  'sharedUrl',
  'sharedId',
  'pendingPlanExecution',
  'isArchived',
  'archivedAt',
  'branchFromMessageId',
  'branchFromSessionId',
  'branchFromSdkSessionId',
  'branchFromSdkCwd',
  'branchFromSdkTurnId',
  'transferredSessionSummary',
  'transferredSessionSummaryApplied',
  'triggeredBy',
  'withheldAnswer',
] as const satisfies readonly (keyof SessionHeader)[]

export function pickSessionFields<Source extends Partial<SessionHeader>>(
  source: Source,
): Pick<Source, Extract<keyof Source, keyof SessionHeader>> {
  const present = SESSION_PERSISTENT_FIELDS.filter(field => source[field] !== undefined)
  // The compiler can't follow the keys through fromEntries.
  return Object.fromEntries(present.map(field => [field, source[field]])) as Pick<
    Source,
    Extract<keyof Source, keyof SessionHeader>
  >
}

/** The preset of sessions whose prompt the digital partner's runtime puts together. */
export const DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET = 'runtime'

/** Whether a session belongs to a digital partner: it names one, or it names no other prompt preset. */
export function isRuntimeOwnedSession(
  session: Partial<Pick<SessionHeader, 'businessWorkspaceCode' | 'agentId' | 'systemPromptPreset'>> = {},
): boolean {
  if (session.businessWorkspaceCode?.trim() || session.agentId?.trim()) return true
  const preset = session.systemPromptPreset?.trim()
  return !preset || preset === DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET
}
