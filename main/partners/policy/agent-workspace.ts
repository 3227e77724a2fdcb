/*
 * Finds or creates the session workspace of a partner and keeps it at the partner's current
 * folder. A lookup comes first; creation starts only when nothing matches or the known root is
 * another folder, and it tries to get Python ready beforehand. Parallel callers share the creation
 * under way.
 */
import type { Workspace } from '../../../common/config/stored-config'
import { normalizeWorkspaceRootKey } from '../../config/workspaces'
import { shortLogHash } from '../../logging/log-hash'
import { log } from '../../logging/product-log'
import type { AiSessionService } from '../facade/ai-session-service'
import type { BusinessWorkspaces } from '../profile/business-workspaces'
import type { PartnerPython } from './python-runtime'

/** The workspace in which the agent sessions of a partner run. It lies at the partner's own folder. */
export class PartnerAgentWorkspace {
  /** Creations under way, by partner. */
  private readonly pending = new Map<string, Promise<Workspace>>()

  constructor(
    private readonly sessions: Pick<AiSessionService, 'getWorkspaces' | 'createWorkspaceAtPath'>,
    private readonly workspaces: BusinessWorkspaces,
    private readonly python: Pick<PartnerPython, 'ensurePythonRuntime'>,
  ) {}

  findSessionWorkspace(wkpCode: string): Workspace | null {
    const folder = this.workspaces.getWorkspaceLocalPath(wkpCode)
    if (!folder) return null
    // Any one of id, name or root path makes a match, and the first in the list wins. The match
    // can thus have an outdated root, which is why ensureSessionWorkspace compares the folders
    // again.
    return (
      this.sessions
        .getWorkspaces()
        .find(({ id, name, rootPath }) => id === wkpCode || name === wkpCode || rootPath === folder) ?? null
    )
  }

  /** The workspace in which the partner's sessions run; made when it is missing or the partner's folder moved. */
  async ensureSessionWorkspace(wkpCode: string): Promise<Workspace> {
    const folder = this.workspaces.getWorkspaceLocalPath(wkpCode)
    if (!folder) throw new Error('工作空间缺少本地目录，无法创建 AI 会话工作区')
    const known = this.findSessionWorkspace(wkpCode)
    if (known && normalizeWorkspaceRootKey(known.rootPath) === normalizeWorkspaceRootKey(folder)) return known

    const pending = this.pending.get(wkpCode)
    if (pending) return pending
    // Nothing is awaited between the look into the map and the entry below, so two calls cannot
    // both start a creation. The entry goes away after a failure too, which lets a later call try
    // again.
    const creation = this.create(wkpCode, folder).finally(() => this.pending.delete(wkpCode))
    this.pending.set(wkpCode, creation)
    return creation
  }

  private async create(wkpCode: string, folder: string): Promise<Workspace> {
    const { status, error } = await this.python.ensurePythonRuntime(wkpCode)
    if (status === 'unavailable') {
      // Without Python the workspace is still created; only an error thrown by ensurePythonRuntime
      // stops it.
      log.warn('[workspace-session] workspace Python runtime unavailable', { folder: shortLogHash(folder), error })
    }
    const name = this.workspaces.getWorkspaceDetail(wkpCode)?.wkpName ?? wkpCode
    return this.sessions.createWorkspaceAtPath(name, folder, { workingDirectory: folder }, wkpCode)
  }
}
