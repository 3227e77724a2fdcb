/**
 * What waits for the user's answer in each conversation, oldest first. Every change makes a new list, also one that ends
 * as empty as it was, so that a slow answer can tell whether it is still true.
 */
export type PendingRequests<Request extends { requestId: string }> = Readonly<Record<string, readonly Request[]>>

/** Adds it behind the others, or renews it in its place. */
export function setPendingRequestForSession<Request extends { requestId: string }>(
  pending: PendingRequests<Request>,
  sessionId: string,
  request: Request,
): PendingRequests<Request> {
  const requests = pending[sessionId] ?? []
  const place = requests.findIndex(({ requestId }) => requestId === request.requestId)
  return { ...pending, [sessionId]: place < 0 ? [...requests, request] : requests.with(place, request) }
}

/** Removes one request, or all of the conversation. */
export const removePendingRequestsForSession = <Request extends { requestId: string }>(
  pending: PendingRequests<Request>,
  sessionId: string,
  answeredId?: string,
): PendingRequests<Request> => ({
  ...pending,
  [sessionId]: (pending[sessionId] ?? []).filter(({ requestId }) => answeredId && requestId !== answeredId),
})

/** The one that the user is asked first, for each conversation that has any. */
export const oldestRequests = <Request extends { requestId: string }>(
  pending: PendingRequests<Request>,
): Readonly<Record<string, Request>> =>
  Object.fromEntries(
    Object.entries(pending).flatMap(([sessionId, [oldest]]) => (oldest ? [[sessionId, oldest] as const] : [])),
  )
