import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { OutboxDispatcher } from '../../store/outbox-dispatcher'
import type { Infrastructure } from './infrastructure'

/** Everything that lives as long as the process. Start-up builds it once and hands it to whoever needs a service. */
export interface AppBootstrapContext extends Infrastructure {
  databaseRuntime: DatabaseRuntime
  fileAssetService: FileAssetService
  outboxDispatcher: OutboxDispatcher
}
