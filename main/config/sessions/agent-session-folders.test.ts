/*
 * Checks the folder paths of a run and the name that a workspace goes by. The first test compares
 * computed paths, with the runtime home set through the environment; the second needs a real
 * temporary folder, because the plugin name is read from a file.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { extractWorkspaceSlug, resolveAgentSessionFolders } from './agent-session-folders'

afterEach(() => vi.unstubAllEnvs())

it('keeps each run of a session in a folder of its own', () => {
  vi.stubEnv('KORVANE_RUNTIME_HOME', '~/runtime')
  const run = { workspaceId: ' w1 ', sessionId: 's1' }
  const conversation = join(homedir(), 'runtime', 'work', 'w1', 's1', 'conversation')
  expect(resolveAgentSessionFolders(run)).toMatchObject({
    runFolderPath: conversation,
    runtimeFolderPath: join(conversation, '.runtime'),
  })
  // The dot in the pattern matches either path separator.
  expect(resolveAgentSessionFolders({ ...run, taskOrRunId: 't-1' }).runFolderPath).toMatch(/s1.t-1$/)
  // '..' and 'a/b' would lead to another folder, and ' ' is empty once trimmed. The message quotes
  // the value as it was given.
  for (const sessionId of ['..', 'a/b', ' ']) {
    expect(() => resolveAgentSessionFolders({ ...run, sessionId })).toThrow(`Invalid sessionId: ${sessionId}`)
  }
  vi.stubEnv('KORVANE_RUNTIME_HOME', ' ')
  expect(() => resolveAgentSessionFolders(run)).toThrow('KORVANE_RUNTIME_HOME is required')
})

it('calls a workspace by its plugin name, else by its folder', () => {
  const root = mkdtempSync(join(tmpdir(), 'korvane-workspace-'))
  try {
    // The trailing slash leaves an empty last part, which is skipped.
    expect(extractWorkspaceSlug(`${root}/`, 'id')).toMatch(/^korvane-workspace-/)
    mkdirSync(join(root, '.claude-plugin'))
    writeFileSync(join(root, '.claude-plugin', 'plugin.json'), '{"name":"my-plugin"}')
    expect(extractWorkspaceSlug(root, 'id')).toBe('my-plugin')
    // '/' splits into empty parts only, so the fallback id remains.
    expect(extractWorkspaceSlug('/', 'id')).toBe('id')
  } finally {
    rmSync(root, { recursive: true, force: true })
  }
})
