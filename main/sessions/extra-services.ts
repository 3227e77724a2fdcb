/*
 * Sets the contracts for what surrounds a conversation: notes on messages, titles, memory,
 * sharing, automations and moves between workspaces. It holds types alone, so nothing here runs. A
 * call about an existing session takes its id, except naming and distillation, which take the live
 * record. Title refresh and sharing report through an Outcome, while the two exports may give
 * null, which a caller has to rule out before it passes the result on.
 */
import type { Workspace } from '../../common/config/stored-config'
import type { MessageAnnotation } from '../../common/sessions/message-annotation'
import type { SessionHeader, SessionMessage } from '../../common/sessions/session-types'
import type { PendingPrompt } from '../config/automations/prompt-handler'
import type { SessionBundle } from '../config/sessions/session-bundle'
import type { ManagedSession } from './records/managed-session'
import type { Outcome } from './records/outcome'

/** A conversation on its way to another workspace: its summary in place of its messages. */
export interface RemoteSessionTransfer
  extends Pick<SessionHeader, 'name' | 'sessionStatus' | 'labels' | 'permissionMode'> {
  sourceSessionId: string
  summary: string
}

/** The services around a conversation that it could do without. */
export interface ExtraServices {
  annotations: {
    updateMessageContent(sessionId: string, messageId: string, content: string): void
    addMessageAnnotation(sessionId: string, messageId: string, annotation: MessageAnnotation): void
    updateMessageAnnotation(
      sessionId: string,
      messageId: string,
      annotationId: string,
      patch: Partial<MessageAnnotation>,
    ): void
    removeMessageAnnotation(sessionId: string, messageId: string, annotationId: string): void
  }

  titles: {
    /** Names a new session after its first message, and asks the model for something better. */
    nameAfterFirstMessage(session: ManagedSession, message: SessionMessage): Promise<void>
    refreshTitle(sessionId: string): Promise<Outcome<{ title: string }>>
    runUtilityCompletion(sessionId: string, prompt: string): Promise<string>
  }

  distillation: {
    /**
     * Gives nothing to wait for. The work goes on after the call returns, and a failure in it is
     * logged instead of reaching the caller.
     */
    scheduleSessionMemoryDistillation(session: ManagedSession, finalMessageId: string): void
  }

  sharing: {
    shareToViewer(sessionId: string): Promise<Outcome<{ url: string }>>
    updateShare(sessionId: string): Promise<Outcome<{ url: string }>>
    revokeShare(sessionId: string): Promise<Outcome>
  }

  /**
   * The prompt comes without a matcher id and its automation name is optional, so a caller that no
   * matcher triggered can start one too.
   */
  automations: {
    /** Completes after the first turn of the new session. */
    executePromptAutomation(
      workspace: Pick<Workspace, 'id' | 'rootPath'>,
      prompt: Omit<PendingPrompt, 'matcherId' | 'automationName'> & { automationName?: string },
    ): Promise<{ sessionId: string }>
  }

  transfer: {
    exportRemoteSessionTransfer(sessionId: string, workspaceId: string): Promise<RemoteSessionTransfer | null>
    /**
     * The payload is unknown because its type can't be vouched for across workspaces, so an
     * implementation has to check the shape before it reads a field.
     */
    importRemoteSessionTransfer(workspaceId: string, payload: unknown): Promise<{ sessionId: string }>
  }

  bundles: {
    exportSession(sessionId: string, workspaceId: string): Promise<SessionBundle | null>
    /**
     * The bundle is as untyped as the transfer payload above. Warnings come beside the new
     * session's id, so an import can succeed and still have something to tell.
     */
    importSession(
      workspaceId: string,
      bundle: unknown,
      mode: 'move' | 'fork',
    ): Promise<{ sessionId: string; warnings?: string[] }>
  }
}
