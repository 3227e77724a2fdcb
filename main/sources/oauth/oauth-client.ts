import { z } from 'zod'
import type { StoredCredential } from '../../config/credentials/credential-id'
import type { OAuthServerMetadata } from './discovery'
import { readTokenFields } from './token-request'

/** The program as an authorization server knows it. A public client has no secret. */
export interface OAuthClient extends Pick<StoredCredential, 'clientSecret' | 'clientAuth'> {
  clientId: string
}

const SECRET_METHODS = ['client_secret_basic', 'client_secret_post'] as const

const registrationSchema = z.object({
  client_id: z.string().min(1),
  client_secret: z.string().min(1).optional().catch(undefined),
  token_endpoint_auth_method: z.string().optional().catch(undefined),
})

/** What the program tells of itself when it registers (RFC 7591): a public client, where the server allows one. */
export function clientMetadata(name: string, redirectUri: string, server: OAuthServerMetadata): object {
  const { token_endpoint_auth_methods_supported: methods = ['none'], scope } = server
  return {
    client_name: name,
    redirect_uris: [redirectUri],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: methods.includes('none') ? 'none' : (secretMethod(methods) ?? 'none'),
    ...(scope && { scope }),
  }
}

/** Some servers issue a secret unasked, and want it with each request from then on. */
export async function readClient(answer: Response, server: OAuthServerMetadata): Promise<OAuthClient> {
  const { data } = registrationSchema.safeParse(await readTokenFields('Failed to register OAuth client', answer))
  if (!data) throw new Error('Failed to register OAuth client: the answer has no client_id')
  const { client_id: clientId, client_secret: clientSecret, token_endpoint_auth_method: method } = data
  if (!clientSecret || method === 'none') return { clientId }
  const clientAuth = secretMethod(method ? [method] : server.token_endpoint_auth_methods_supported)
  return { clientId, clientSecret, clientAuth: clientAuth ?? 'client_secret_basic' }
}

const secretMethod = (methods: readonly string[] = []) => SECRET_METHODS.find(known => methods.includes(known))

/** A request to the token endpoint with what the client signs in with (RFC 6749, 2.3.1). */
export function signRequest(
  { clientId, clientSecret, clientAuth }: OAuthClient,
  fields: Record<string, string>,
): { fields: Record<string, string>; headers: Record<string, string> } {
  if (!clientSecret) return { fields: { ...fields, client_id: clientId }, headers: {} }
  if (clientAuth === 'client_secret_post') {
    return { fields: { ...fields, client_id: clientId, client_secret: clientSecret }, headers: {} }
  }
  const pair = [clientId, clientSecret].map(part => new URLSearchParams({ part }).toString().slice('part='.length))
  return { fields, headers: { Authorization: `Basic ${Buffer.from(pair.join(':')).toString('base64')}` } }
}
