/*
 * Connects the page's AI channels to the parts of the session service, and the file dialogs of the
 * same pages to the desktop shell. Most handlers drop the call context and pass their arguments
 * on, so the rules themselves live in the services. What is added here is the filtering of session
 * lists by account, a trace entry for each message sent, and null as the answer to a cancelled
 * dialog. The dialogs are registered separately from the service's channels.
 */
import { ai, aiDialogs } from '../../common/ipc/channels/ai'
import { desktopShell } from '../../platform/desktop-shell/main'
import { handleFamily } from '../desktop/handle-family'
import { traceOperation } from '../logging/operation-trace'
import type { AiSessionService } from '../partners/facade/ai-session-service'
import type { AccountSessions } from './account-sessions'

export function registerAiSessionIpc(service: AiSessionService, own: AccountSessions): void {
  const { sessions, tasks, workspaces, sources, settings, image, connections, provisionedLlm } = service
  const { registry, conversations, creation, edits, unread, permissions, userInput, preferences } = sessions
  handleFamily(ai, {
    getWorkspaces: () => registry.getWorkspaces(),
    // A list has no single id that could be checked, so sessions of another account's partners are
    // taken out here.
    getSessions: (_, workspaceId) => own.ownOf(registry.getSessions(workspaceId)),
    getSessionsPage(_, workspaceId, options) {
      const page = registry.getSessionsPage(workspaceId, options)
      // The filter runs after the registry has cut the page. A page of 20 sessions with 3 foreign
      // ones arrives with 17, while its other fields stay as the registry gave them.
      return { ...page, items: own.ownOf(page.items) }
    },
    // Handlers that take a session id don't ask `own` themselves. They rely on the `sessionGuard`
    // of handle-family, which must have been installed with the account check.
    getSession: (_, sessionId) => conversations.getSession(sessionId),
    getStoredSession: (_, sessionId) => tasks.getStoredSession(sessionId),
    createSession: (_, workspaceId, options) => creation.createSession(workspaceId, options),
    createLocalProductTaskSession: (_, input) => tasks.createLocalProductTaskSession(input),
    followUpLocalProductTask: (_, input) => tasks.followUpLocalProductTask(input),
    deleteSession: (_, sessionId) => tasks.deleteSession(sessionId),
    sendMessage(_, sessionId, message, storedAttachments, options) {
      // Traces the length of the message and not its text: `Hello` leaves only `messageChars: 5`.
      // The attachment fields are picked by name, so a field added to attachments later stays out
      // of the trace until it is listed here.
      traceOperation('file', 'ipc.aiSendMessage.invoke', {
        sessionId,
        messageChars: message.length,
        storedAttachments: (storedAttachments ?? []).map(({ id, name, type, size }) => ({ id, name, type, size })),
        optimisticMessageId: options?.optimisticMessageId,
        localKnowledgeFirst: options?.localKnowledgeFirst,
        internal: options?.internal,
      })
      // The returned promise settles when the turn ends, so the page follows the progress by
      // session events and not by this answer.
      return sessions.turnRunner.sendMessage(sessionId, message, storedAttachments, options)
    },
    cancelProcessing: (_, sessionId) => tasks.cancelProcessing(sessionId),
    getPendingPermissions: (_, sessionId) => permissions.getPendingPermissions(sessionId),
    respondToPermission: (_, sessionId, requestId, allowed, alwaysAllow) =>
      permissions.respondToPermission(sessionId, requestId, allowed, alwaysAllow),
    getPendingUserInputRequest: (_, sessionId) => userInput.getPendingUserInputRequest(sessionId),
    // The id comes after the spread so that the argument wins. With `a` in the response and `b` as
    // the argument, the service gets `b`.
    respondToUserInput: (_, sessionId, requestId, response) =>
      userInput.respondToUserInput(sessionId, requestId, { ...response, requestId }),
    renameSession: (_, sessionId, name) => edits.renameSession(sessionId, name),
    archiveSession: (_, sessionId) => edits.archiveSession(sessionId),
    setActiveSession: (_, sessionId, workspaceId) => unread.setActiveViewingSession(sessionId, workspaceId),
    getUnreadSummary: () => unread.getUnreadSummary(),
    setThinkingLevel: (_, sessionId, level) => preferences.setSessionThinkingLevel(sessionId, level),
    setSessionPermissionMode: (_, sessionId, mode) => preferences.setSessionPermissionMode(sessionId, mode),
    setSessionModel: (_, sessionId, model) => tasks.setSessionModel(sessionId, model),

    createWorkspaceAtPath: (_, name, rootPath) => workspaces.createWorkspaceAtPath(name, rootPath),
    getLlmConnections: () => connections.getLlmConnections(),
    getConnectionsWithDefault: () => connections.getLlmConnectionsWithDefault(),
    ensureManagedLlmConnection: (_, source) => provisionedLlm.ensureServerManagedLlmConnection(source),

    listSources: () => sources.listSources(),
    getSources: (_, workspaceId) => sources.getWorkspaceSources(workspaceId),
    createSource: (_, workspaceId, input) => sources.createWorkspaceSource(workspaceId, input),
    updateSource: (_, workspaceId, slug, patch) => sources.updateWorkspaceSource(workspaceId, slug, patch),
    deleteSource: (_, workspaceId, slug) => sources.deleteWorkspaceSource(workspaceId, slug),
    authorizeSource: (_, workspaceId, slug) => sources.authorizeWorkspaceSource(workspaceId, slug),
    // The arguments go on in the order in which the page sent them, so the channel and the service
    // method must list the same parameters in the same order.
    saveSourceCredential: (_, ...input) => sources.saveWorkspaceSourceCredential(...input),

    getWorkspaceSettings: (_, workspaceId) => settings.getWorkspaceSettings(workspaceId),
    // A call without a value takes the setting back, so `undefined` has to be passed on and not
    // replaced by a default.
    updateWorkspaceSetting: (_, workspaceId, key, value) => settings.updateWorkspaceSetting(workspaceId, key, value),
    removeWorkspacePermissionRule: (_, workspaceId, ruleId) =>
      settings.removeWorkspacePermissionRule(workspaceId, ruleId),
    readWorkspaceImage: (_, workspaceId, path) => image.readWorkspaceImage(workspaceId, path),
    writeWorkspaceImage: (_, ...picture) => image.writeWorkspaceImage(...picture),
    listSkills: () => settings.listSkills(),
  })
}

/** These need no service, so they are there from the start. */
export function registerAiDialogIpc(): void {
  // Looked up once, at registration: the shell must be installed before this runs, and one
  // installed later would not be used by these handlers.
  const { dialogs, windows } = desktopShell()
  handleFamily(aiDialogs, {
    async selectDirectory({ page }) {
      const options = { title: 'Select Working Directory', pick: 'folder', createFolder: true } as const
      // The dialog opens over the window of the page that asked. It answers with a list of paths,
      // or with nothing when cancelled; the first path counts, and a missing one becomes null.
      return (await dialogs.open(windows.of(page), options))?.[0] ?? null
    },
    async selectFile({ page }, options) {
      // The default applies only when the title is left out; an empty title is passed on as it is.
      const { title = '选择文件', filters } = options ?? {}
      return (await dialogs.open(windows.of(page), { title, filters, pick: 'files' }))?.[0] ?? null
    },
    async saveFile({ page }, options) {
      const { title = '保存文件', defaultPath, filters } = options ?? {}
      // Saving yields a single path and no list, so there is no first element to take.
      return (await dialogs.save(windows.of(page), { title, defaultPath, filters })) ?? null
    },
  })
}
