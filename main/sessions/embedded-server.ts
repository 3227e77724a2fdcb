import { setImageProcessor } from '../desktop/images'
import { createElectronPlatform } from '../desktop/platform-adapter'
import { createSessionEventBridge } from '../desktop/session-event-bridge'
import { log } from '../logging/product-log'
import { SessionManager } from './session-manager'
import { setSessionPlatform } from './session-platform'

/** The agent sessions of this process, ready for use. */
export class EmbeddedServer {
  private constructor(readonly sessionManager: SessionManager) {}

  /** Completes when the stored sessions are known. */
  static async create(sessionManager = new SessionManager()): Promise<EmbeddedServer> {
    const platform = createElectronPlatform()
    setSessionPlatform(platform)
    setImageProcessor(platform.imageProcessor)
    sessionManager.publisher.setEventSink(createSessionEventBridge())
    await sessionManager.startUp.initialize()
    log.info('[EmbeddedServer] SessionManager initialized')
    return new EmbeddedServer(sessionManager)
  }
}
