export const SESSION_TTL_MS = 30 * 60_000

export interface GatewaySessionMapping {
  conversationKey: string
  sessionId: string
  lastActiveAt: number
}

/** Which session a chat conversation has. After a long silence it has none, and begins a new one. */
export class GatewaySessionStore {
  private readonly mappings = new Map<string, GatewaySessionMapping>()

  /** Counts as a use. */
  get(conversationKey: string): GatewaySessionMapping | undefined {
    const now = Date.now()
    for (const [key, { lastActiveAt }] of this.mappings) {
      if (now - lastActiveAt >= SESSION_TTL_MS) this.mappings.delete(key)
    }
    const mapping = this.mappings.get(conversationKey)
    if (mapping) mapping.lastActiveAt = now
    return mapping
  }

  set(mapping: GatewaySessionMapping): void {
    this.mappings.set(mapping.conversationKey, mapping)
  }

  delete(conversationKey: string): void {
    this.mappings.delete(conversationKey)
  }

  clear(): void {
    this.mappings.clear()
  }
}
