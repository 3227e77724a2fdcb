import { AuthRepository } from '../../apps/account/auth-repository'
import { SettingsRepository } from '../../apps/account/settings-repository'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { AppStorageLayout } from '../../store/storage-layout'

export type Repositories = ReturnType<typeof createRepositories>

export const createRepositories = (
  databaseRuntime: DatabaseRuntime,
  storage: AppStorageLayout,
  fileAssetService: FileAssetService,
) => ({
  settingsRepository: new SettingsRepository(databaseRuntime, storage),
  authRepository: new AuthRepository(databaseRuntime, fileAssetService),
})
