/*
 * Pins down which tools and servers a turn gets by mode, surface and file operation. Lists are
 * compared in order: that of the policy table, then the tools withheld from a file query.
 */
import { describe, expect, it } from 'vitest'
import { buildDisallowedTools, filterMcpServers, summarizeToolPolicy } from './tool-policy'

const PRODUCT_OWNED = ['EnterPlanMode', 'ExitPlanMode', 'AskUserQuestion']

describe('the tools that are withheld', () => {
  // The last case shows that the small assistant ignores the mode: it gets Edit even in "safe",
  // yet loses WebSearch, which isn't on its list.
  it.each([
    [{ mode: 'safe' }, [...PRODUCT_OWNED, 'WebFetch', 'Edit', 'MultiEdit', 'NotebookEdit']],
    [{ mode: 'ask' }, PRODUCT_OWNED],
    [{ mode: 'allow-all', fileResourceOperation: 'query' }, [...PRODUCT_OWNED, 'Bash', 'Task', 'TaskOutput']],
    [
      { mode: 'safe', surface: 'mini', miniAllowedTools: ['Read', 'Edit', 'Write', 'Glob', 'Grep', 'Bash'] },
      [...PRODUCT_OWNED, 'WebFetch', 'WebSearch', 'Skill', 'MultiEdit', 'NotebookEdit'],
    ],
  ] as const)('%j', (options, withheld) => {
    expect(buildDisallowedTools(options)).toEqual(withheld)
  })
})

it('hides a server by its policy and leaves sources alone', () => {
  // "crm" has no policy, so no mode hides it, but the small assistant's own list does.
  const servers = { session: 1, 'official-image-generation': 2, workspace: 3, crm: 4 }
  expect(filterMcpServers(servers, { mode: 'safe' })).toEqual({ session: 1, workspace: 3, crm: 4 })
  expect(filterMcpServers(servers, { mode: 'ask' })).toEqual(servers)
  expect(filterMcpServers(servers, { mode: 'ask', surface: 'mini', miniMcpServerKeys: ['session'] })).toEqual({
    session: 1,
  })
  expect(summarizeToolPolicy({ mode: 'safe' }).hiddenMcpServers).toEqual(['official-image-generation'])
})
