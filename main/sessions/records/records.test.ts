/*
 * Checks the helpers around a session's record: how it is built, which folders are turned away,
 * what an error looks like in the log, and when a conversation counts as cut off. Most cases are
 * tables whose rows give just the fields that matter, while small builders supply the rest. The
 * runtime hooks are shared by the whole module, so they are put back after each test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { Workspace } from '../../../common/config/stored-config'
import type { SessionHeader, SessionMessage } from '../../../common/sessions/session-types'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { isCutOff, SOURCES_MISSING } from './interruption'
import { assertNotLegacyDotAiSessionRoot, LEGACY_AI_ROOT_SESSION_MESSAGE } from './legacy-root'
import { summarizeRuntimeHookError } from './log-text'
import { createManagedSession } from './managed-session'

afterEach(() => setSessionRuntimeHooks(defaultSessionRuntimeHooks))

const workspace: Workspace = { id: 'w', name: 'W', slug: 'w', rootPath: '/w', createdAt: 1 }
const create = (fields: Partial<SessionHeader> = {}) =>
  createManagedSession({ id: 's', workspaceRootPath: '/w', createdAt: 1, lastUsedAt: 7, ...fields }, workspace)

it('builds a record whose running state is always fresh', () => {
  // Running state that comes in with the header must be ignored, and the level `think` ends as
  // `medium`. The expected `lastMessageAt` of 7 comes from `lastUsedAt`, since `createdAt` is 1.
  const source = { thinkingLevel: 'think', isProcessing: true, messages: [{}] } as unknown as Partial<SessionHeader>
  const fresh = { thinkingLevel: 'medium', isProcessing: false, messages: [], lastMessageAt: 7, isFlagged: false }
  expect(create(source)).toMatchObject(fresh)
})

// A branch with an SDK session to fork from needs no seed, so its flag stays undefined. Otherwise
// the flag tells whether the session already has an SDK session of its own.
it.each([
  [{ branchFromSdkSessionId: 'sdk' }, 'sdk-fork', undefined],
  [{}, 'seeded-fresh-session', false],
  [{ sdkSessionId: 'own' }, 'seeded-fresh-session', true],
])('finds how a branch with %o gets its context', (fields, branchContextStrategy, branchSeedApplied) => {
  const session = create({ branchFromMessageId: 'm', ...fields })
  expect(session.branchContextStrategy).toBe(branchContextStrategy)
  expect(session.branchSeedApplied).toBe(branchSeedApplied)
})

it('turns away sessions in an old ".ai" folder and leaves a trace', () => {
  // The audit fails on purpose: the caller must still get the message about the old folder, not
  // this error.
  const writeRuntimeAudit = vi.fn(() => {
    throw new Error('no runtime')
  })
  setSessionRuntimeHooks({ writeRuntimeAudit })
  // `.aide` begins like `.ai` but is another folder, so a comparison of mere prefixes would fail
  // here.
  expect(() => assertNotLegacyDotAiSessionRoot({ workspaceRootPath: '/w', workingDirectory: '/w/.aide' })).not.toThrow()
  // One root ends with a slash and one doesn't; both must be found and reported.
  const roots = { workspaceRootPath: '/w/.ai/', sdkCwd: '/w/.ai' }
  expect(() => assertNotLegacyDotAiSessionRoot(roots)).toThrow(LEGACY_AI_ROOT_SESSION_MESSAGE)
  expect(writeRuntimeAudit).toHaveBeenCalledWith(
    'runtime.compat.old-path-blocked',
    expect.objectContaining({
      details: expect.objectContaining({ blockedFields: ['workspaceRootPath', 'sdkCwd'] }),
    }),
  )
})

// A path with a space in it is replaced as a whole, while the short `/tmp` stays. Of 300
// characters 237 are kept, which makes 240 with the dots.
it.each([
  [new TypeError('no C:\\Users\\Ann B\\x.txt here'), 'TypeError: no <local-path>'],
  ['cannot read /home/ann/x.txt and /tmp', 'cannot read <local-path> and /tmp'],
  ['x'.repeat(300), `${'x'.repeat(237)}...`],
])('logs %s without local paths', (error, text) => expect(summarizeRuntimeHookError(error)).toBe(text))

const compacted = { role: 'info', statusType: 'compaction_complete' } as const
it.each<[string, Partial<SessionMessage>[], boolean]>([
  ['a thought on the way to an answer', [{ role: 'user' }, { role: 'assistant', lane: 'thinking' }], true],
  [
    'an answer after a thought',
    [
      { role: 'assistant', lane: 'thinking' },
      { role: 'assistant', lane: 'response' },
    ],
    false,
  ],
  [
    'an answer beside which a subagent has worked',
    [{ role: 'assistant' }, { role: 'tool', parentToolUseId: 'task', toolStatus: 'completed' }],
    false,
  ],
  [
    'an answer beside which a subagent was at work',
    [{ role: 'assistant' }, { role: 'tool', parentToolUseId: 'task', toolStatus: 'executing' }],
    true,
  ],
  [
    'a question that some sources are missing for',
    [{ role: 'user' }, { role: 'info', statusType: SOURCES_MISSING }],
    true,
  ],
  ['a compaction before the answer', [{ role: 'user' }, compacted], true],
  ['a compaction that was asked for', [{ role: 'user', content: '/compact' }, compacted], false],
  ['an answer with a message that waits', [{ role: 'assistant' }, { role: 'user', isQueued: true }], false],
])('knows whether a conversation was cut off that ends with %s', (_, messages, expected) => {
  // The default content matters: a question that reads "Hm" is no `/compact`, so the compaction
  // after it counts as cutting off an answer.
  const message: SessionMessage = { id: 'm', role: 'assistant', content: 'Hm', timestamp: 1 }
  expect(isCutOff(messages.map(fields => ({ ...message, ...fields })))).toBe(expected)
})
