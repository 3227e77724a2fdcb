import { errorText } from '../../../common/error-text'
import { RETRY } from '../../../platform/agent-sdk/errors/error-definitions'
import { includesAny, isRootSkipPermissionsError } from '../../../platform/agent-sdk/errors/error-vocabulary'
import { parseError } from '../../../platform/agent-sdk/errors/parse-error'
import type { AgentEvent, AgentEventOf } from '../events/agent-event'
import { buildWindowsSkillsDirError } from '../events/claude-event-adapter'

/** What the recovery rules know of an attempt. */
export interface AttemptRecord {
  /** A retry is never repeated. */
  readonly isRetry: boolean
  /** The attempt went on with an earlier conversation, its own or its parent's. Retries never do. */
  readonly wasResuming: boolean
  receivedAssistantContent: boolean
  /** The agent program has lost the conversation. The event that said so was withheld. */
  suppressedSessionExpiredError: boolean
  /** The response at which a branch forks is gone, and a copy of the whole conversation stands ready. */
  suppressedBranchCutoffError: boolean
  /** Withheld because the answer holds nothing but reasoning. */
  heldComplete?: AgentEventOf<'complete'>
}

/** What happens after an attempt that ended without an answer. */
export type Recovery =
  | { action: 'finish' }
  | { action: 'report'; event: AgentEvent }
  /** The agent program failed as a process, and the reason has to be looked for. */
  | { action: 'diagnose'; errorMessage: string }
  | { action: 'ask-again' }
  | { action: 'resume-fork' }
  | { action: 'start-afresh'; info: string }
  | { action: 'repair-configuration' }
  | { action: 'start-program-again' }

const SESSION_EXPIRED = 'No conversation found with session ID'
const BRANCH_POINT_GONE = 'No message found with message.uuid'

/** Whether an error event only says that the conversation has to be restored. It is noted in the record then. */
export function withholdResumeError(record: AttemptRecord, { message }: AgentEventOf<'error'>): boolean {
  if (!record.wasResuming) return false
  const isExpired = message.includes(SESSION_EXPIRED)
  const isBranchPointGone = message.includes(BRANCH_POINT_GONE)
  record.suppressedSessionExpiredError ||= isExpired
  record.suppressedBranchCutoffError ||= isBranchPointGone
  return isExpired || isBranchPointGone
}

/** For an attempt whose messages ended without a `complete` that could go out. */
export function decideStreamEnd(record: AttemptRecord): Recovery {
  if (record.heldComplete) {
    return record.isRetry ? { action: 'report', event: NO_USABLE_ANSWER } : { action: 'ask-again' }
  }
  if (record.suppressedBranchCutoffError) return { action: 'resume-fork' }
  const isEmpty = record.wasResuming && !record.receivedAssistantContent
  return isEmpty ? { action: 'start-afresh', info: 'Restoring conversation context...' } : { action: 'finish' }
}

const REPORTED_AS_THEY_ARE = [
  // Authentication, limits, billing: a retry would end in the same way.
  ...['unauthorized', '401', 'authentication failed', 'invalid api key', 'invalid x-api-key'],
  ...['429', 'rate limit', 'too many requests'],
  ...['402', 'payment required', 'billing'],
]

/** For an attempt whose query failed. The order of the rules is part of what they mean. */
export function decideFailure(error: unknown, errorOutput: string, record: AttemptRecord): Recovery {
  const rawText = errorText(error)
  const text = rawText.toLowerCase()
  const hasExited = text.includes('process exited with code')
  if (includesAny(text, REPORTED_AS_THEY_ARE)) {
    return { action: 'report', event: { type: 'typed_error', error: parseError(new Error(rawText)) } }
  }
  const isConfigurationDamaged =
    (text.includes('not valid json') && includesAny(text, ['claude', 'configuration'])) ||
    (hasExited && includesAny(errorOutput.toLowerCase(), ['claude.json', 'configuration file', 'corrupted']))
  if (isConfigurationDamaged && !record.isRetry) return { action: 'repair-configuration' }
  if (record.suppressedBranchCutoffError) return { action: 'resume-fork' }

  const isExpired =
    record.suppressedSessionExpiredError || rawText.includes(SESSION_EXPIRED) || errorOutput.includes(SESSION_EXPIRED)
  if (isExpired && record.wasResuming) return { action: 'start-afresh', info: 'Session expired, restoring context...' }
  if (hasExited) {
    const details = errorOutput || rawText
    const event = buildWindowsSkillsDirError(details) ?? buildRootSkipPermissionsError(details)
    if (event) return { action: 'report', event }
    const isStartFailure = isSpawnError(error) || /spawn.*ENOENT/s.test(errorOutput) || /spawn.*ENOENT/s.test(rawText)
    return isStartFailure && !record.isRetry
      ? { action: 'start-program-again' }
      : { action: 'diagnose', errorMessage: rawText }
  }
  if (record.wasResuming) {
    const isAboutConversation = includesAny(text, ['session', 'resume'])
    return {
      action: 'start-afresh',
      info: isAboutConversation
        ? 'Conversation sync failed, restoring context...'
        : 'Request failed, retrying with context...',
    }
  }
  return { action: 'report', event: { type: 'error', message: rawText } }
}

const isSpawnError = (error: unknown): boolean => {
  const { code, syscall } = error as NodeJS.ErrnoException
  return code === 'ENOENT' && Boolean(syscall?.startsWith('spawn'))
}

const NO_USABLE_ANSWER: AgentEvent = {
  type: 'typed_error',
  error: {
    code: 'provider_error',
    title: 'AI provider returned no answer',
    message: 'The model returned only private reasoning markup after an automatic retry.',
    details: [
      'For LiteLLM gateways, disable raw Qwen thinking tags or map reasoning_content separately from final content.',
    ],
    actions: [RETRY],
    canRetry: true,
    originalError: 'reasoning-only assistant response',
  },
}

/** The agent program runs for an administrator only when it may ask. Nothing for any other failure. */
export function buildRootSkipPermissionsError(errorText: string): AgentEventOf<'typed_error'> | undefined {
  if (!isRootSkipPermissionsError(errorText)) return undefined
  return {
    type: 'typed_error',
    error: {
      code: 'invalid_request',
      title: '当前权限模式不可用',
      message:
        '应用以 root/sudo 身份运行时，不能使用“全部允许”权限模式。请使用普通用户运行应用，或将当前数字伙伴的权限模式切换为“询问/安全”。',
      details: ['root/sudo 执行环境与“全部允许”权限模式不兼容。', `底层错误：${errorText}`],
      actions: [{ key: 's', label: '切换权限模式', command: '/settings', action: 'settings' }],
      canRetry: false,
      originalError: errorText,
    },
  }
}
