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
      await reinitializeAuth()
      this.services.registry.reloadSessions()
      this.gate.markReady()
    } catch (error) {
      this.gate.markFailed(error)
      throw error
    }
  }
}
