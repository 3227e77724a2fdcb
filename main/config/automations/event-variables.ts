import type { EventPayload } from './vocabulary'

/** What templates may refer to, by name. */
export type EventVariables = Readonly<Record<string, string>>

/** Variables that the user sets for webhooks, such as tokens. Nothing else of the environment reaches a template. */
const WEBHOOK_VARIABLE_PREFIX = 'DRELLIS_WH_'

/** `writeText` prepares the texts that people wrote: the session's name and the payload's own texts. */
export function buildBaseEventEnv(
  event: string,
  payload: EventPayload,
  writeText: (text: string) => string = text => text,
): Record<string, string> {
  const { sessionId, sessionName, workspaceId, timestamp, ...fields } = payload
  const variables: Record<string, string> = {
    DRELLIS_EVENT: event,
    DRELLIS_EVENT_DATA: JSON.stringify(payload),
  }
  if (sessionId) variables.DRELLIS_SESSION_ID = sessionId
  if (sessionName) variables.DRELLIS_SESSION_NAME = writeText(sessionName)
  if (workspaceId) variables.DRELLIS_WORKSPACE_ID = workspaceId
  if (sessionId || sessionName) {
    variables.DRELLIS_SESSION_METADATA = JSON.stringify({ id: sessionId || undefined, name: sessionName || undefined })
  }
  // The tick's time of day is one of its fields.
  if (event === 'SchedulerTick') variables.DRELLIS_LOCAL_DATE = localDate(timestamp)
  for (const [key, value] of Object.entries(fields)) {
    if (value === undefined || value === null) continue
    const name = `DRELLIS_${key.replace(/[A-Z]/g, letter => `_${letter}`).toUpperCase()}`
    variables[name] = typeof value === 'string' ? writeText(value) : String(value)
  }
  return variables
}

/** Agents put parts of their prompt into commands, so that texts from sessions arrive with their quotes escaped. */
export const buildPromptEnv = (event: string, payload: EventPayload): EventVariables =>
  buildBaseEventEnv(event, payload, sanitizeForShell)

/** Adds what the user has set for webhooks. Filled in when a request is sent, and never stored. */
export function withWebhookVariables(
  eventVariables: EventVariables,
  writeValue: (value: string) => string = value => value,
): EventVariables {
  const variables: Record<string, string> = { ...eventVariables }
  for (const [name, value] of Object.entries(process.env)) {
    if (name.startsWith(WEBHOOK_VARIABLE_PREFIX) && value !== undefined) variables[name] = writeValue(value)
  }
  return variables
}

/**
 * Replaces "${NAME}" and "$NAME" by the variable's value, or by nothing. An inserted value is never read again:
 * a session's name must not pull in a token.
 */
export const expandEnvVars = (
  text: string,
  variables: EventVariables,
  writeValue: (value: string) => string = value => value,
): string =>
  text.replace(/\$\{([^}]+)\}|\$([A-Za-z_][A-Za-z0-9_]*)/g, (_reference, braced?: string, bare?: string) => {
    const name = braced ?? bare ?? ''
    return Object.hasOwn(variables, name) ? writeValue(variables[name] ?? '') : ''
  })

export const sanitizeForShell = (text: string): string =>
  text
    .replace(/[\\`$"']/g, '\\$&')
    .replaceAll('\n', '\\n')
    .replaceAll('\r', '\\r')

/** The names that the prompt mentions with an "@", in lower case and each once. */
export function parsePromptReferences(prompt: string): { mentions: string[] } {
  const names = Array.from(prompt.matchAll(/(?<![^\s(])@([a-z][a-z0-9-]*)/gi), ([, name = '']) => name.toLowerCase())
  return { mentions: [...new Set(names)] }
}

const localDate = (time: number): string =>
  new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 10)
