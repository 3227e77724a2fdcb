import { viewerUrl } from '../../config/endpoints'

/** The id is that of a published transcript; a new one has none yet. */
export function requestViewer(
  method: 'POST' | 'PUT' | 'DELETE',
  { sharedId, body, timeout }: { sharedId?: string; body?: unknown; timeout?: number },
): Promise<Response> {
  const base = viewerUrl()
  if (!base) throw new Error('No address of a session viewer is set')
  return fetch(`${base}/s/api${sharedId ? `/${encodeURIComponent(sharedId)}` : ''}`, {
    method,
    ...(body !== undefined && { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }),
    ...(timeout && { signal: AbortSignal.timeout(timeout) }),
  })
}
