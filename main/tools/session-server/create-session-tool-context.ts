import { join } from 'node:path'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { getSessionPath } from '../../config/sessions/session-folders'
import { buildManagedExecutionEnvOverrides } from '../../environments/managed-environments'
import { getSessionScopedToolCallbacks } from './session-tool-callbacks'
import type { SessionToolContext } from './session-tool-context'

interface ToolSession {
  sessionId: string
  workspaceRootPath: string
  workspaceId: string
  /** What the session's agent has on top of this process's environment. */
  environment: Readonly<Record<string, string>>
  /** The packages of its skills. */
  skillFolders: readonly string[]
}

export function createSessionToolContext(session: ToolSession): SessionToolContext {
  const { sessionId, workspaceRootPath, workspaceId, environment, skillFolders } = session
  const folders = resolveAgentSessionFolders({ workspaceId, sessionId })
  const baseEnv = { ...process.env, ...environment }
  return {
    sessionId,
    workspacePath: workspaceRootPath,
    workspaceId,
    runtimeEnv: {
      ...process.env,
      ...buildManagedExecutionEnvOverrides({ workspaceRootPath, baseEnv, createIfMissing: false }),
      ...environment,
    },
    skillsPath: environment.KORVANE_RUNTIME_SKILLS_DIR || join(workspaceRootPath, 'skills'),
    skillFolders,
    sessionPath: getSessionPath(workspaceRootPath, sessionId),
    workspaceInputsPath: folders.inputsFolderPath,
    workspaceDataPath: folders.dataFolderPath,
    workspaceOutputsPath: folders.outputsFolderPath,
    workspaceUploadsPath: folders.uploadsFolderPath,
    get callbacks() {
      return getSessionScopedToolCallbacks(sessionId) ?? {}
    },
  }
}
