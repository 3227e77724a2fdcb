/** Whether the server refused the credentials. Its status is often missing from the text. */
export const isRejection = (error: unknown): boolean =>
  error instanceof Error &&
  (/\b(401|403|unauthori[sz]ed)\b/i.test(error.message) ||
    ('code' in error && (error.code === 401 || error.code === 403)) ||
    isRejection(error.cause))

/**
 * Whether a message was turned away unread, because the server knows neither its session nor its token. An answer in
 * the protocol, whatever its code, comes from a server that has read the message: its tool must not run twice.
 */
export function refusesMessage(error: unknown): boolean {
  // By its name, since the library takes long to load.
  if (!(error instanceof Error) || error.name === 'McpError') return false
  const { message } = error
  if (message === 'Not connected') return true
  const status = 'code' in error ? error.code : Number(/^Error POSTing to endpoint \(HTTP (\d+)\)/.exec(message)?.[1])
  // By the protocol a lost session is a 404. The reference servers say 400.
  return status === 401 || status === 404 || (status === 400 && /session|initiali[sz]ed/i.test(message))
}
