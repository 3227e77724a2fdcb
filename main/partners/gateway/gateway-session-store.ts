import { z } from 'zod'
import { sealText } from '../../config/credentials/sealed-text'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { keepWhatFits } from '../../store/keep-what-fits'

export const SESSION_TTL_MS = 30 * 60_000

const KEY_PREFIX = 'chat_conversation:'

const GatewaySessionMapping = z.object({
  conversationKey: z.string(),
  /** The partner's code. */
  agentId: z.string(),
  sessionId: z.string(),
  lastActiveAt: z.number(),
  /** Where the answer goes that the chat waits for. Sealed, since whoever knows it can speak for the robot. */
  owedTo: z.string().optional(),
})
export type GatewaySessionMapping = z.infer<typeof GatewaySessionMapping>

/**
 * Which session a chat conversation has. After a long silence it has none, and begins a new one; but not while it still
 * waits for an answer. Outlives the process, which may end in the middle of one.
 */
export class GatewaySessionStore {
  constructor(private readonly database: DatabaseRuntime) {}

  get(conversationKey: string): GatewaySessionMapping | undefined {
    const isLive = ({ owedTo, lastActiveAt }: GatewaySessionMapping) =>
      owedTo !== undefined || Date.now() - lastActiveAt < SESSION_TTL_MS
    const mappings = this.list()
    for (const mapping of mappings) if (!isLive(mapping)) this.delete(mapping.conversationKey)
    return mappings.find(mapping => mapping.conversationKey === conversationKey && isLive(mapping))
  }

  set(mapping: GatewaySessionMapping): void {
    this.database.transaction(connection =>
      connection
        .prepare('REPLACE INTO app_settings (key, value_json, updated_at) VALUES (?, ?, ?)')
        .run(KEY_PREFIX + mapping.conversationKey, JSON.stringify(mapping), Date.now()),
    )
  }

  /** The conversation waits for an answer, until `settle`. */
  owe(mapping: GatewaySessionMapping, webhook = ''): void {
    this.set({ ...mapping, lastActiveAt: Date.now(), owedTo: sealText(webhook) })
  }

  /** The answer counts as use: the person has half an hour to reply. */
  settle(sessionId: string): void {
    for (const { owedTo, ...mapping } of this.list()) {
      if (owedTo && mapping.sessionId === sessionId) this.set({ ...mapping, lastActiveAt: Date.now() })
    }
  }

  listOwed(): GatewaySessionMapping[] {
    return this.list().filter(({ owedTo }) => owedTo)
  }

  delete(conversationKey: string): void {
    this.database.transaction(connection =>
      connection.prepare('DELETE FROM app_settings WHERE key = ?').run(KEY_PREFIX + conversationKey),
    )
  }

  private list(): GatewaySessionMapping[] {
    const rows = this.database.read(connection =>
      connection
        .prepare<[string], string>('SELECT value_json FROM app_settings WHERE key GLOB ?')
        .pluck()
        .all(`${KEY_PREFIX}*`),
    )
    return rows.flatMap(row => keepWhatFits(GatewaySessionMapping, JSON.parse(row), 'chat conversation') ?? [])
  }
}
