/*
 * Checks which key the hosted web search is offered with, and that it needs an address, by passing
 * small environments by hand.
 */
import { expect, it } from 'vitest'
import { getOfficialSearchMcpServers } from './web-search-server'

const DASHSCOPE_WEB_SEARCH_MCP_URL = 'https://search.test/mcp'

// A blank key counts as unset and ` own ` is trimmed, so it wins over the default.
it.each([
  [{ DASHSCOPE_API_KEY: ' ', DRELLIS_WEB_SEARCH_API_KEY: ' own ', DEFAULT_DASHSCOPE_API_KEY: 'default' }, 'Bearer own'],
  [{ DEFAULT_DASHSCOPE_API_KEY: 'default' }, 'Bearer default'],
])('offers the web search with the key of %j', (keys, Authorization) => {
  expect(getOfficialSearchMcpServers({ DASHSCOPE_WEB_SEARCH_MCP_URL, ...keys })).toEqual({
    'official-web-search': { type: 'http', url: DASHSCOPE_WEB_SEARCH_MCP_URL, headers: { Authorization } },
  })
})

it('offers none without an address', () => {
  expect(getOfficialSearchMcpServers({ DASHSCOPE_API_KEY: 'key' })).toEqual({})
})
