import type { SessionServices } from './session-services'

/** Agent sessions for the rest of the program: what happens stands in the service that a line names. */
export class SessionManager {
  constructor(private readonly services: SessionServices) {}

  initialize = this.offer('startUp', 'initialize')
  waitForInit = this.offer('startUp', 'waitForInit')
  reloadSessions = this.offer('registry', 'reloadSessions')
  getWorkspaces = this.offer('registry', 'getWorkspaces')
  getSessions = this.offer('registry', 'getSessions')
  getSessionsPage = this.offer('registry', 'getSessionsPage')
  getSession = this.offer('registry', 'getSession')
  findSessionAttachment = this.offer('registry', 'findSessionAttachment')
  getSessionMessagesPage = this.offer('registry', 'getSessionMessagesPage')
  getSessionPath = this.offer('registry', 'getSessionPath')
  getSessionSources = this.offer('registry', 'getSessionSources')
  getWorkspaceAppRuntimeState = this.offer('registry', 'getWorkspaceAppRuntimeState')

  setEventSink = this.offer('publisher', 'setEventSink')
  setBrowserPaneManager = this.offer('agents', 'setBrowserPaneManager')
  createSession = this.offer('creation', 'createSession')
  deleteSession = this.offer('removal', 'deleteSession')
  cleanup = this.offer('removal', 'cleanup')
  flushSession = this.offer('persistence', 'flushSession')
  flushAllSessions = this.offer('persistence', 'flushAllSessions')

  renameSession = this.offer('edits', 'renameSession')
  flagSession = this.offer('edits', 'flagSession')
  unflagSession = this.offer('edits', 'unflagSession')
  archiveSession = this.offer('edits', 'archiveSession')
  unarchiveSession = this.offer('edits', 'unarchiveSession')
  setSessionStatus = this.offer('edits', 'setSessionStatus')
  setPendingPlanExecution = this.offer('edits', 'setPendingPlanExecution')
  getPendingPlanExecution = this.offer('edits', 'getPendingPlanExecution')
  markCompactionComplete = this.offer('edits', 'markCompactionComplete')
  markPendingPlanExecutionDispatched = this.offer('edits', 'markPendingPlanExecutionDispatched')
  clearPendingPlanExecution = this.offer('edits', 'clearPendingPlanExecution')
  updateWorkspaceFilePermissionMode = this.offer('edits', 'updateWorkspaceFilePermissionMode')
  forgetWorkspaceApprovals = this.offer('edits', 'forgetWorkspaceApprovals')

  getUnreadSummary = this.offer('unread', 'getUnreadSummary')
  refreshBadge = this.offer('unread', 'refreshBadge')
  setActiveViewingSession = this.offer('unread', 'setActiveViewingSession')
  clearActiveViewingSession = this.offer('unread', 'clearActiveViewingSession')
  isSessionBeingViewed = this.offer('unread', 'isSessionBeingViewed')
  markSessionRead = this.offer('unread', 'markSessionRead')
  markSessionUnread = this.offer('unread', 'markSessionUnread')
  markAllSessionsRead = this.offer('unread', 'markAllSessionsRead')

  sendMessage = this.offer('turnRunner', 'sendMessage')
  cancelProcessing = this.offer('turnRunner', 'cancelProcessing')
  appendLocalMessage = this.offer('transcript', 'appendLocalMessage')
  getCurrentContentExecutionRunId = this.offer('contentRun', 'getCurrentContentExecutionRunId')
  adoptContentExecutionRun = this.offer('contentRun', 'adoptContentExecutionRun')
  publishToolReceipt = this.offer('receipts', 'publishToolReceipt')
  reportUntoldResult = this.offer('receipts', 'reportUntoldResult')
  killShell = this.offer('background', 'killShell')
  endShells = this.offer('background', 'endShells')
  getTaskOutput = this.offer('background', 'getTaskOutput')

  getPendingUserInputRequest = this.offer('userInput', 'getPendingUserInputRequest')
  respondToUserInput = this.offer('userInput', 'respondToUserInput')
  getPendingPermissions = this.offer('permissions', 'getPendingPermissions')
  respondToPermission = this.offer('permissions', 'respondToPermission')
  completeAuthRequest = this.offer('auth', 'completeAuthRequest')
  completeRequestsForSource = this.offer('auth', 'completeRequestsForSource')
  respondToCredential = this.offer('auth', 'respondToCredential')

  setSessionPermissionMode = this.offer('preferences', 'setSessionPermissionMode')
  getSessionPermissionModeState = this.offer('preferences', 'getSessionPermissionModeState')
  setSessionLabels = this.offer('preferences', 'setSessionLabels')
  setSessionThinkingLevel = this.offer('preferences', 'setSessionThinkingLevel')
  setSessionConnection = this.offer('connection', 'setSessionConnection')
  updateSessionModel = this.offer('connection', 'updateSessionModel')
  setSessionSources = this.offer('sources', 'setSessionSources')
  reloadSourcesForWorkspace = this.offer('sources', 'reloadSourcesForWorkspace')
  disconnectSources = this.offer('idlePools', 'disconnectSources')
  updateWorkingDirectory = this.offer('folders', 'updateWorkingDirectory')
  updateWorkspaceTrustedDirectories = this.offer('folders', 'updateWorkspaceTrustedDirectories')
  markWorkspaceAppToolsetsStale = this.offer('toolset', 'markWorkspaceAppToolsetsStale')

  setupConfigWatcher = this.offer('watchers', 'setupConfigWatcher')
  notifyConfigFileChange = this.offer('watchers', 'notifyConfigFileChange')
  notifyAutomationsChanged = this.offer('watchers', 'notifyAutomationsChanged')
  notifyLabelsChanged = this.offer('watchers', 'notifyLabelsChanged')
  broadcastSourcesChanged = this.offer('broadcasts', 'broadcastSourcesChanged')
  broadcastStatusesChanged = this.offer('broadcasts', 'broadcastStatusesChanged')
  broadcastLabelsChanged = this.offer('broadcasts', 'broadcastLabelsChanged')
  broadcastAutomationsChanged = this.offer('broadcasts', 'broadcastAutomationsChanged')
  broadcastSkillsChanged = this.offer('broadcasts', 'broadcastSkillsChanged')
  broadcastAppThemeChanged = this.offer('broadcasts', 'broadcastAppThemeChanged')
  broadcastLlmConnectionsChanged = this.offer('broadcasts', 'broadcastLlmConnectionsChanged')
  broadcastDefaultPermissionsChanged = this.offer('broadcasts', 'broadcastDefaultPermissionsChanged')

  updateMessageContent = this.offer('annotations', 'updateMessageContent')
  addMessageAnnotation = this.offer('annotations', 'addMessageAnnotation')
  updateMessageAnnotation = this.offer('annotations', 'updateMessageAnnotation')
  removeMessageAnnotation = this.offer('annotations', 'removeMessageAnnotation')
  refreshTitle = this.offer('titles', 'refreshTitle')
  runUtilityCompletion = this.offer('titles', 'runUtilityCompletion')
  shareToViewer = this.offer('sharing', 'shareToViewer')
  updateShare = this.offer('sharing', 'updateShare')
  revokeShare = this.offer('sharing', 'revokeShare')
  executePromptAutomation = this.offer('automations', 'executePromptAutomation')
  exportRemoteSessionTransfer = this.offer('transfer', 'exportRemoteSessionTransfer')
  importRemoteSessionTransfer = this.offer('transfer', 'importRemoteSessionTransfer')
  exportSession = this.offer('bundles', 'exportSession')
  importSession = this.offer('bundles', 'importSession')

  private offer<Service extends keyof SessionServices, Name extends keyof SessionServices[Service]>(
    service: Service,
    name: Name,
  ): SessionServices[Service][Name] {
    const call = (...input: unknown[]): unknown => {
      const owner = this.services[service]
      // Every member of a service is a method; the compiler can't see that through the two keys.
      return (owner[name] as (...input: unknown[]) => unknown).apply(owner, input)
    }
    return call as SessionServices[Service][Name]
  }
}
