import type { DigitalHumanRuntimeService } from '../../digital-humans/runtime/digital-human-runtime-service'
import type { SessionManager } from '../../sessions/session-manager'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { OutboxDispatcher } from '../../store/outbox-dispatcher'
import type { Infrastructure } from './infrastructure'
import type { Services } from './services'

/** Everything that lives as long as the process. Start-up builds it once and hands it to whoever needs a service. */
export interface AppBootstrapContext extends Infrastructure, Services {
  databaseRuntime: DatabaseRuntime
  fileAssetService: FileAssetService
  outboxDispatcher: OutboxDispatcher

  // These come one after the other, while the program can already be asked to quit.
  sessionManager?: SessionManager
  digitalHumanRuntimeService?: DigitalHumanRuntimeService
}
