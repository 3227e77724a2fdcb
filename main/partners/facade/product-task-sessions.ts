import type { Workspace } from '../../../common/config/stored-config'
import type { LocalProductTaskInput, ProductTaskFollowUpInput } from '../../../common/partners/product-task'
import type { SessionRuntimePolicy } from '../../../common/partners/runtime-policy'
import type { Session, StoredSession } from '../../../common/sessions/session-types'
import { getSessionStateStore } from '../../config/sessions/session-state-store'
import { loadSession } from '../../config/sessions/session-storage'
import type { SessionManager } from '../../sessions/session-manager'
import type { InstalledPort } from '../../store/install-once'
import { ProductTaskUseCase } from '../../workflows/product-task-use-case'

/** Where a partner's conversations run, and under which rules. The partner profiles answer it. */
export interface ProductTaskWorkspaceGateway {
  /** Creates the partner's agent workspace when it has none yet. */
  ensureSessionWorkspace(wkpCode: string): Promise<Workspace>
  getRuntimePolicy(wkpCode: string, extraPromptAppend?: string): SessionRuntimePolicy
}

/** The app runs that will write their results into a session. */
export interface AppRunBindings {
  cancelBindingsForSession(sessionId: string): Promise<void>
}

/** Conversations with a partner, from their start to their end. */
export class ProductTaskSessions {
  private readonly useCase = new ProductTaskUseCase()

  constructor(
    private readonly sessions: SessionManager,
    private readonly partnerWorkspaces: Pick<InstalledPort<ProductTaskWorkspaceGateway>, 'reach'>,
    private readonly appRuns: AppRunBindings,
  ) {}

  async createLocalProductTaskSession(input: LocalProductTaskInput): Promise<Session> {
    const { wkpCode, sessionName: name, model, permissionMode } = input
    const systemPromptAppendOverride = input.systemPromptAppendOverride ?? undefined
    const partners = this.partnerWorkspaces.reach()
    const { id: workspaceId } = await partners.ensureSessionWorkspace(wkpCode)
    const runtimePolicy = partners.getRuntimePolicy(wkpCode, systemPromptAppendOverride)
    return this.useCase.start({
      actor: 'local',
      workspaceId,
      workspaceCode: wkpCode,
      name,
      model,
      permissionMode,
      runtimePolicy,
      createSession: (id, options) =>
        this.sessions.creation.createSession(id, { ...options, systemPromptAppendOverride }),
    })
  }

  followUpLocalProductTask(input: ProductTaskFollowUpInput): Promise<void> {
    return this.useCase.followUp({
      ...input,
      setThinkingLevel: (sessionId, level) => this.sessions.preferences.setSessionThinkingLevel(sessionId, level),
      setSessionModel: (sessionId, model) => this.setSessionModel(sessionId, model),
      sendMessage: this.sessions.sendMessage,
    })
  }

  /** As it was last stored: text that is still streaming isn't in it. */
  async getStoredSession(sessionId: string): Promise<(StoredSession & { workspaceId: string }) | null> {
    const rootPath = getSessionStateStore().loadSessionConfigById(sessionId)?.workspaceRootPath
    const workspace = this.sessions.registry.getWorkspaces().find(known => known.rootPath === rootPath)
    const stored = workspace && loadSession(workspace.rootPath, sessionId)
    return stored ? { ...stored, workspaceId: workspace.id } : null
  }

  /** Does nothing for an unknown session. */
  async setSessionModel(sessionId: string, model: string): Promise<void> {
    const session = await this.sessions.conversations.getSession(sessionId)
    if (session) await this.sessions.connection.updateSessionModel(sessionId, session.workspaceId, model)
  }

  /** Cuts the session's app runs first, so that they write nothing back. */
  async cancelProcessing(sessionId: string): Promise<void> {
    await this.cutAppRuns(sessionId)
    await this.sessions.turnRunner.cancelProcessing(sessionId)
  }

  /** Cuts the session's app runs first, too. */
  async deleteSession(sessionId: string): Promise<void> {
    await this.cutAppRuns(sessionId)
    await this.sessions.removal.deleteSession(sessionId)
  }

  /** The user's stop counts, whatever comes of the apps. */
  private async cutAppRuns(sessionId: string): Promise<void> {
    await this.appRuns.cancelBindingsForSession(sessionId).catch(() => {})
  }
}
