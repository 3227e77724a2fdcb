import { fetchApi } from '../servers/api-fetch'

/** For addresses that a remote server has named. What the user typed decides where their redirects may lead. */
export const fetchSafely = (
  url: string,
  typedUrl: string,
  { method = 'GET', headers, body }: { method?: string; headers?: Record<string, string>; body?: string },
  timeoutMs: number,
): Promise<Response> =>
  fetchApi(new URL(url), {
    method,
    headers: new Headers(headers),
    body,
    signal: AbortSignal.timeout(timeoutMs),
    typedUrl,
  })
