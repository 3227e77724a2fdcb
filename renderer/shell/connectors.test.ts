/*
 * Goes through the cases that decide whether a connector counts as connected. Each starts from a
 * minimal source that is switched on and overrides what it is about.
 */
import { expect, it } from 'vitest'
import type { CredentialStatus, FolderSourceConfig } from '../../common/sources/source-types'
import { isConnectorConnected } from './connectors'

const source = (fields: Partial<FolderSourceConfig>, credentialStatus?: CredentialStatus) => ({
  config: { id: 's', name: 's', slug: 's', enabled: true, provider: 'own', type: 'mcp' as const, ...fields },
  credentialStatus,
})
const oauth = { mcp: { authType: 'oauth' as const } }
const official = { ...oauth, provider: 'tml-korvane' }

// The local program needs no sign-in although it names 'bearer'. For the official connector a
// given token status decides alone: 'missing' outweighs `isAuthenticated`, and 'expired' still
// counts. Without a status `isAuthenticated` decides, which is unset in the last case.
it.each([
  ['a local program', source({ mcp: { transport: 'stdio', authType: 'bearer' } }), true],
  ['one that is switched off', source({ enabled: false }), false],
  ['one that could not be reached', source({ connectionStatus: 'failed' }), false],
  ['one that nobody signed in to', source(oauth), false],
  ['one that somebody signed in to', source({ ...oauth, isAuthenticated: true }), true],
  ['the official one without its token', source({ ...official, isAuthenticated: true }, 'missing'), false],
  ['the official one with an old token', source(official, 'expired'), true],
  ['the official one, not inspected', source(official), false],
])('says whether %s is connected', (_, connector, connected) => {
  expect(isConnectorConnected(connector)).toBe(connected)
})
