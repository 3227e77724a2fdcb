import { ai, aiDialogs } from '../../common/ipc/channels/ai'
import { desktopShell } from '../../platform/desktop-shell/main'
import { forward, type Handlers, handleFamily } from '../desktop/handle-family'
import { traceOperation } from '../logging/operation-trace'
import type { AiSessionService } from '../partners/facade/ai-session-service'
import { limitToAccount } from './account-sessions'

export function registerAiSessionIpc(service: AiSessionService, hasPartner: (wkpCode: string) => boolean): void {
  const {
    sendMessage,
    respondToUserInput,
    setActiveSession,
    createWorkspaceAtPath,
    getConnectionsWithDefault,
    ensureManagedLlmConnection,
    getSources,
    createSource,
    updateSource,
    deleteSource,
    authorizeSource,
    saveSourceCredential,
    ...plain
  } = ai
  const handlers: Handlers<typeof ai> = {
    ...forward(plain, service),
    sendMessage(_context, sessionId, message, storedAttachments, options) {
      traceOperation('file', 'ipc.aiSendMessage.invoke', {
        sessionId,
        messageChars: message.length,
        storedAttachments: (storedAttachments ?? []).map(({ id, name, type, size }) => ({ id, name, type, size })),
        optimisticMessageId: options?.optimisticMessageId,
        localKnowledgeFirst: options?.localKnowledgeFirst,
        internal: options?.internal,
      })
      return service.sendMessage(sessionId, message, storedAttachments, options)
    },
    respondToUserInput: (_context, sessionId, requestId, response) =>
      service.respondToUserInput(sessionId, requestId, { ...response, requestId }),
    setActiveSession: (_context, sessionId, workspaceId) => service.setActiveViewingSession(sessionId, workspaceId),
    createWorkspaceAtPath: (_context, name, rootPath) => service.createWorkspaceAtPath(name, rootPath),
    getConnectionsWithDefault: () => service.getLlmConnectionsWithDefault(),
    ensureManagedLlmConnection: (_context, source) => service.ensureServerManagedLlmConnection(source),
    getSources: (_context, workspaceId) => service.getWorkspaceSources(workspaceId),
    createSource: (_context, ...input) => service.createWorkspaceSource(...input),
    updateSource: (_context, ...input) => service.updateWorkspaceSource(...input),
    deleteSource: (_context, ...input) => service.deleteWorkspaceSource(...input),
    authorizeSource: (_context, ...input) => service.authorizeWorkspaceSource(...input),
    saveSourceCredential: (_context, ...input) => service.saveWorkspaceSourceCredential(...input),
  }
  handleFamily(ai, limitToAccount(handlers, hasPartner))
}

/** These need no service, so they are there from the start. */
export function registerAiDialogIpc(): void {
  const { dialogs, windows } = desktopShell()
  handleFamily(aiDialogs, {
    async selectDirectory({ page }) {
      const options = { title: 'Select Working Directory', pick: 'folder', createFolder: true } as const
      return (await dialogs.open(windows.of(page), options))?.[0] ?? null
    },
    async selectFile({ page }, options) {
      const { title = '选择文件', filters } = options ?? {}
      return (await dialogs.open(windows.of(page), { title, filters, pick: 'files' }))?.[0] ?? null
    },
    async saveFile({ page }, options) {
      const { title = '保存文件', defaultPath, filters } = options ?? {}
      return (await dialogs.save(windows.of(page), { title, defaultPath, filters })) ?? null
    },
  })
}
