/*
 * Joins the partners' material library to the workspace content in one direction and to the
 * agent's workspace tools in the other. Both ways go through a workspace code.
 */
import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import type { WorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import type { WorkspaceToolCallbacks } from '../../tools/workspace-server/workspace-tool-callbacks'
import { requireWorkspaceCode } from './workspace-code'

/** Lets a partner's deliveries into its material library. */
export function connectMaterialsToContent(
  partners: WorkspaceSessionService,
  content: WorkspaceContentSessionService,
): void {
  // The code is turned into a workspace locator at each call. artifactId comes after the spread,
  // so the id asked for is the one returned.
  partners.setWorkspaceContentArtifactResolver((wkpCode, artifactId) => ({
    ...content.findContentFile(content.resolveWorkspaceLocator(wkpCode), { kind: 'delivery', artifactId }),
    artifactId,
  }))
}

export const createMaterialToolCallbacks = (
  folders: Parameters<typeof requireWorkspaceCode>[0],
  partners: Pick<WorkspaceSessionService, 'listMaterials' | 'getMaterial'>,
) =>
  ({
    // The workspace comes from the tool's context and not from the agent's query, so a search
    // stays within the session's own workspace.
    materialSearch: (context, query) => partners.listMaterials(requireWorkspaceCode(folders, context), query),
    materialGet: (context, { materialId }) => partners.getMaterial(requireWorkspaceCode(folders, context), materialId),
  }) satisfies WorkspaceToolCallbacks
