import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '../../config/llm/llm-migrations'
import type { Service, SessionServices } from '../session-services'
import { reinitializeAuth } from '../settings/provider-auth'
import { InitGate } from './init-gate'

/** Brings the configuration up to date and the stored sessions into memory. */
export class SessionStartUp implements Service<'startUp'> {
  private readonly gate = new InitGate()

  constructor(private readonly services: Pick<SessionServices, 'registry'>) {}

  waitForInit(): Promise<void> {
    return this.gate.wait()
  }

  async initialize(): Promise<void> {
    try {
      migrateLegacyLlmConnectionsConfig()
      migrateOrphanedDefaultConnections()
      await migrateLegacyCredentials()
      // The keys of earlier connections are gone when this returns. The check behind it may ask the provider, which no
      // window has to wait for, and logs its own failures.
      reinitializeAuth().catch(() => {})
      this.services.registry.reloadSessions()
      this.gate.markReady()
    } catch (error) {
      this.gate.markFailed(error)
      throw error
    }
  }
}
