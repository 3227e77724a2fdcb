/*
 * Fills in an audit event's id and timestamp where the input has none.
 */
import type { SecurityAuditEvent, SecurityAuditInput } from '../../../common/config/permissions'

/**
 * 0.5 is "0.i" in base 36 and gives "i00000".
 */
const randomCharacters = (): string => Math.random().toString(36).slice(2, 8).padEnd(6, '0')

export function createSecurityAuditEvent(input: SecurityAuditInput): SecurityAuditEvent {
  const now = Date.now()
  return { ...input, id: input.id ?? `sec-${now}-${randomCharacters()}`, timestamp: input.timestamp ?? now }
}
