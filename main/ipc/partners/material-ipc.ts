/*
 * Gives pages the material library of a workspace. Plain requests go straight through, while the
 * two that bring in files from the disk do work first. One checks a path that the page sent, the
 * other lets the user pick files or a folder in a dialog.
 */
import { partnerMaterials } from '../../../common/ipc/channels/partners'
import { desktopShell, type OpenDialogOptions } from '../../../platform/desktop-shell/main'
import { validateFilePath } from '../../config/files/path-access'
import { handleFamily } from '../../desktop/handle-family'
import { TYPE_EXTENSIONS } from '../../partners/materials/material-files'
import type { WorkspaceSessionService } from '../../partners/profile/workspace-session-service'
import { getExplicitFileSelectionAllowedDirs } from '../files/selection-grants'

/**
 * Flattens the extension lists of all material types into one filter, so the user sees every kind
 * of material at once without choosing a type.
 */
const MATERIAL_FILTERS = [
  { name: '素材文件', extensions: TYPE_EXTENSIONS.flatMap(([, extensions]) => extensions) },
  { name: '所有文件', extensions: ['*'] },
]

export function registerMaterialIpc({ materials }: Pick<WorkspaceSessionService, 'materials'>): void {
  handleFamily(partnerMaterials, {
    getMaterialLibraryState: (_, wkpCode) => materials.getMaterialLibraryState(wkpCode),
    listMaterials: (_, wkpCode, query) => materials.listMaterials(wkpCode, query),
    getMaterial: (_, wkpCode, materialId) => materials.getMaterial(wkpCode, materialId),
    addMaterialFromArtifact: (_, wkpCode, id, details) => materials.addMaterialFromArtifact(wkpCode, id, details),
    deleteMaterial: (_, wkpCode, materialId) => materials.deleteMaterial(wkpCode, materialId),

    // Pages can read the copy. So the file may lie anywhere, but must be no key and none of our stored secrets.
    async addMaterialFromPath(_context, wkpCode, input) {
      // The folders allowed for this selection must be known before the path is checked against
      // them. If either step throws, nothing is added.
      const ownFolders = await getExplicitFileSelectionAllowedDirs(input.sourcePath)
      const sourcePath = await validateFilePath(input.sourcePath, ownFolders)
      // The checked path comes after the spread, so it replaces the one that the page sent.
      return materials.addMaterialFromPath(wkpCode, { ...input, sourcePath })
    },

    async importMaterialFiles({ page }, wkpCode, options) {
      const { selectionMode, title, filters = MATERIAL_FILTERS, source, usage, tags } = options ?? {}
      // Only 'folder' asks for a folder, and filters do not apply there. Any other mode, or none,
      // asks for one or more files.
      const question: OpenDialogOptions =
        selectionMode === 'folder'
          ? { title: title ?? '添加素材文件夹', pick: 'folder' }
          : { title: title ?? '添加本地素材', pick: 'files', several: true, filters }
      const { dialogs, windows } = desktopShell()
      const paths = await dialogs.open(windows.of(page), question)
      if (!paths?.length) return { imported: [], failed: [] }
      return materials.importMaterialFiles(wkpCode, paths, { source, usage, tags })
    },
  })
}
