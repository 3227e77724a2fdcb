import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG } from '../../../common/digital-humans/tool-scope'
import type { WorkspaceSessionProfile } from '../../../common/partners/profile'
import { findRuntimeTemplateInstall } from '../../digital-humans/template-install'
import type { RoleScopes } from '../policy/role-scopes'
import type { BusinessWorkspaces } from '../profile/business-workspaces'
import type { WorkspaceSessionStorage } from '../profile/workspace-session-storage'

export interface KnowledgePartner {
  wkpCode: string
  workspaceId: string
  /** The content folder, which holds the knowledge base. */
  root: string
}

/** What the knowledge needs to know of the partners. */
export class KnowledgePartners {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: Pick<BusinessWorkspaces, 'getWorkspaceLocalPath'>,
    private readonly scopes: Pick<RoleScopes, 'addEnabledSource'>,
  ) {}

  /** Fails for a partner that is gone. */
  find(wkpCode: string): KnowledgePartner {
    const { storage } = this
    return { wkpCode, workspaceId: storage.resolveWorkspace(wkpCode).id, root: storage.getWorkspaceDir(wkpCode) }
  }

  profileOf(wkpCode: string): WorkspaceSessionProfile {
    return this.storage.get(wkpCode)
  }

  /** A role from a package may name no sources, and its agent then has no tool to search with. The default role has. */
  admitKnowledgeSource(wkpCode: string): void {
    const folder = this.workspaces.getWorkspaceLocalPath(wkpCode)
    const install = folder && findRuntimeTemplateInstall(folder)
    if (!install || install.policy.roleProfile?.toolScope?.sources?.includes(DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG))
      return
    this.scopes.addEnabledSource(wkpCode, DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG)
  }
}
