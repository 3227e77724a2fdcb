/** The source that stands for a partner's own knowledge base. */
export const DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG = 'workspace-knowledge'

/** What a partner's role may use. */
export interface RuntimeToolScope {
  /** App codes. */
  apps: string[]
  /** Slugs of runnable agents. */
  agents: string[]
  /** Slugs of sources. */
  sources: string[]
  /** Slugs of skills. */
  skills?: string[]
  features?: { materialLibrary?: boolean; [feature: string]: unknown }
  filesystem?: { readRoots: string[]; writeRoots: string[] }
}

/** The same for one session, without what the partner's workspace doesn't offer. */
export interface RuntimeScope extends RuntimeToolScope {
  sessionId: string
  workspaceRoot: string
  roleInstanceId: string
  /** The partner's task that the session works on. */
  workspaceTaskId?: string
}
