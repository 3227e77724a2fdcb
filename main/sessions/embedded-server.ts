import { setImageProcessor } from '../desktop/images'
import { createElectronPlatform } from '../desktop/platform-adapter'
import { createSessionEventBridge } from '../desktop/session-event-bridge'
import { log } from '../logging/product-log'
import { createSessionServices, type SessionServiceClasses } from './create-session-services'
import { SessionManager } from './session-manager'
import { setSessionPlatform } from './session-platform'

/** The agent sessions of this process, ready for use. */
export class EmbeddedServer {
  private constructor(readonly sessionManager: SessionManager) {}

  /** Completes when the stored sessions are known. */
  static async create(serviceClasses: SessionServiceClasses): Promise<EmbeddedServer> {
    const platform = createElectronPlatform()
    setSessionPlatform(platform)
    setImageProcessor(platform.imageProcessor)
    const sessionManager = new SessionManager(createSessionServices(serviceClasses))
    sessionManager.setEventSink(createSessionEventBridge())
    await sessionManager.initialize()
    log.info('[EmbeddedServer] SessionManager initialized')
    return new EmbeddedServer(sessionManager)
  }
}
