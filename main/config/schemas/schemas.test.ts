/*
 * Runs the source, stored configuration and label schemas on small literal objects and compares
 * the outcome. The source cases spread a shared base object and change little of it, so a refusal
 * points to one rule. Expected paths are the dotted ones that schemaErrorToIssues makes, with
 * 'root' for an issue about the whole document.
 */
import { describe, expect, it } from 'vitest'
import { WorkspaceLabelConfigSchema } from './label-schema'
import { validateSourceConfig } from './source-config-schema'
import { StoredConfigSchema } from './stored-config-schema'
import { schemaErrorToIssues } from './validation-result'

/**
 * The trailing hyphen passes, as the slug rule of a source only limits the characters. A label id
 * that ends in one is refused further down.
 */
const source = { id: 'x', name: 'X', slug: 'x-', enabled: true, provider: 'x' }
const mcp = { ...source, type: 'mcp' }
const api = { ...source, type: 'api', api: { baseUrl: 'https://x.test', authType: 'none' } }
const MCP_RULE = 'MCP config requires either (url + authType) for HTTP/SSE or (command) for stdio transport'

describe('validateSourceConfig', () => {
  it.each([
    ['a remote server without a transport', { ...mcp, mcp: { url: 'https://x.test', authType: 'none' } }],
    ['a local program', { ...mcp, mcp: { transport: 'stdio', command: 'node' } }],
    ['an API with keys that no rule speaks of', { ...api, tagline: 'T', brand: { color: 'accent/50' } }],
  ])('accepts %s', (_case, config) => {
    expect(validateSourceConfig(config)).toEqual({ valid: true, errors: [], warnings: [] })
  })

  // In the first case transport is undefined, so the rule asks for url and authType and the
  // command counts for nothing. Its path is 'mcp' because the rule belongs to the block and not to
  // one of its keys.
  it.each([
    ['a program without the transport', { ...mcp, mcp: { command: 'node' } }, 'mcp', MCP_RULE],
    [
      'a type without its block',
      { ...source, type: 'api' },
      'root',
      'Config must include type-specific configuration (mcp, api, or local)',
    ],
    ['a slug with a capital', { ...api, slug: 'X' }, 'slug', 'Slug must be lowercase alphanumeric with hyphens'],
    ['an unknown colour', { ...api, brand: { color: 'pink' } }, 'brand.color', 'Invalid color "pink"'],
  ])('refuses %s', (_case, config, path, message) => {
    // A part of the message is enough, but path, severity and the number of issues have to match.
    const issue = { file: 'config.json', path, message: expect.stringContaining(message), severity: 'error' }
    expect(validateSourceConfig(config)).toEqual({ valid: false, errors: [issue], warnings: [] })
  })
})

it('reads older stored configurations and keeps what a provider adds to its connection', () => {
  const connection = {
    slug: 'b',
    name: 'B',
    providerType: 'bedrock',
    authType: 'environment',
    region: 'eu',
    createdAt: 1,
  }
  const config = {
    workspaces: [],
    activeWorkspaceId: null,
    activeSessionId: null,
    llmConnections: [connection],
    defaultThinkingLevel: 'think',
  }
  // Only 'think' changes, to 'medium'; region survives because a connection is an open object.
  expect(StoredConfigSchema.parse(config)).toEqual({ ...config, defaultThinkingLevel: 'medium' })
  // Null is fine for activeSessionId, but leaving the key out is an error.
  const { activeSessionId, ...withoutSession } = config
  const { error } = StoredConfigSchema.safeParse({ ...withoutSession, llmConnections: [{ ...connection, slug: '' }] })
  expect(error && schemaErrorToIssues(error, 'database:app_config').map(issue => issue.path)).toEqual([
    'activeSessionId',
    'llmConnections.0.slug',
  ])
})

it('checks labels at every level', () => {
  const label = (id: string, children?: unknown[]) => ({ id, name: id, ...(children && { children }) })
  // The id sits at level 3 below two valid labels, so the outcome depends on the check going down
  // through children.
  const check = (id: string) =>
    WorkspaceLabelConfigSchema.safeParse({ version: 1, labels: [label('a', [label('b', [label(id)])])] })
  expect(['x', 'x-1', '-x', 'x-', 'X', ''].map(id => check(id).success)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ])
  expect(check('-x').error?.issues[0]?.path.join('.')).toBe('labels.0.children.0.children.0.id')
})
