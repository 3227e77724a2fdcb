import type { ToolReceipt } from '../../../common/sessions/session-events'
import type { SendMessageOptions, SessionMessage, StoredAttachment } from '../../../common/sessions/session-types'
import type { AgentBackend } from '../../agent/backend/backend-types'
import type { AgentEvent, AgentEventOf } from '../../agent/events/agent-event'
import type { PerfSpan } from '../../logging/perf'
import type { SessionAttachment } from '../../tools/session-server/session-tool-callbacks'
import type { BrowserPaneManager } from '../agents/browser-pane-manager'
import type { ManagedSession } from '../records/managed-session'
import type { Outcome } from '../records/outcome'
import type { FileResourceRuntimeContext, StopReason } from '../session-runtime-hooks'
import type { BackgroundTaskOutput } from './background-fields'
import type { QueuedMessage, Turn, TurnFields } from './turn-fields'

/** What was known of a turn that has just ended. */
export type EndedTurn = Pick<
  TurnFields,
  'currentClientTurnId' | 'turnStartFinalMessageId' | 'currentContentExecutionRunId'
>

/** What a turn starts with. */
export type TurnStart = Pick<TurnFields, 'currentClientTurnId' | 'turnStartFinalMessageId'> & {
  lastSent: QueuedMessage
}

/** How the stream of a turn's events ended. */
export type ChatLoopResult =
  | {
      kind: 'complete'
      disposition: 'auth_retry_pending' | 'already_stopped' | 'interrupted' | 'complete'
      event: AgentEventOf<'complete'>
    }
  | { kind: 'loop_exit'; disposition: 'already_stopped' | 'interrupted' | 'unexpected' }

/** The services that take a message to the agent and its answer back. */
export interface TurnServices {
  turnState: {
    /** The turn is the caller's from this moment on. Nothing when the session has one already. */
    claim(session: ManagedSession): Turn | undefined
    /** From one turn's ending straight to the next turn, so that no message can come between them. */
    passOn(session: ManagedSession): Turn
    /** The pages show the session as working. */
    start(session: ManagedSession, fields: TurnStart): void
    /** From preparing to running: the agent has the message. */
    startChat(session: ManagedSession): void
    /** The turn that has not ended yet. */
    currentTurn(session: ManagedSession): Turn | undefined
    isCurrent(session: ManagedSession, turn: Turn): boolean
    /** Whether the turn must not go on, because the user stopped it or the session is gone. */
    isCancelled(session: ManagedSession, turn: Turn): boolean
    requestStop(session: ManagedSession): void
    /** The agent is told to drop its answer, because a new message is more urgent. */
    noteCutOff(session: ManagedSession): void
    /** Takes and clears everything of the turn at once. Nothing when it is no longer the current one. */
    end(session: ManagedSession, turn: Turn): EndedTurn | undefined
    /** After the ending: the session is free again. */
    release(session: ManagedSession): void
    /** The user has to act, so the session is idle at once, while the old stream still runs out. */
    handOff(session: ManagedSession): void
    setCurrentTurn(
      session: ManagedSession,
      fields: Pick<
        Partial<TurnFields>,
        'currentAllowSessionMetadataMutators' | 'currentContentExecutionRunId' | 'hasSourcesOfRole'
      >,
    ): void
    setInterrupted(session: ManagedSession, wasInterrupted: boolean): void
    enqueue(session: ManagedSession, entry: QueuedMessage, place?: 'first' | 'last'): void
    /** The turn's own message goes out once more, before everything that waits. */
    retry(session: ManagedSession, reason: Pick<QueuedMessage, 'authRetry' | 'activationRetry'>): void
    takeNext(session: ManagedSession): QueuedMessage | undefined
    /** Empties the queue. */
    takeQueue(session: ManagedSession): QueuedMessage[]
    noteSteered(session: ManagedSession, entry: QueuedMessage): void
    /** The turn's own message is on its way. */
    noteSending(session: ManagedSession, entry: QueuedMessage): void
    /** The model's conversation holds these messages: they are never sent again, and no stop gives them back. */
    noteDelivered(session: ManagedSession, messageIds: readonly string[]): void
    /** Gives up the turn's messages that the model has not got. */
    takeUndelivered(session: ManagedSession): QueuedMessage[]
    /** What was steered and never reached the model goes to the front of the queue. */
    requeueSteered(session: ManagedSession): void
  }

  turnRunner: {
    /** Completes when the message was steered or queued, or when its turn has ended. */
    sendMessage(
      sessionId: string,
      message: string,
      storedAttachments?: StoredAttachment[],
      options?: SendMessageOptions,
    ): Promise<void>
    /** Takes a message through the turn that was claimed for it. Fails when the agent could not be given the message. */
    runTurn(session: ManagedSession, turn: Turn, entry: QueuedMessage): Promise<void>
    cancelProcessing(sessionId: string, silent?: boolean): Promise<void>
    /** True when the turn's message will be sent again with a fresh sign-in. */
    attemptAuthRetry(session: ManagedSession, failureErrorCode?: string): boolean
    /** Sends the turn's message again, now that the source's tools are there. Once for each message. */
    retryAfterActivation(session: ManagedSession): void
  }

  turnEnd: {
    /** The only place where a turn ends. */
    onProcessingStopped(session: ManagedSession, turn: Turn, reason: StopReason): Promise<void>
  }

  messageQueue: {
    /** Starts the oldest message that waits, when the session is free. */
    processNextQueuedMessage(sessionId: string): void
    /** The same under a turn that is the caller's already. */
    runNext(session: ManagedSession, turn: Turn): void
  }

  turnContext: {
    prepareRuntimePolicyForTurn(session: ManagedSession, message: string, internal: boolean): Promise<void>
    /** The text for the model, with the reminders that apply. */
    assembleChatContext(
      session: ManagedSession,
      message: string,
      options: SendMessageOptions,
    ): { effectiveMessage: string; toolMetadataSessionDir: string }
    /** Enables the usable sources that the skills require, and those that are named. */
    prepareSkillSourcePreload(
      session: ManagedSession,
      skillSlugs: readonly string[],
      sourceSlugs?: readonly string[],
    ): Promise<{ toEnable: string[]; skipped: string[] }>
    /** Gives the agent the session's sources as they are now. */
    applySourceRuntime(session: ManagedSession, agent: AgentBackend, span: Pick<PerfSpan, 'mark'>): Promise<void>
  }

  orchestrator: {
    /** True when the message went into the running turn or its queue; false when the caller has to start one. */
    handleProcessingMessage(
      session: ManagedSession,
      input: {
        message: string
        storedAttachments?: StoredAttachment[]
        options?: SendMessageOptions
        onTurnEnd?: () => void
        allowSessionMetadataMutators: boolean
      },
    ): boolean
    runChatEventLoop(
      session: ManagedSession,
      turn: Turn,
      chat: { agent: AgentBackend; events: AsyncIterable<AgentEvent>; recordEvent(event: AgentEvent): void },
    ): Promise<ChatLoopResult>
    /** False when no turn runs. */
    handleCancelProcessing(session: ManagedSession, silent: boolean): boolean
  }

  contentRun: {
    fileResourceRuntimeContext(session: ManagedSession): FileResourceRuntimeContext
    getCurrentContentExecutionRunId(sessionId: string): string | undefined
    adoptContentExecutionRun(sessionId: string, rootExecutionRunId: string): void
  }

  background: {
    noteTaskOutput(session: ManagedSession, taskId: string, output: Omit<BackgroundTaskOutput, 'completedAt'>): void
    killShell(sessionId: string, shellId: string): Promise<Outcome>
    /** Ends the background commands of one session, or of all. Never fails. */
    endShells(session?: ManagedSession): Promise<void>
    getTaskOutput(taskId: string): Promise<string | undefined>
  }

  agents: {
    getOrCreateAgent(session: ManagedSession): Promise<AgentBackend>
    /** Ends the agent with its sources; the next use creates a new one. */
    dropAgent(session: ManagedSession): Promise<void>
    setBrowserPaneManager(manager: BrowserPaneManager): void
    getBrowserPaneManager(): BrowserPaneManager | undefined
  }

  events: {
    processEvent(session: ManagedSession, event: AgentEvent): Promise<void>
    /** Keeps the text of an answer that a stop cut off. */
    keepStreamedText(session: ManagedSession): void
    /** Sends what waits, and gives the answer that is being written, as far as it is. */
    getStreamedMessage(session: ManagedSession): SessionMessage | undefined
  }

  deltas: {
    queueDelta(session: ManagedSession, delta: AgentEventOf<'text_delta'>): void
    queueThinkingDelta(session: ManagedSession, delta: AgentEventOf<'thinking_delta'>): void
    /** Text that a tool call follows was narration. */
    markPendingDeltaAsIntermediate(session: ManagedSession, turnId?: string, parentToolUseId?: string): void
    flushDelta(session: ManagedSession): void
    flushThinkingDelta(session: ManagedSession): void
    /** Nothing is sent. */
    discardPendingDelta(sessionId: string): void
    discardAll(): void
  }

  receipts: {
    publishToolReceipt(sessionId: string, receipt: ToolReceipt): void
    /** Says in the agent's place how such work has ended. Fails when that can't be stored. */
    reportUntoldResult(sessionId: string, text: string): Promise<void>
  }

  attachments: {
    /** Copies files that an agent's tool hands over into the session's own folder. */
    storeToolAttachments(
      session: ManagedSession,
      attachments: readonly SessionAttachment[] | undefined,
      extraAllowedDirs?: readonly string[],
    ): Promise<StoredAttachment[] | undefined>
  }
}
