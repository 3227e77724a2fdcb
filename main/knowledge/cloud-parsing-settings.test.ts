/*
 * Checks that stored settings of a wrong shape come back as usable ones, and that an official
 * address is accepted in its normal form.
 */
import { expect, it } from 'vitest'
import { normalizeWorkspaceKnowledgeSettings, validateMineruApiEndpoint } from './cloud-parsing-settings'

const off = { enabled: false, provider: 'mineru', endpoint: '', accessToken: '' }

it.each([
  ['nothing', undefined, off],
  ['a provider that is gone', { enabled: true, provider: 'internal', endpoint: 'x', accessToken: 'y' }, off],
  [
    'an unknown provider',
    { enabled: 'yes', provider: 'x', endpoint: ' a ', accessToken: 3 },
    { ...off, endpoint: 'a' },
  ],
])('reads %s', (_case, cloudParsing, expected) => {
  expect(normalizeWorkspaceKnowledgeSettings({ cloudParsing })).toEqual({ cloudParsing: expected })
})

// Parsing puts the host in lower case, so capitals don't keep it from matching.
it('takes hosts below the official one', () => {
  expect(validateMineruApiEndpoint(' https://API.mineru.net ')).toBe('https://api.mineru.net/')
})
