import { randomUUID } from 'node:crypto'
import type { CliConnectorId } from '../../../common/partners/cli-connector'
import { log } from '../../logging/product-log'

/** Ties together the log lines of one authorisation or preparation. */
export interface ConnectorTrace {
  id: string
  connectorId: CliConnectorId
  startedAt: number
}

export const createConnectorTrace = (connectorId: CliConnectorId): ConnectorTrace => ({
  id: randomUUID().slice(0, 8),
  connectorId,
  startedAt: Date.now(),
})

/** A step without a trace, such as the check before each turn, leaves no line. */
export function logConnectorStage(trace: ConnectorTrace | undefined, stage: string, details: object = {}): void {
  if (!trace) return
  const { id: traceId, connectorId, startedAt } = trace
  const line = { traceId, connectorId, stage, elapsedMs: Date.now() - startedAt, ...details }
  log[stage.endsWith('-failed') ? 'error' : 'info']('[cli-connector:trace]', line)
}
