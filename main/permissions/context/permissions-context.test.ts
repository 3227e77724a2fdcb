/*
 * Checks which write roots each combination of modes and sandbox yields, and the text that is
 * built from them for the model. Both groups go through the real resolveEffectiveCapabilities, so
 * a change in how roots are sorted can also break the expectations on the text. Each test states
 * only what differs from the shared defaults.
 */
import { describe, expect, it } from 'vitest'
import { type EffectiveCapabilitiesInput, resolveEffectiveCapabilities } from './effective-capabilities'
import { buildPermissionsContext } from './permissions-context'

/**
 * The defaults hold a folder written in two ways, an empty pattern and a repeated one, so every
 * row of the table also checks the removal of duplicates and blanks.
 */
const resolve = (changes: Partial<EffectiveCapabilitiesInput> = {}) =>
  resolveEffectiveCapabilities({
    permissionMode: 'allow-all',
    filePermissionMode: 'default',
    sandbox: { status: 'enforced', backend: 'bubblewrap', platform: 'linux' },
    candidateWriteRoots: ['/ws\\', '/ws', '/elsewhere'],
    sandboxWriteRoots: ['/ws', '/run'],
    allowedWritePatterns: ['plans/**', '', 'plans/**'],
    sessionFolders: { plans: '/run/plans', data: '/run/data' },
    ...changes,
  })

const SESSION = ['/run/data', '/run/plans']
/**
 * "/ws" is missing because "/ws\" came first and has the same key; the first spelling is the one
 * kept.
 */
const ALL = [...SESSION, '/ws\\', '/elsewhere']
const degraded = { status: 'degraded', backend: 'none', platform: 'linux' } as const

describe('what the agent may write', () => {
  // The fourth row is the one where the sandbox confines the roots: /elsewhere lies in neither /ws
  // nor /run and drops out, while both session folders lie in /run.
  it.each([
    [{ permissionMode: 'safe' }, SESSION, [], 'blocked'],
    [{ permissionMode: 'ask' }, [], ALL, 'approval'],
    [{ filePermissionMode: 'full-access', sandbox: degraded }, ALL, [], 'automatic-host-access'],
    [{ candidateWriteRoots: ['/ws', '/elsewhere'] }, [...SESSION, '/ws'], [], 'approval'],
    [{ sandbox: degraded }, [], ALL, 'approval'],
  ] as const)('%j', (changes, automaticWriteRoots, approvalWriteRoots, outsideScope) => {
    expect(resolve(changes).filesystem).toEqual({
      automaticWriteRoots,
      approvalWriteRoots,
      outsideScope,
      allowedWritePatterns: ['plans/**'],
    })
  })
})

describe('the text for the model', () => {
  it('names the tool that delivers files only where there is one', () => {
    expect(buildPermissionsContext(resolve())).toContain('present_files')
    expect(buildPermissionsContext(resolve(), { hasFileDelivery: false })).not.toContain('present_files')
  })

  // The runtime home holds a line break and markup characters: the break must become a blank, or
  // the value would start a line of its own.
  it('names the mode, the sandbox and the folders', () => {
    const text = buildPermissionsContext(resolve({ permissionMode: 'safe', runtimeHome: '/data/<app>\n&co' }))
    const lines = text.split('\n')
    expect(lines.slice(0, 11)).toEqual([
      '<permissions_context>',
      'Current permissions:',
      '- work mode: explore — read-only exploration except the explicitly listed session roots and allowlisted patterns',
      '- to propose changes, write a plan into the plans folder and hand it in with SubmitPlan',
      '- file access: default — ordinary writes outside default roots require approval',
      '- sandbox: enforced, backend=bubblewrap on linux',
      '- writes outside declared roots: blocked in Explore mode',
      '',
      'Writable areas:',
      '- automatic write root: /run/data',
      '- automatic write root: /run/plans',
    ])
    expect(text).toContain('runtime tree (root: /data/&lt;app&gt; &amp;co); only')
    expect(lines.at(-1)).toBe('</permissions_context>')
  })

  // The 24 lines are 2 session folders, 20 projects, 1 pattern and the line on attachments. Roots
  // come first, so counting the root lines gives the number of lines shown as long as the cut
  // falls among them.
  it('stays short and says what it left out', () => {
    const candidateWriteRoots = Array.from({ length: 20 }, (_, index) => `/projects/number-${index}`)
    const text = buildPermissionsContext(resolve({ permissionMode: 'ask', candidateWriteRoots }))
    expect(text.length).toBeLessThanOrEqual(2500)
    const shown = text.match(/- write root requiring approval:/g)?.length ?? 0
    expect(shown).toBeGreaterThan(1)
    expect(text).toContain(`- ... ${24 - shown} lower-priority roots/patterns omitted`)
  })

  it('shows no path of the application in a turn that only asks about files', () => {
    const text = buildPermissionsContext(resolve({ runtimeHome: '/data/runtime' }), { hideRuntimePaths: true })
    expect(text).not.toContain('/data/runtime')
    expect(text).toContain('Writable areas:\n- File Resource Query is read-only;')
  })
})
