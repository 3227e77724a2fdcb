/*
 * Turns a conversation into a lasting memory by asking a small completion what is worth keeping.
 * An input passes a row of cheap checks first: a usable answer id, no earlier distillation of that
 * answer, and enough conversation. Then come the model, the check for deletion, the writer and
 * last the mark in the state store. That order matters, because the mark is what stops the same
 * answer from being distilled again. Storage, model and writer come in through the input, so the
 * code here holds no state.
 */
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { AgentBackend, RecoveryMessage } from '../../agent/backend/backend-types'
import type { SessionStateStore } from '../../config/sessions/session-state-store'
import { buildConversationSummaryTranscript } from '../../tools/prompts/conversation-summary'
import { conversationMessages } from '../records/conversation-messages'
import type { RuntimeMemoryInput, RuntimeMemorySummary } from '../session-runtime-hooks'

const MIN_DISTILLABLE_MESSAGES = 4
const MAX_MESSAGES = 20
/**
 * Both limits are needed: 20 messages of 900 characters make 18,000, more than the transcript may
 * have.
 */
const TRANSCRIPT_LIMITS = { maxMessageChars: 900, maxTranscriptChars: 14_000 }
const MAX_MEMORY_CONTENT_CHARS = 4000

export interface DistillationInput {
  sessionId: string
  messages: readonly Readonly<SessionMessage>[]
  /** The answer up to which the conversation is distilled. */
  lastFinalMessageId: string
  stateStore: Pick<SessionStateStore, 'getMemoryDistillationState' | 'saveMemoryDistillationState'>
  /** The user may delete the conversation while the model thinks about it. */
  isDeleted(): boolean
  runMiniCompletion: AgentBackend['runMiniCompletion']
  /** Gives nothing when the session's partner keeps no memories. */
  memoryWriter(memory: RuntimeMemoryInput): RuntimeMemorySummary | undefined | Promise<RuntimeMemorySummary | undefined>
}

/**
 * The first two results leave a mark in the store. A skipped one leaves the mark as it was, so the
 * same answer can be tried again later.
 */
export type DistillationResult =
  | { status: 'written'; lastFinalMessageId: string; memory: RuntimeMemorySummary }
  | { status: 'no_memory'; lastFinalMessageId: string }
  | {
      status: 'skipped'
      reason:
        | 'no_final_message'
        | 'already_distilled'
        | 'not_enough_context'
        | 'session_deleted'
        | 'runtime_memory_writer_missing'
    }

/** Asks the model what in a conversation is worth remembering, once for each final answer. */
export async function distillSessionMemory(input: DistillationInput): Promise<DistillationResult> {
  const { sessionId, messages, stateStore, runMiniCompletion, memoryWriter } = input
  // An id of blanks alone counts as none. The trimmed form is the one compared and stored.
  const lastFinalMessageId = input.lastFinalMessageId.trim()
  if (!lastFinalMessageId) return { status: 'skipped', reason: 'no_final_message' }
  // Only the latest distilled id is kept, so this recognises a repeat of the last answer, not of
  // one before it.
  if (stateStore.getMemoryDistillationState(sessionId).lastFinalMessageId === lastFinalMessageId) {
    return { status: 'skipped', reason: 'already_distilled' }
  }
  const prompt = buildSessionMemoryDistillationPrompt(messages)
  if (!prompt) return { status: 'skipped', reason: 'not_enough_context' }
  // A failure of the model is thrown to the caller before any mark is set.
  const content = normalizeMemoryOutput(await runMiniCompletion(prompt))
  // Asked after the wait for the model, since the answer may have changed meanwhile. From here on
  // something would be stored for a conversation that is gone.
  if (input.isDeleted()) return { status: 'skipped', reason: 'session_deleted' }
  const markAsDistilled = () =>
    stateStore.saveMemoryDistillationState(sessionId, { lastFinalMessageId, updatedAt: new Date().toISOString() })
  // Finding nothing is a finished result too. Without the mark, the model would be asked about the
  // same answer again.
  if (!content) {
    markAsDistilled()
    return { status: 'no_memory', lastFinalMessageId }
  }
  // Written before the mark. If the writer fails, the answer stays open for another try, whereas
  // the reverse order would lose its memory.
  const memory = await memoryWriter({
    kind: 'session_summary',
    content,
    sourceSessionId: sessionId,
    confidence: 0.72,
    tags: ['auto', 'session'],
  })
  if (!memory) return { status: 'skipped', reason: 'runtime_memory_writer_missing' }
  markAsDistilled()
  return { status: 'written', lastFinalMessageId, memory }
}

/**
 * Blank messages are dropped before the cut, so the last 20 are messages with text. Tool calls and
 * narration are gone by then as well.
 */
export const toRecoveryMessages = (messages: readonly Readonly<SessionMessage>[]): RecoveryMessage[] =>
  conversationMessages(messages)
    .map(({ type, content }) => ({ type, content: content.trim() }))
    .filter(({ content }) => content)
    .slice(-MAX_MESSAGES)

/** Nothing when there is too little to learn from. */
export function buildSessionMemoryDistillationPrompt(
  messages: readonly Readonly<SessionMessage>[],
): string | undefined {
  const conversation = toRecoveryMessages(messages)
  // Counts what is left after filtering. Three real messages, a blank one and a tool call make
  // three, which is too few.
  if (conversation.length < MIN_DISTILLABLE_MESSAGES) return undefined
  return `你是数字员工的长期记忆整理器。请只提炼“未来跨会话仍然有用”的稳定记忆。

可以保留：用户偏好、长期业务事实、稳定结论、明确决策、反复强调的约束、后续工作应沿用的上下文。
必须排除：一次性任务进度、工具日志、临时文件路径、密钥/Token/隐私凭据、未经证实的猜测、只属于当前回合的执行细节。

输出规则：
- 如果没有值得长期保留的信息，只输出：NO_MEMORY
- 如果有，请用中文 Markdown 输出，控制在 8 条要点以内。
- 每条要点必须是可复用事实或偏好，不要写泛泛总结。

<conversation_transcript>
${buildConversationSummaryTranscript(conversation, TRANSCRIPT_LIMITS)}
</conversation_transcript>`
}

/** The memory in the model's answer; empty when there is nothing to remember. */
export function normalizeMemoryOutput(answer: string | null | undefined): string {
  // Models like to wrap an answer in a code fence. It has to go before the test below, or a fenced
  // NO_MEMORY would be kept as a memory.
  const text = (answer ?? '')
    .trim()
    .replace(/^```(?:markdown|md)?\s*/i, '')
    .replace(/\s*```$/, '')
    .trim()
  // The marker must be the whole answer, in any case and with or without a full stop. The second
  // trim is for the cut: 3,999 letters followed by blanks would otherwise end in one.
  return /^NO_MEMORY\.?$/i.test(text) ? '' : text.slice(0, MAX_MEMORY_CONTENT_CHARS).trim()
}
