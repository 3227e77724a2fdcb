/*
 * Pins down the text and state of the source manager: what its block says about each source, which
 * sources count as active, and which sign-in tool belongs to which configuration. The block is
 * checked both as text and, through a helper that cuts out its JSON, as data. Several tests call
 * the formatter repeatedly on one manager, because its output depends on what it has shown before.
 */
import { describe, expect, it } from 'vitest'
import type { FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import { getAuthToolName, SourceManager } from './source-manager'

/**
 * The given config is spread last and so overrides any default. An empty guide becomes null, which
 * stands for a source without one.
 */
const source = (slug: string, config: Partial<FolderSourceConfig> = {}, guide = ''): LoadedSource => ({
  config: { id: slug, name: slug, slug, enabled: true, provider: 'custom', type: 'mcp', ...config },
  guide: guide ? { raw: guide } : null,
  folderPath: `/sources/${slug}`,
  workspaceRootPath: '/',
  workspaceId: 'w',
})

/**
 * Relies on the layout of the JSON: it starts at the block's first brace and ends at the last
 * brace that opens a line. The 2 takes in that line break and the brace.
 */
function snapshotIn(block: string): { sources: Record<string, unknown>[] } {
  return JSON.parse(block.slice(block.indexOf('{'), block.lastIndexOf('\n}') + 2))
}

describe('the source block', () => {
  it('introduces each source once, and again when asked', () => {
    const manager = new SourceManager()
    manager.setAllSources([source('mail', { tagline: 'Your mail' }), source('docs', {}, 'Read me')])
    const first = manager.formatSourceState()
    // 'docs' has no tagline, so its provider stands in for it; only the source with a guide gets a
    // guide line.
    expect(first).toContain('\n}\n\n- mail: Your mail\n- docs: custom\n  Guide: /sources/docs/guide.md\n\nIMPORTANT:')
    // Formatting itself marks the sources as seen, so a second call ends right after the JSON.
    expect(manager.formatSourceState()).toMatch(/\n\}\n<\/sources>$/)

    // Forgetting one source brings back only that one, under 'New:'; the reset below brings back
    // the full introduction without that heading.
    manager.markSourceUnseen('mail')
    expect(manager.formatSourceState()).toMatch(/\n\}\n\nNew:\n- mail: Your mail\n<\/sources>$/)
    manager.resetSeenSources()
    expect(manager.formatSourceState()).toContain('\n}\n\n- mail')
  })

  it('asks for guides of wanted sources only, and never for those of the own servers', () => {
    const rule = "Read each source's guide.md before first tool use"
    const manager = new SourceManager()
    manager.setAllSources([source('docs', {}, 'Read me'), source('session', {}, 'Read me')])
    // Both sources have a guide, but the only wanted one is 'session', so the rule must be missing
    // here and appear once 'docs' is wanted.
    manager.updateActiveState(['session'])
    const block = manager.formatSourceState()
    expect(block).not.toContain(rule)
    expect(block).not.toContain('/sources/session/guide.md')
    manager.updateActiveState(['docs'])
    expect(manager.formatSourceState()).toContain(rule)
  })

  it('tells what became of each source', () => {
    const manager = new SourceManager()
    manager.setAllSources([
      source('mail', { connectionStatus: 'connected', mcp: { authType: 'oauth' } }),
      source('docs'),
      source('off'),
      source('own', { provider: 'tml-korvane' }),
    ])
    const available = { status: 'available', toolCount: 2, checkedAt: 'now' } as const
    // Covers the mixed cases: 'mail' is wanted and available, 'docs' is wanted but never checked,
    // and 'off' is available but not wanted, which must still show as disabled.
    manager.updateActiveState(
      ['mail', 'docs'],
      new Map([
        ['mail', available],
        ['off', available],
      ]),
    )
    // Only the named fields are compared, but the number and order of the sources must match.
    expect(snapshotIn(manager.formatSourceState()).sources).toMatchObject([
      {
        enabled: true,
        recordedStatus: 'connected',
        runtime: available,
        authenticationMethod: 'oauth',
        authenticationAction: 'source_oauth_trigger',
      },
      { recordedStatus: 'untested', runtime: { status: 'not_checked', toolCount: 0 }, authenticationAction: null },
      { enabled: false, credential: 'unknown', runtime: { status: 'disabled', toolCount: 0 } },
      { authenticationMethod: 'product_account' },
    ])
    // Active takes both, being wanted and being available, so 'docs' and 'off' drop out.
    expect([...manager.getActiveSlugs()]).toEqual(['mail'])

    // Partners can't ask for sign-ins themselves.
    const [mail, docs] = snapshotIn(manager.formatSourceState({ hasSignInTools: false })).sources
    // A source that needs a sign-in now gets a sentence in place of a tool name; one that needs
    // none keeps null.
    expect(mail?.authenticationAction).toBe('The user signs in to it in the connector settings.')
    expect(docs?.authenticationAction).toBeNull()
  })
})

// The provider can outrank the auth type: the google row says 'bearer' and still expects the
// Google sign-in, and the tml-korvane row says 'oauth' and expects no tool.
it.each([
  [{ mcp: { authType: 'bearer' } }, 'source_credential_prompt'],
  [{ mcp: { authType: 'oauth' }, provider: 'tml-korvane' }, undefined],
  [{ type: 'api', provider: 'google', api: { baseUrl: '', authType: 'bearer' } }, 'source_google_oauth_trigger'],
  [{ type: 'api', provider: 'slack', api: { baseUrl: '', authType: 'none' } }, undefined],
  [{ type: 'api', api: { baseUrl: '', authType: 'oauth' } }, 'source_oauth_trigger'],
  [{ type: 'api', api: { baseUrl: '', authType: 'header' } }, 'source_credential_prompt'],
  [{ type: 'local' }, undefined],
] satisfies [Partial<FolderSourceConfig>, string | undefined][])('signs %j in with %s', (config, tool) => {
  expect(getAuthToolName(source('s', config))).toBe(tool)
})
