import type { AgentBackend } from '../../agent/backend/backend-types'
import type { CoreBackendConfig } from '../../agent/creation/backend-config'
import { createBackendFromConnection } from '../../agent/creation/backend-factory'
import type { ManagedSession } from '../records/managed-session'

/**
 * Gives the work an agent beside the session's own, with the session's connection, and ends it afterwards. Its id has
 * to be another one than the session's, because an ending agent takes along what is registered under its id.
 */
export async function withHeadlessAgent<Result>(
  { workspace, model }: ManagedSession,
  llmConnection: string,
  id: string,
  work: (agent: AgentBackend) => Promise<Result>,
  config: Partial<CoreBackendConfig> = {},
): Promise<Result> {
  const now = Date.now()
  const agent = createBackendFromConnection(llmConnection, {
    workspace,
    model,
    isHeadless: true,
    session: { id, workspaceRootPath: workspace.rootPath, llmConnection, createdAt: now, lastUsedAt: now },
    ...config,
  })
  try {
    await agent.postInit()
    return await work(agent)
  } finally {
    agent.dispose()
  }
}
