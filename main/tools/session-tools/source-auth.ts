/*
 * Answers the tools with which the model asks the user to sign in to a source. Each handler works
 * inside withSource, checks that the source's configuration fits the tool, and stops early if an
 * existing credential still serves. Otherwise requestSignIn passes a request to the onAuthRequest
 * callback and returns a text without waiting for the sign-in. Token exchange sources take another
 * way: they are authorized directly through the credential manager, without a request.
 */
import type { z } from 'zod'
import type { OAuthRequest } from '../../../common/sessions/session-requests'
import type { LoadedSource } from '../../../common/sources/source-types'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { isGoogleOAuthConfigured } from '../../sources/oauth/google-oauth'
import {
  inferGoogleServiceFromUrl,
  inferMicrosoftServiceFromUrl,
  inferSlackServiceFromUrl,
} from '../../sources/oauth/service-inference'
import { isTokenExchangeSource } from '../../sources/source-kinds'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { SourceOAuthTriggerSchema } from '../session-server/session-tool-schemas'
import { errorResponse, type SessionToolResult, successResponse } from '../tool-result'
import { authRequestFields, withSource } from './auth-request'

// These tools ask for a sign-in and end at once: the session manager ends the turn and sees to the rest.

type Input = z.output<typeof SourceOAuthTriggerSchema>
type Answer = Promise<SessionToolResult>

export const handleSourceOAuthTrigger = (context: SessionToolContext, { sourceSlug: slug }: Input): Answer =>
  withSource(context, slug, async source => {
    // Has to come before the look at authType: such a source may be set to 'oauth' as well and
    // would then be sent to the browser.
    if (isTokenExchangeSource(source)) return authorizeWithProductAccount(source)
    const { type, mcp, api, isAuthenticated } = source.config
    // Only the block that belongs to the source's type counts. A type other than mcp and api gives
    // undefined and is refused below.
    const authType = type === 'mcp' ? mcp?.authType : type === 'api' ? api?.authType : undefined
    if (authType !== 'oauth') {
      return errorResponse(`Source '${slug}' is not configured for OAuth authentication.`)
    }
    // A refresh is tried only for a source that was signed in before. If it fails or yields
    // nothing, the call goes on to a new sign-in instead of ending in an error.
    if (isAuthenticated && (await isRenewed(source))) {
      return successResponse(
        `Token for source '${slug}' has been refreshed successfully. The source is ready — proceed with using its tools directly.`,
      )
    }
    return requestSignIn(context, source, 'oauth')
  })

/** A login server that is out of order now may still lead the user through a new sign-in. */
const isRenewed = async (source: LoadedSource): Promise<boolean> =>
  Boolean(
    await getSourceCredentialManager()
      .refresh(source)
      .catch(() => null),
  )

/**
 * The outcome is known when authenticate returns, so the answer is final and no browser is
 * announced. An empty error text is replaced by the general advice, too.
 */
async function authorizeWithProductAccount(source: LoadedSource): Answer {
  const { success, error } = await getSourceCredentialManager().authenticate(source)
  return success
    ? successResponse(
        `Product-account authorization saved for '${source.config.name}'. Source tools will be checked on the next turn; this does not enable the connector in workspace settings.`,
      )
    : errorResponse(error || 'Product account authorization failed. Sign in through the product settings.')
}

export const handleGoogleOAuthTrigger = (context: SessionToolContext, { sourceSlug: slug }: Input): Answer =>
  withSource(context, slug, async source => {
    const { provider } = source.config
    if (provider !== 'google') {
      const hint = provider
        ? `This source has provider '${provider}'. Use source_oauth_trigger for MCP sources.`
        : addProvider('google')
      return errorResponse(`Source '${slug}' is not configured as a Google API source. ${hint}`)
    }
    // The client's secret is kept apart from the rest of the configuration.
    const { api } = (await getSourceCredentialManager().hydratePrivateConfig(source)).config
    // Checked before isSignedIn: a source without a client gets the help text even if a token is
    // stored.
    if (!isGoogleOAuthConfigured(api?.googleOAuthClientId, api?.googleOAuthClientSecret)) {
      return errorResponse(`Google OAuth credentials not configured for source '${slug}'.\n\n${GOOGLE_CLIENT_HELP}`)
    }
    if (await isSignedIn(source)) return alreadySignedIn(slug)
    // A service in the configuration wins over one inferred from the URL. If neither exists the
    // request goes out without a service, unlike Microsoft's, which is refused.
    const service = api?.googleService ?? inferGoogleServiceFromUrl(api?.baseUrl)
    return requestSignIn(context, source, 'oauth-google', service)
  })

export const handleSlackOAuthTrigger = (context: SessionToolContext, { sourceSlug: slug }: Input): Answer =>
  withSource(context, slug, async source => {
    const { provider, type, api } = source.config
    if (provider !== 'slack') return wrongProvider(slug, 'slack', provider)
    // The provider is already known to be Slack here, so an MCP source is most likely one set up
    // the wrong way and gets a hint about the native API; other types get none.
    if (type !== 'api') {
      const hint =
        type === 'mcp'
          ? 'For Slack integration, use the native Slack API approach (type: "api", provider: "slack") instead of an MCP server. This enables proper OAuth authentication via source_slack_oauth_trigger.'
          : ''
      return errorResponse(
        `source_slack_oauth_trigger only works with API sources (type: "api"), not ${type} sources. ${hint}`,
      )
    }
    if (await isSignedIn(source)) return alreadySignedIn(slug)
    // The last fallback makes sure that a Slack request carries a service: a base URL that tells
    // nothing leads to 'full'.
    const service = api?.slackService ?? inferSlackServiceFromUrl(api?.baseUrl) ?? 'full'
    return requestSignIn(context, source, 'oauth-slack', service)
  })

export const handleMicrosoftOAuthTrigger = (context: SessionToolContext, { sourceSlug: slug }: Input): Answer =>
  withSource(context, slug, async source => {
    const { provider, api } = source.config
    if (provider !== 'microsoft') return wrongProvider(slug, 'microsoft', provider)
    // Comes before the service is worked out, so a source that is signed in is not refused for a
    // missing service.
    if (await isSignedIn(source)) return alreadySignedIn(slug)
    const service = api?.microsoftService ?? inferMicrosoftServiceFromUrl(api?.baseUrl)
    // There is no default to fall back on, as 'full' is for Slack. The model is told which values
    // it may set.
    if (!service) {
      return errorResponse(
        `Cannot determine Microsoft service for source '${slug}'. Set microsoftService ('outlook', 'microsoft-calendar', 'onedrive', 'teams', or 'sharepoint') in api config.`,
      )
    }
    return requestSignIn(context, source, 'oauth-microsoft', service)
  })

/**
 * Keyed by the request types, so a type added to OAuthRequest does not compile until it has a name
 * here.
 */
const SIGN_IN_NAMES: Record<OAuthRequest['type'], string> = {
  oauth: 'OAuth authentication',
  'oauth-google': 'Google OAuth',
  'oauth-slack': 'Slack OAuth',
  'oauth-microsoft': 'Microsoft OAuth',
}

function requestSignIn(
  context: SessionToolContext,
  source: LoadedSource,
  type: OAuthRequest['type'],
  service?: string,
): SessionToolResult {
  // Spreading an undefined service adds nothing, so the request then lacks the key altogether
  // instead of holding an undefined value.
  context.callbacks.onAuthRequest?.({ ...authRequestFields(type, context, source), ...(service && { service }) })
  return successResponse(
    `${SIGN_IN_NAMES[type]} requested for '${source.config.name}'. Opening browser for authentication.`,
  )
}

/**
 * Needs both the flag and a token. The flag is looked at first, so the credential store is not
 * asked about a source that was never signed in; a flag whose token has expired counts as not
 * signed in.
 */
const isSignedIn = async (source: LoadedSource): Promise<boolean> =>
  Boolean(source.config.isAuthenticated && (await getSourceCredentialManager().getToken(source)))

const alreadySignedIn = (slug: string): SessionToolResult =>
  successResponse(`Source '${slug}' is already authenticated.`)

const addProvider = (provider: string): string => `Add "provider": "${provider}" to config.json and retry.`

/**
 * An empty provider gets the line to add to config.json, while a different one is only named,
 * since the source may rightly belong to another service.
 */
function wrongProvider(slug: string, wanted: 'slack' | 'microsoft', provider: string): SessionToolResult {
  const api = wanted === 'slack' ? 'a Slack' : 'a Microsoft'
  const hint = provider ? `This source has provider '${provider}'.` : addProvider(wanted)
  return errorResponse(`Source '${slug}' is not configured as ${api} API source. ${hint}`)
}

/**
 * Stands below the handler that uses it, which works because the handler reads it only when
 * called, after the module has loaded.
 */
const GOOGLE_CLIENT_HELP = `To authenticate with Google services, you need to provide your own OAuth credentials.

**Option 1: Add credentials to source config**
\`\`\`json
{
  "api": {
    "googleOAuthClientId": "YOUR_CLIENT_ID.apps.googleusercontent.com",
    "googleOAuthClientSecret": "YOUR_CLIENT_SECRET"
  }
}
\`\`\`

**Option 2: Set environment variables**
\`\`\`bash
export GOOGLE_OAUTH_CLIENT_ID="YOUR_CLIENT_ID.apps.googleusercontent.com"
export GOOGLE_OAUTH_CLIENT_SECRET="YOUR_CLIENT_SECRET"
\`\`\``
