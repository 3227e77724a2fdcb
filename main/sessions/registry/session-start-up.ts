import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '../../config/llm/llm-migrations'
import { sessionLog } from '../session-platform'
import { reinitializeAuth } from '../settings/provider-auth'
import { InitGate } from './init-gate'
import type { SessionRegistry } from './session-registry'
import type { UnreadTracker } from './unread-tracker'

/** Brings the configuration up to date and the stored sessions into memory. */
export class SessionStartUp {
  private readonly gate = new InitGate()

  constructor(
    private readonly registry: SessionRegistry,
    private readonly unread: UnreadTracker,
  ) {}

  /** Completes when all stored sessions are there. Fails with what made `initialize` fail. */
  waitForInit(): Promise<void> {
    return this.gate.wait()
  }

  /** Doesn't wait for the sessions when there are many. */
  async initialize(): Promise<void> {
    try {
      migrateLegacyLlmConnectionsConfig()
      migrateOrphanedDefaultConnections()
      await migrateLegacyCredentials()
      // The keys of earlier connections are gone when this returns. The check behind it may ask the provider, which no
      // window has to wait for, and logs its own failures.
      reinitializeAuth().catch(() => {})
      const loading = this.loadSessions()
      // Few sessions are there at once; the window doesn't wait for those of years.
      await Promise.race([loading, nextTurn()])
    } catch (error) {
      this.gate.markFailed(error)
      throw error
    }
  }

  private async loadSessions(): Promise<void> {
    try {
      await this.registry.loadSessions()
      this.gate.markReady()
      this.unread.emitUnreadSummaryChanged()
    } catch (error) {
      sessionLog.error('Failed to read the stored sessions:', error)
      this.gate.markFailed(error)
      throw error
    }
  }
}
