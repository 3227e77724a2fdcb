import type { SessionRegistry } from '../registry/session-registry'
import type { BrowserPaneManager } from './browser-pane-manager'

/** Browsers inside the window, for agents. What needs them is passed over as long as nobody has installed any. */
export class BrowserPanes {
  private manager: BrowserPaneManager | undefined

  constructor(private readonly registry: SessionRegistry) {}

  setBrowserPaneManager(manager: BrowserPaneManager): void {
    this.manager = manager
    manager.setSessionPathResolver(sessionId => this.registry.getSessionPath(sessionId))
  }

  getBrowserPaneManager(): BrowserPaneManager | undefined {
    return this.manager
  }
}
