/*
 * Creates a session in the asking session's workspace and sends it a first prompt. The folder is
 * checked before anything is created, so a refused one leaves no session behind. Then the
 * attachments are stored with the new session, and the prompt is sent with them. The result comes
 * back while that prompt may still be running.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode } from '../../../common/config/permission-modes'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import { findContainingRoot, getEffectiveWriteRoots, hasFullFileAccess } from '../../permissions/fence/paths'
import { getPermissionMode } from '../../permissions/modes/mode-manager'
import type { SpawnSessionRequest, SpawnSessionResult } from '../../tools/session-server/session-tool-callbacks'
import { normalizeTrustedDirectories } from '../creation/trusted-directories'
import { isValidWorkingDirectory } from '../creation/working-directory'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { AgentServices } from './agent-services'

/** Starts a session beside the agent's own, and doesn't wait for its answer. */
export async function spawnSession(
  { registry, createSession, attachments, sendMessage }: AgentServices,
  session: ManagedSession,
  request: SpawnSessionRequest,
): Promise<SpawnSessionResult> {
  const { prompt, name, workingDirectory } = request
  sessionLog.info(`Spawning session from ${session.id}: ${name ?? '(unnamed)'}`)
  if (workingDirectory) requireWritableFolder(session, workingDirectory)
  // Connection, model, sources and labels come from the request and fall back to the asking
  // session only when they are left out, so an empty list of labels means none. Skills, trigger,
  // agent and the appended system prompt are passed on and can't be chosen by the request.
  const { id } = await createSession(session.workspace.id, {
    name,
    workingDirectory,
    llmConnection: request.llmConnection ?? session.llmConnection,
    model: request.model ?? session.model,
    enabledSourceSlugs: request.enabledSourceSlugs ?? session.enabledSourceSlugs,
    labels: request.labels ?? session.labels,
    permissionMode: cappedMode(request.permissionMode, getPermissionMode(session.id)),
    allowedSkillSlugs: session.allowedSkillSlugs,
    triggeredBy: session.triggeredBy,
    businessWorkspaceCode: session.businessWorkspaceCode,
    agentId: session.agentId,
    systemPromptAppend: session.systemPromptAppend,
  })
  const spawned = registry.get(id)
  if (!spawned) throw new Error(`Spawned session is unavailable: ${id}`)
  const extraFolders = workingDirectory ? [workingDirectory] : []
  const stored = await attachments.storeToolAttachments(spawned, request.attachments, extraFolders)
  // Not awaited, so a failure can only be logged: the caller already has 'started'. Without the
  // catch it would be an unhandled rejection.
  sendMessage(id, prompt, stored).catch(error =>
    sessionLog.error(`Failed to send message to spawned session ${id}:`, error),
  )
  const { llmConnection: connection, model } = spawned
  return { sessionId: id, name: spawned.name ?? name ?? id, status: 'started', connection, model }
}

/** Agents may write in their working directory unasked, so one can only pass on what is open to itself. */
function requireWritableFolder({ workspace, workingDirectory }: ManagedSession, folder: string): void {
  // These two words stand for a choice and not for a path, so there is nothing to check against
  // the roots.
  if (folder === 'none' || folder === 'user_default') return
  const check = isValidWorkingDirectory(folder)
  if (!check.valid) throw new Error(check.reason)
  const { trustedDirectories, defaults } = loadWorkspaceConfig(workspace.rootPath) ?? {}
  if (hasFullFileAccess(defaults?.filePermissionMode)) return
  // The roots are those of the asking session, with its own working directory, and not those of
  // the session to come.
  const trusted = normalizeTrustedDirectories(trustedDirectories)
  if (findContainingRoot(getEffectiveWriteRoots(workspace.rootPath, workingDirectory, trusted), folder)) return
  throw new Error(`The working directory ${folder} is outside the folders that this session may write.`)
}

/** An agent can't get more freedom than the user gave it by starting another one. */
function cappedMode(requested: PermissionMode | undefined, own: PermissionMode): PermissionMode {
  if (requested === undefined) return own
  // Keeps the modes up to the session's own. If that stands at index 1, indexes 0 and 1 are
  // allowed, and a request for index 2 gets the own mode instead of an error.
  const allowed = PERMISSION_MODE_ORDER.slice(0, PERMISSION_MODE_ORDER.indexOf(own) + 1)
  return allowed.includes(requested) ? requested : own
}
