import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'

/** The partners' workspaces and apps as the account has them. */
export type BusinessWorkspaces = Pick<
  WorkspaceBridgeService,
  'listWorkspaces' | 'hasWorkspace' | 'getWorkspaceDetail' | 'getWorkspaceLocalPath'
>

/** The folder in which the partner's agent works. */
export function requirePartnerFolder(workspaces: BusinessWorkspaces, wkpCode: string): string {
  const folder = workspaces.getWorkspaceLocalPath(wkpCode)
  if (!folder) throw new Error('职业工作区缺少本地目录，无法使用本地知识库')
  return folder
}
