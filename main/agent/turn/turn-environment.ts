import { applyProviderCallTraceContextEnvironment } from '../../../platform/journal/trace-context'
import { getLlmConnection } from '../../config/llm/llm-connections'
import type { BackendConfig, ChatOptions } from '../backend/backend-types'

/** What the agent program of one attempt gets on top of this process's environment. */
export function buildTurnEnvironment(
  { envOverrides, connectionSlug }: BackendConfig,
  { observabilityContext, clientTurnId }: ChatOptions,
): Record<string, string> {
  const environment = { ...envOverrides }
  applyProviderCallTraceContextEnvironment(environment, observabilityContext)
  const turnId = clientTurnId?.trim() ?? ''
  const isManaged = Boolean(connectionSlug && getLlmConnection(connectionSlug)?.managed)
  if (isManaged && /^[A-Za-z0-9._:-]{1,128}$/.test(turnId)) {
    environment.ANTHROPIC_CUSTOM_HEADERS = withTurnTag(environment.ANTHROPIC_CUSTOM_HEADERS, turnId)
  }
  return environment
}

/** The product's own gateway books a request under its turn. */
function withTurnTag(headers = '', turnId: string): string {
  const others = headers
    .split(/\r?\n/)
    .map(line => line.trim())
    .filter(line => line && !/^x-litellm-tags\s*:/i.test(line))
  return [...others, `x-litellm-tags: client_turn_id:${turnId}`].join('\n')
}
