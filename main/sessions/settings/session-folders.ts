/*
 * Changes folders in sessions that the registry finds. A session's own working directory is
 * checked, written to its header, handed to its agent if there is one, and announced by an event.
 * The trusted directories of a workspace take a shorter path: they go straight to the live agents
 * of that workspace, and no header or event carries them.
 */
import { invalidateSkillsCache } from '../../config/skills/skill-port'
import { invalidateContextFileCache } from '../../tools/prompts/project-context-files'
import { normalizeTrustedDirectories } from '../creation/trusted-directories'
import { isValidWorkingDirectory } from '../creation/working-directory'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { summarizeRuntimeHookError } from '../records/log-text'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

/** Where agents work, and which folders outside the workspace are open to them. */
export class SessionFolders {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  updateWorkingDirectory(sessionId: string, workingDirectory: string): void {
    const { registry, persistence, publisher } = this
    const session = registry.load(sessionId)
    if (!session) return
    // A refused path leaves header, caches and agent as they were. The caller gets no exception,
    // so the event is what carries the reason.
    const check = isValidWorkingDirectory(workingDirectory)
    if (!check.valid) {
      sessionLog.warn(`Session ${sessionId}: rejected working directory — ${summarizeRuntimeHookError(check.reason)}`)
      publisher.send(session, { type: 'working_directory_error', error: check.reason })
      return
    }
    invalidateContextFileCache(workingDirectory)
    invalidateSkillsCache()
    // Once it has started, the agent program finds its conversation only from the folder that it began in.
    const { messagesLoaded, messages, sdkSessionId, agent } = session
    // An empty list counts only once the messages are loaded. With no SDK session and no agent
    // either, sdkCwd follows the new folder; after that only workingDirectory changes.
    const isUntouched = messagesLoaded && messages.length === 0 && !sdkSessionId && !agent
    persistence.changeHeader(session, { workingDirectory, ...(isUntouched && { sdkCwd: workingDirectory }) })
    agent?.updateWorkingDirectory(workingDirectory)
    publisher.send(session, { type: 'working_directory_changed', workingDirectory })
  }

  /** Takes the entries as a page gives them. */
  updateWorkspaceTrustedDirectories(workspaceId: string, trustedDirectories: unknown): void {
    // Normalized once, before the loop, so each agent of the workspace gets the same list.
    const directories = normalizeTrustedDirectories(trustedDirectories)
    for (const { workspace, agent } of this.registry.all()) {
      if (workspace.id === workspaceId) agent?.updateTrustedDirectories(directories)
    }
  }
}
