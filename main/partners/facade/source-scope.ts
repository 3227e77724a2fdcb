import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import type { SourceScopeGateway } from './ai-session-modules'

/** The sources that the role of a folder's partner may use. */
export function createSourceScopeGateway(
  findPartnerCode: (workspaceRootPath: string) => string | null | undefined,
  partners: Pick<WorkspaceSessionService, 'getRuntimePolicy' | 'setEnabledSourceSlugs'>,
): SourceScopeGateway {
  const requirePartner = (workspaceRootPath: string): string => {
    const code = findPartnerCode(workspaceRootPath)
    if (!code) throw new Error('数字伙伴工作空间不存在')
    return code
  }
  return {
    get: root => partners.getRuntimePolicy(requirePartner(root)).enabledSourceSlugs,
    set: (root, slugs) => {
      partners.setEnabledSourceSlugs(requirePartner(root), slugs)
    },
  }
}
