/*
 * Signs a user in to Slack and renews the tokens later. startSlackOAuth hands runProviderFlow the
 * steps peculiar to Slack: the relayed redirect address, the authorization address and the
 * exchange of the code. That exchange and refreshSlackToken both go through askSlack, which
 * authenticates the client and turns a refusal into an error. The client id and secret are read
 * once, when the module loads, so the environment has to be complete by then.
 */
import { z } from 'zod'
import type { SlackService } from '../../../common/sources/source-types'
import { environmentWithSecrets } from '../../../platform/own-secrets'
import { SLACK_ENDPOINTS } from '../../config/endpoints'
import { type OAuthSessionContext, withQuery } from './oauth-basics'
import { type ProviderOAuthResult, runProviderFlow } from './provider-flow'
import { type ProviderTokens, postForm, readProviderTokens, readTokenFields } from './token-request'

const { SLACK_OAUTH_CLIENT_ID = '', SLACK_OAUTH_CLIENT_SECRET = '' } = environmentWithSecrets()

const SLACK_SERVICE_SCOPES: Record<SlackService, readonly string[]> = {
  messaging: ['chat:write'],
  channels: ['channels:read', 'channels:history', 'groups:read', 'groups:history'],
  users: ['users:read', 'users:read.email'],
  files: ['files:read', 'files:write'],
  full: [
    'chat:write',
    'channels:read',
    'channels:history',
    'groups:read',
    'groups:history',
    'users:read',
    'users:read.email',
    'files:read',
    'files:write',
    'reactions:read',
    'reactions:write',
    'im:read',
    'im:history',
    'im:write',
    'mpim:read',
    'mpim:history',
    'search:read',
  ],
}

export interface SlackOAuthOptions {
  service?: SlackService
  userScopes?: readonly string[]
  sessionContext?: OAuthSessionContext
}

interface SlackIdentity {
  teamId: string
  teamName: string
  userId: string
}

/**
 * authed_user is loose because it also carries the token fields, which a plain object schema would
 * strip before readProviderTokens sees them. An id or name of the wrong type becomes an empty text
 * instead of failing the sign-in.
 */
const exchangeSchema = z.object({
  authed_user: z.looseObject({ id: z.string().catch('') }).optional(),
  team: z.object({ id: z.string().catch(''), name: z.string().catch('') }).nullish(),
})

export async function startSlackOAuth(options: SlackOAuthOptions): Promise<ProviderOAuthResult<SlackIdentity>> {
  if (!SLACK_OAUTH_CLIENT_ID || !SLACK_OAUTH_CLIENT_SECRET) {
    const error =
      'Slack OAuth not configured. Set SLACK_OAUTH_CLIENT_ID and SLACK_OAUTH_CLIENT_SECRET environment variables.'
    return { success: false, error }
  }
  return runProviderFlow({
    provider: 'Slack',
    sessionContext: options.sessionContext,
    // Slack accepts no loopback address, so a relay brings the browser on to this machine's port.
    redirectUri: serverUrl => withQuery(SLACK_ENDPOINTS.relayCallback, { port: new URL(serverUrl).port }),
    authorizationUrl: (redirectUri, state) =>
      withQuery(SLACK_ENDPOINTS.authorization, {
        client_id: SLACK_OAUTH_CLIENT_ID,
        redirect_uri: redirectUri,
        state,
        user_scope: getSlackScopes(options).join(','),
      }),
    async exchangeCode(code, redirectUri) {
      const fields = { code, redirect_uri: redirectUri }
      const answer = await askSlack('Slack token exchange failed', SLACK_OAUTH_CLIENT_ID, fields)
      const { authed_user: user, team } = exchangeSchema.parse(answer)
      const missing = 'No user access token received. Make sure user_scope is set in the OAuth request.'
      // The user's token sits inside authed_user, not at the top level; without one this throws
      // with the text above.
      return {
        ...readProviderTokens(user, missing),
        teamId: team?.id ?? '',
        teamName: team?.name ?? '',
        userId: user?.id ?? '',
      }
    },
  })
}

export async function refreshSlackToken(refreshToken: string, clientId?: string): Promise<ProviderTokens> {
  const fields = { grant_type: 'refresh_token', refresh_token: refreshToken }
  // Here the tokens are read from the top level of the answer. An empty clientId falls back like a
  // missing one, hence || and not ??.
  return readProviderTokens(await askSlack('Failed to refresh Slack token', clientId || SLACK_OAUTH_CLIENT_ID, fields))
}

async function askSlack(failure: string, clientId: string, fields: Record<string, string>): Promise<unknown> {
  // HTTP Basic authentication: id and secret travel in the header, so the form fields hold
  // neither.
  const client = Buffer.from(`${clientId}:${SLACK_OAUTH_CLIENT_SECRET}`).toString('base64')
  const response = await postForm(SLACK_ENDPOINTS.token, fields, { Authorization: `Basic ${client}` })
  return readTokenFields(failure, response)
}

function getSlackScopes({ service, userScopes }: SlackOAuthOptions): readonly string[] {
  // Scopes of the caller's own replace those of the service instead of adding to them; an empty
  // list counts as none.
  if (userScopes?.length) return userScopes
  return (service && SLACK_SERVICE_SCOPES[service]) ?? SLACK_SERVICE_SCOPES.full
}
