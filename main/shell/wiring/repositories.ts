/*
 * Creates the repositories over one shared database runtime and ties those with personal data to
 * whoever is the current principal.
 */
import { resolveLocalPrincipalId } from '../../../common/apps/account'
import { AuthRepository } from '../../account/auth-repository'
import { SettingsRepository } from '../../account/settings-repository'
import { OwedResults } from '../../apps/bridge/owed-results'
import { RunLogRepository } from '../../apps/run-logs/run-log-repository'
import { AppRunParamsRepository } from '../../apps/schemas/app-run-params'
import { AppSchemaRepository } from '../../apps/schemas/app-schema-repository'
import { WorkspaceCacheRepository } from '../../apps/workspaces/workspace-cache-repository'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { AppStorageLayout } from '../../store/storage-layout'
import { ScheduledTaskRepository } from '../../workflows/schedules/scheduled-task-repository'

/**
 * Derived from the factory, so a repository added to the returned object is known to the other
 * wiring without a second list to maintain.
 */
export type Repositories = ReturnType<typeof createRepositories>

export function createRepositories(
  databaseRuntime: DatabaseRuntime,
  storage: AppStorageLayout,
  fileAssetService: FileAssetService,
) {
  // Has to exist before the others, because the principal below is read from its stored profile.
  const authRepository = new AuthRepository(databaseRuntime, fileAssetService)
  // A function and not a value: the three repositories that receive it can ask again at each
  // access. After a change of account they see the new principal's rows without being rebuilt,
  // whereas a fixed id would keep them on the old one.
  const principalId = () => resolveLocalPrincipalId(authRepository.getUserProfile())
  return {
    authRepository,
    settingsRepository: new SettingsRepository(databaseRuntime, storage),
    workspaceCache: new WorkspaceCacheRepository(databaseRuntime, storage.artifactsRootDir, principalId),
    appSchemaRepository: new AppSchemaRepository(databaseRuntime),
    appRunParamsRepository: new AppRunParamsRepository(databaseRuntime),
    runLogRepository: new RunLogRepository(databaseRuntime, principalId),
    owedResults: new OwedResults(databaseRuntime),
    scheduledTaskRepository: new ScheduledTaskRepository(databaseRuntime, principalId),
  }
}
