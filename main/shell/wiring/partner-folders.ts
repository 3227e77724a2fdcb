import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { log } from '../../logging/product-log'
import { AppStorageInitializer, getAppStorageLayout } from '../../store/storage-layout'

/** The user may have tidied a partner's folder away while the program was closed. */
export function ensurePartnerFolders(partners: WorkspaceBridgeService): void {
  const storage = new AppStorageInitializer(getAppStorageLayout())
  for (const { wkpCode, folder } of partners.listWorkspaceFolders()) {
    try {
      if (folder) storage.ensureWorkspaceRoot(folder)
    } catch (error) {
      // The other partners can work all the same.
      log.error(`[bootstrap] no folder for partner ${wkpCode}:`, error)
    }
  }
}
