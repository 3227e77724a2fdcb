import { defaultRuntimeToolScope } from '../../digital-humans/runtime/role-defaults'
import type { WorkspaceSessionService } from '../profile/workspace-session-service'
import type { SourceScopeGateway } from './source-scope-gateway'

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
    get: root => {
      const { runtime, enabledSourceSlugs } = partners.getRuntimePolicy(requirePartner(root))
      // The first change gives a partner without a role the default one, whose sources it must not wipe out.
      return runtime.source === 'runtime-bootstrap' ? defaultRuntimeToolScope().sources : enabledSourceSlugs
    },
    set: (root, slugs) => {
      partners.setEnabledSourceSlugs(requirePartner(root), slugs)
    },
  }
}
