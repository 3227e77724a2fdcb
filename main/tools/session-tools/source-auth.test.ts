/*
 * Runs the sign-in handlers and the credential prompt against a workspace on disk. A test writes
 * the source 'mail' with save, calls a handler through trigger, and then checks both the text for
 * the model and the requests that reached onAuthRequest. The workspace is made anew for each test,
 * while the mock is shared and has to be cleared.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AuthRequest } from '../../../common/sessions/session-requests'
import type { ApiSourceConfig, FolderSourceConfig } from '../../../common/sources/source-types'
import { loadSource, saveSourceConfigSecure } from '../../config/sources/sources'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { openSourceWorkspace } from '../../sources/testing'
import { textOf, toolContextOfTest } from '../testing'
import { handleCredentialPrompt } from './credential-prompt'
import {
  handleGoogleOAuthTrigger,
  handleMicrosoftOAuthTrigger,
  handleSlackOAuthTrigger,
  handleSourceOAuthTrigger,
} from './source-auth'

let workspace: ReturnType<typeof openSourceWorkspace>
/**
 * One mock serves all tests. The checks compare its whole list of calls, so a call left over from
 * an earlier test would fail them.
 */
const onAuthRequest = vi.fn<(request: AuthRequest) => void>()
beforeEach(() => {
  workspace = openSourceWorkspace()
  onAuthRequest.mockClear()
})
afterEach(() => workspace.remove())

/**
 * The given fields are spread last and replace the defaults: without a provider of its own a
 * source has provider 'mail', which the Google handler refuses.
 */
const save = (config: Partial<FolderSourceConfig>) =>
  saveSourceConfigSecure(workspace.root, {
    id: 'mail_1',
    name: 'Mail',
    slug: 'mail',
    enabled: true,
    provider: 'mail',
    type: 'api',
    ...config,
  })
/**
 * The base URL names no known service, so a handler that infers the service from it finds nothing
 * unless a test passes another URL or sets the service itself.
 */
const api = (fields: Partial<ApiSourceConfig> = {}): Partial<FolderSourceConfig> => ({
  type: 'api',
  api: { baseUrl: 'https://api.test', authType: 'oauth', ...fields },
})
const mcp = (authType: 'oauth' | 'bearer'): Partial<FolderSourceConfig> => ({
  type: 'mcp',
  mcp: { url: 'https://mcp.test', authType },
})

const HANDLERS = {
  oauth: handleSourceOAuthTrigger,
  google: handleGoogleOAuthTrigger,
  slack: handleSlackOAuthTrigger,
  microsoft: handleMicrosoftOAuthTrigger,
}
/**
 * Built at each call, because workspace gets its value only in beforeEach.
 */
const context = () => toolContextOfTest({ workspacePath: workspace.root, callbacks: { onAuthRequest } })
const trigger = async (tool: keyof typeof HANDLERS) => textOf(await HANDLERS[tool](context(), { sourceSlug: 'mail' }))

/**
 * The Google handler looks for this client after hydratePrivateConfig has put the secret back. The
 * refusal table below has a Google source without it, which gets the help text instead.
 */
const googleClient = { googleOAuthClientId: 'id', googleOAuthClientSecret: 'stored apart' }

// The service comes about differently in each row: Gmail is inferred from the base URL, Slack
// falls back to 'full' as its URL tells nothing, and Teams is set in the configuration.
it.each<[keyof typeof HANDLERS, Partial<FolderSourceConfig>, Partial<AuthRequest>]>([
  ['oauth', mcp('oauth'), { type: 'oauth', requestId: expect.stringMatching(/^oauth-\d+-\w+$/) }],
  [
    'google',
    { provider: 'google', ...api({ ...googleClient, baseUrl: 'https://gmail.googleapis.com' }) },
    { type: 'oauth-google', service: 'gmail' },
  ],
  ['slack', { provider: 'slack', ...api() }, { type: 'oauth-slack', service: 'full' }],
  ['microsoft', { provider: 'microsoft', ...api({ microsoftService: 'teams' }) }, { service: 'teams' }],
])('asks for a sign-in: %s', async (tool, config, request) => {
  await save(config)
  expect(await trigger(tool)).toMatch(/ requested for 'Mail'\. Opening browser for authentication\.$/)
  const fields = { sessionId: 'own', sourceSlug: 'mail', sourceName: 'Mail' }
  // The outer list demands exactly one call with one argument; objectContaining leaves room for
  // further fields in the request.
  expect(onAuthRequest.mock.calls).toEqual([[expect.objectContaining({ ...fields, ...request })]])
})

// Each row stops at a different check. The Slack rows have the right provider and fail on the
// type, and the last row passes the provider check but yields no Microsoft service. The texts are
// fragments, as toContain needs only a part.
it.each<[keyof typeof HANDLERS, Partial<FolderSourceConfig>, string]>([
  ['oauth', mcp('bearer'), "Source 'mail' is not configured for OAuth authentication."],
  ['google', api(), "This source has provider 'mail'. Use source_oauth_trigger for MCP sources."],
  ['google', { provider: 'google', ...api() }, "Google OAuth credentials not configured for source 'mail'.\n\nTo auth"],
  ['slack', { provider: 'slack', ...mcp('oauth') }, 'not mcp sources. For Slack integration, use the native Slack API'],
  ['slack', { provider: 'slack', type: 'local', local: { path: '/' } }, 'not local sources. '],
  ['microsoft', { provider: 'microsoft', ...api() }, "Cannot determine Microsoft service for source 'mail'."],
])('refuses what the tool is not for: %s with %j', async (tool, config, text) => {
  await save(config)
  expect(await trigger(tool)).toContain(text)
  expect(onAuthRequest).not.toHaveBeenCalled()
})

// The configuration says isAuthenticated throughout; only the stored token changes. Without an
// expiry it counts as signed in. With expiresAt 1, long past, the flag alone no longer suffices
// and a new request goes out.
it('asks again when the token has expired', async () => {
  await save({ provider: 'slack', isAuthenticated: true, ...api() })
  const source = loadSource(workspace.root, 'mail')
  if (!source) throw new Error('not saved')
  await getSourceCredentialManager().save(source, { value: 'token' })
  expect(await trigger('slack')).toBe("Source 'mail' is already authenticated.")
  await getSourceCredentialManager().save(source, { value: 'token', expiresAt: 1 })
  expect(await trigger('slack')).toMatch(/^Slack OAuth requested/)
})

// The source has authType 'oauth' and would otherwise lead to a browser sign-in, so this also
// shows that the product-account branch is taken first. Each trigger uses up one queued result,
// the success and then the failure, whose error text is passed on.
it("never asks for one of the maker's connectors", async () => {
  await save({ provider: 'tml-korvane', ...mcp('oauth') })
  const authenticate = vi.spyOn(getSourceCredentialManager(), 'authenticate')
  authenticate.mockResolvedValueOnce({ success: true }).mockResolvedValueOnce({ success: false, error: 'Signed out' })
  expect(await trigger('oauth')).toMatch(/^Product-account authorization saved for 'Mail'\./)
  expect(await trigger('oauth')).toBe('[ERROR] Signed out')
  expect(onAuthRequest).not.toHaveBeenCalled()
})

it('asks for the credentials that the source needs', async () => {
  // The source is set up for two named headers, while the prompt below asks for mode 'bearer' by
  // default.
  await save(api({ authType: 'header', headerNames: ['A', 'B'] }))
  const prompt = async (fields: object) =>
    textOf(await handleCredentialPrompt(context(), { sourceSlug: 'mail', mode: 'bearer', ...fields }))
  const waiting = "Authentication requested for 'Mail'. Waiting for user input."
  expect(await prompt({ hint: 'Settings' })).toBe(waiting)
  expect(await prompt({ headerNames: [] })).toBe(waiting)
  expect(await prompt({ passwordRequired: true })).toContain('mode="bearer" with passwordRequired=true.')
  const common = { type: 'credential', sourceUrl: 'https://api.test', requestId: expect.stringMatching(/^cred-/) }
  // Two requests for three prompts, as the one with passwordRequired is refused. With no
  // headerNames in the input the source's own A and B turn the mode into 'multi-header'; an
  // explicit empty list keeps 'bearer'.
  expect(onAuthRequest.mock.calls).toMatchObject([
    [{ ...common, mode: 'multi-header', headerNames: ['A', 'B'], hint: 'Settings' }],
    [{ ...common, mode: 'bearer', headerNames: [] }],
  ])
})
