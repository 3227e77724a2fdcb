/*
 * Chooses the sign-in flow for a source from its type, provider and kind of authentication, runs
 * it in the browser, and brings the outcome into one shape. On success that is a credential ready
 * to be stored, with the names to show. Nothing is stored here. The credential has to hold
 * whatever the later renewal asks for, which differs by provider.
 */
import type { ApiSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import type { StoredCredential } from '../../config/credentials/credential-id'
import { startGoogleOAuth } from '../oauth/google-oauth'
import { DrellisOAuth } from '../oauth/mcp-oauth'
import { startMicrosoftOAuth } from '../oauth/microsoft-oauth'
import type { OAuthCallbacks, OAuthSessionContext } from '../oauth/oauth-basics'
import {
  inferGoogleServiceFromUrl,
  inferMicrosoftServiceFromUrl,
  inferSlackServiceFromUrl,
} from '../oauth/service-inference'
import { startSlackOAuth } from '../oauth/slack-oauth'

export type BrowserAuthorization =
  /** `name` is what the service is called in status texts, `account` who signed in. */
  { success: true; credential: StoredCredential; name?: string; account?: string } | { success: false; error: string }

interface Request {
  source: LoadedSource
  callbacks: OAuthCallbacks
  sessionContext?: OAuthSessionContext
}

/** Has the user sign in to the source in the browser. The source brings its private configuration along. */
export async function authorizeInBrowser(request: Request): Promise<BrowserAuthorization> {
  const { type, provider, slug, api, mcp } = request.source.config
  // The type is checked along with the provider: an MCP source that names 'slack' must pass by
  // this block and reach the one for MCP below.
  if (type === 'api' && api) {
    // An MCP server has its own authorization server, whatever company its source names.
    if (provider === 'google') return authorizeGoogle(request, api)
    if (provider === 'slack') return authorizeSlack(request, api)
    if (provider === 'microsoft') return authorizeMicrosoft(request, api)
    // Reached only by other providers. Both answers are failures, and the text depends on whether
    // the `oauth` block is there.
    if (api.authType === 'oauth') {
      return failure(
        api.oauth
          ? 'Generic OAuth CLI flow not supported — use the desktop app or source_oauth_trigger tool'
          : 'Source missing api.oauth config block',
      )
    }
  }
  if (type === 'mcp' && mcp?.authType === 'oauth') {
    return mcp.url ? authorizeMcp(request, mcp.url) : failure('MCP URL not configured')
  }
  return failure(`Source ${slug} does not use OAuth authentication`)
}

/**
 * Unlike the flows below, this one has no failed result to look at: an error of `authenticate`
 * goes on to the caller as an exception.
 */
async function authorizeMcp(request: Request, mcpUrl: string): Promise<BrowserAuthorization> {
  const oauth = new DrellisOAuth({ mcpUrl }, request.callbacks, request.sessionContext)
  const { tokens, client } = await oauth.authenticate()
  const { accessToken: value, ...others } = tokens
  // The client is stored with the tokens, because a renewal for an MCP server is not even tried
  // without its client id.
  return { success: true, credential: { value, ...others, ...client } }
}

async function authorizeGoogle(request: Request, api: ApiSourceConfig): Promise<BrowserAuthorization> {
  const { source, callbacks, sessionContext } = request
  // An empty list counts as no scopes, so the service decides then. Scopes that are given switch
  // the service off, even a configured one.
  const scopes = api.googleScopes?.length ? api.googleScopes : undefined
  // A configured service goes before one guessed from the base URL.
  const service = scopes ? undefined : (api.googleService ?? inferGoogleServiceFromUrl(api.baseUrl))
  if (!scopes && !service) {
    return failure(
      `Cannot determine Google service for source '${source.config.slug}'. Set googleService ` +
        "('gmail', 'calendar', 'drive', 'docs', 'sheets', 'youtube', or 'searchconsole') in api config.",
    )
  }
  const name = service ?? 'Google API'
  callbacks.onStatus(`Starting ${name} OAuth flow...`)
  const { googleOAuthClientId: ownClientId, googleOAuthClientSecret: ownClientSecret } = api
  const result = await startGoogleOAuth({
    service,
    scopes,
    clientId: ownClientId,
    clientSecret: ownClientSecret,
    sessionContext,
  })
  if (!result.success) return result
  // The client is taken from the result and not from the configuration, so the credential names
  // the one that the flow reports, and the renewal uses it again.
  const { accessToken: value, refreshToken, expiresAt, clientId, clientSecret, email } = result
  const credential = { value, refreshToken, expiresAt, clientId, clientSecret }
  return { success: true, credential, name, account: email }
}

async function authorizeSlack(request: Request, api: ApiSourceConfig): Promise<BrowserAuthorization> {
  const { callbacks, sessionContext } = request
  const userScopes = api.slackUserScopes?.length ? api.slackUserScopes : undefined
  // The last resort is 'full', so there is no failure for an unknown service as with Google and
  // Microsoft. Scopes of the source's own leave the service undefined, and the name is then plain
  // 'Slack'.
  const service = userScopes ? undefined : (api.slackService ?? inferSlackServiceFromUrl(api.baseUrl) ?? 'full')
  const name = service ? `Slack ${service}` : 'Slack'
  callbacks.onStatus(`Starting ${name} OAuth flow...`)
  const result = await startSlackOAuth({ service, userScopes, sessionContext })
  if (!result.success) return result
  const { accessToken: value, refreshToken, expiresAt, teamName } = result
  // Slack tells the team and not a person, so the team's name stands for the account.
  return { success: true, credential: { value, refreshToken, expiresAt }, name, account: teamName }
}

async function authorizeMicrosoft(request: Request, api: ApiSourceConfig): Promise<BrowserAuthorization> {
  const { source, callbacks, sessionContext } = request
  const scopes = api.microsoftScopes?.length ? api.microsoftScopes : undefined
  // As with Google: own scopes first, then the configured service, then the one inferred from the
  // URL. With none of them the sign-in ends before the browser opens.
  const service = scopes ? undefined : (api.microsoftService ?? inferMicrosoftServiceFromUrl(api.baseUrl))
  if (!scopes && !service) {
    return failure(
      `Cannot determine Microsoft service for source '${source.config.slug}'. Set microsoftService ` +
        "('outlook', 'microsoft-calendar', 'onedrive', 'teams', or 'sharepoint') in api config.",
    )
  }
  const name = service ?? 'Microsoft API'
  callbacks.onStatus(`Starting ${name} OAuth flow...`)
  const result = await startMicrosoftOAuth({ service, scopes, sessionContext })
  if (!result.success) return result
  const { accessToken: value, refreshToken, expiresAt, email } = result
  // No client is kept, since the renewal for Microsoft takes the refresh token alone.
  return { success: true, credential: { value, refreshToken, expiresAt }, name, account: email }
}

const failure = (error: string): BrowserAuthorization => ({ success: false, error })
