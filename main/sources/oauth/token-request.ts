import { z } from 'zod'
import { cutText } from '../../../common/cut-text'

/** Turns wait for the renewal of a token, so a silent server must not hold a request for longer. */
export const REQUEST_TIMEOUT_MS = 30_000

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

/** The authorization server has ended the sign-in. Every other failure of a renewal may pass by itself. */
export class SignInEnded extends Error {}

const ENDS_SIGN_IN = [
  'invalid_grant',
  'invalid_client',
  // Slack
  'invalid_refresh_token',
  'token_revoked',
  'token_expired',
  // GitHub
  'bad_refresh_token',
]
const LONGEST_REASON = 200

const fieldsSchema = z.record(z.string(), z.unknown())
const refusalSchema = z.object({ error: z.string().min(1), error_description: z.string().optional().catch(undefined) })

/** The description is for people, the code for whoever looks it up. */
export const explainRefusal = (error: string, description?: string | null): string =>
  cutText(description ? `${description} (${error})` : error, LONGEST_REASON)

/** The fields of a token endpoint's answer. Fails with the reason of a refusal, which some send with status 200. */
export async function readTokenFields(failure: string, response: Response): Promise<Record<string, unknown>> {
  const text = await response.text()
  const fields = readFields(text)
  const { data: refusal } = refusalSchema.safeParse(fields)
  if (refusal) {
    const { error, error_description: description } = refusal
    const reason = `${failure}: ${explainRefusal(error, description)}`
    throw ENDS_SIGN_IN.includes(error) ? new SignInEnded(reason) : new Error(reason)
  }
  if (!response.ok) throw new Error(`${failure}: ${cutText(text, LONGEST_REASON)}`)
  return fields
}

/** Older servers answer with form fields, and some send JSON under the name of plain text. */
function readFields(text: string): Record<string, unknown> {
  try {
    return fieldsSchema.parse(JSON.parse(text))
  } catch {
    return Object.fromEntries(new URLSearchParams(text))
  }
}

// Some servers send the lifetime as text, with or without a unit.
const lifetimeSchema = z
  .union([z.number(), z.string()])
  .transform(seconds => Math.trunc(Number.parseFloat(String(seconds))))
  .pipe(z.number())
  .optional()
  .catch(undefined)

const tokenAnswerSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().nullish().catch(undefined),
  expires_in: lifetimeSchema,
  token_type: z.string().nullish().catch(undefined),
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
