import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import type { WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'

/** The partner that a tool works for: the conversation's own, or else the only one that there is. */
export function partnerOfCall(
  bridge: Pick<WorkspaceBridgeService, 'listWorkspaces'>,
  { businessWorkspaceCode }: WorkspaceToolContext,
  refusal: string,
): string {
  const own = businessWorkspaceCode?.trim()
  if (own) return own
  const [only, another] = bridge.listWorkspaces()
  if (!only || another) throw new Error(refusal)
  return only.wkpCode
}
