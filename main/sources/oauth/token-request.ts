import { z } from 'zod'

/** Turns wait for the renewal of a token, so a silent server must not hold a request for longer. */
const REQUEST_TIMEOUT_MS = 30_000

export interface TokenAnswer {
  accessToken: string
  /** Absent when the server sent no new one. */
  refreshToken?: string
  /** Seconds. */
  expiresIn?: number
  tokenType?: string
}

export interface ProviderTokens {
  accessToken: string
  refreshToken?: string
  /** Absent when the provider names no lifetime. */
  expiresAt?: number
}

export const fetchInTime = (url: string, init?: RequestInit): Promise<Response> =>
  fetch(url, { ...init, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) })

export const postForm = (
  url: string,
  fields: Record<string, string>,
  headers?: Record<string, string>,
): Promise<Response> =>
  fetchInTime(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', ...headers },
    body: new URLSearchParams(fields).toString(),
  })

// Some servers send the lifetime as text.
const lifetimeSchema = z
  .union([z.number(), z.string()])
  .transform(seconds => Number.parseInt(String(seconds), 10))
  .pipe(z.number())
  .optional()
  .catch(undefined)

const tokenAnswerSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().nullish(),
  expires_in: lifetimeSchema,
  token_type: z.string().nullish(),
})

export function readTokenAnswer(answer: unknown, failure = 'Token response missing access_token'): TokenAnswer {
  const { data } = tokenAnswerSchema.safeParse(answer)
  if (!data) throw new Error(failure)
  return {
    accessToken: data.access_token,
    refreshToken: data.refresh_token || undefined,
    expiresIn: data.expires_in,
    tokenType: data.token_type || undefined,
  }
}

export function readProviderTokens(answer: unknown, failure?: string): ProviderTokens {
  const { accessToken, refreshToken, expiresIn } = readTokenAnswer(answer, failure)
  return { accessToken, refreshToken, expiresAt: expiresIn ? Date.now() + expiresIn * 1000 : undefined }
}
