/*
 * Runs the credential manager against real files in a temporary security folder, made anew for
 * each test. The tests cover what survives a restart, what happens to files that are damaged,
 * forbidden or briefly unreadable, how credentials are named in the file, and when a connection
 * counts as able to sign in. A second manager on the same folder plays the restarted process.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LlmAuthType } from '../../../common/config/llm-connection'
import { accountToCredentialId, type CredentialId, credentialIdToAccount } from './credential-id'
import { CredentialManager, type LlmOAuthCredentials } from './credential-manager'

// Spying keeps the real file functions but lets a single call be replaced, as the test of the
// missing read permission does.
vi.mock('node:fs/promises', { spy: true })

const MINUTE = 60_000

let folder: string
let file: string
let credentials: CredentialManager

// The folder "security" is only named here, not created, so the first write has to make it.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-credentials-'))
  file = join(folder, 'security', 'credentials.enc')
  vi.stubEnv('KORVANE_SECURITY_HOME', join(folder, 'security'))
  credentials = new CredentialManager()
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true })
})

it('keeps secrets over a restart, in a file that shows none of them', async () => {
  // The three writes start together, and none may overwrite what another has just stored.
  await Promise.all([
    credentials.setLlmApiKey('main', 'sk-very-secret'),
    credentials.setLlmOAuth('max', { accessToken: 'token-1', refreshToken: 'refresh-1' }),
    credentials.set({ type: 'source_basic', workspaceId: 'w1', sourceId: 's1' }, { value: '{"user":"me"}' }),
  ])

  const data = await readFile(file)
  // Eight bytes of signature and four bytes of flags, which are zero. The salt begins right after
  // them and differs from file to file, so the comparison stops here.
  expect(data.subarray(0, 12).toString('latin1')).toBe('DRELS01\0\0\0\0\0')
  expect(data.includes('secret')).toBe(false)
  expect((await stat(file)).mode & 0o777).toBe(0o600)

  const restarted = new CredentialManager()
  expect(await restarted.getLlmApiKey('main')).toBe('sk-very-secret')
  expect(await restarted.getLlmOAuth('max')).toMatchObject({ accessToken: 'token-1', refreshToken: 'refresh-1' })
  expect(await restarted.list({ workspaceId: 'w1' })).toEqual([
    { type: 'source_basic', workspaceId: 'w1', sourceId: 's1' },
  ])

  // Another new manager does the reading, which proves that the deletion reached the file and not
  // just the memory of this one.
  await restarted.deleteLlmCredentials('main')
  expect(await new CredentialManager().getLlmApiKey('main')).toBeNull()
})

it('moves a file that it cannot open aside instead of overwriting it', async () => {
  await credentials.setLlmApiKey('old', 'key-1')
  const damaged = await readFile(file)
  // Flipping one bit of the last byte leaves the signature and the length intact. The file still
  // looks right from outside, and only the authentication tag reveals the damage when it is
  // decrypted.
  damaged[damaged.length - 1] = (damaged.at(-1) ?? 0) ^ 1
  await writeFile(file, damaged)

  const restarted = new CredentialManager()
  expect(await restarted.getLlmApiKey('old')).toBeNull()
  await restarted.setLlmApiKey('new', 'key-2')

  expect(await new CredentialManager().getLlmApiKey('new')).toBe('key-2')
  // The dot at the end of the prefix keeps the new "credentials.enc" itself from being found.
  const kept = (await readdir(join(folder, 'security'))).find(name => name.startsWith('credentials.enc.'))
  expect(await readFile(join(folder, 'security', kept ?? ''))).toEqual(damaged)
})

it('keeps the earlier secret when a write fails', async () => {
  await credentials.setLlmApiKey('main', 'key-1')
  // A folder in the place of the file makes the write fail without any change of permissions.
  await rename(file, `${file}.away`)
  await mkdir(file)
  await expect(credentials.setLlmApiKey('main', 'key-2')).rejects.toThrow()
  // The path now leads to a folder, so the answer comes from memory, where the rejected "key-2"
  // must not have stayed.
  expect(await credentials.getLlmApiKey('main')).toBe('key-1')
})

it.skipIf(process.platform === 'win32')('moves a file aside that it has no right to read', async () => {
  await credentials.setLlmApiKey('old', 'key-1')
  // Only the next read is refused. The reads after it are real again, so the check below sees the
  // new file.
  vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error('permission denied'), { code: 'EACCES' }))
  await new CredentialManager().setLlmApiKey('new', 'key-2')
  expect(await new CredentialManager().getLlmApiKey('new')).toBe('key-2')
  expect(await readdir(join(folder, 'security'))).toEqual([
    'credentials.enc',
    expect.stringMatching(/^credentials\.enc\.unreadable-/),
  ])
})

it('leaves a file alone that can’t be read for a moment', async () => {
  await credentials.setLlmApiKey('main', 'key-1')
  await rename(file, `${file}.away`)
  await mkdir(file)
  // Unlike damage or a missing permission, this error must reach the caller. Moving the file aside
  // would lose good credentials over a passing fault.
  await expect(new CredentialManager().setLlmApiKey('other', 'key-2')).rejects.toThrow('EISDIR')
  expect(await readdir(join(folder, 'security'))).toEqual(['credentials.enc', 'credentials.enc.away'])
})

it('works again once the security folder is known', async () => {
  // A blank name counts as missing. The same manager is used again below, so it must not hold on
  // to the failure.
  vi.stubEnv('KORVANE_SECURITY_HOME', '  ')
  await expect(credentials.getApiKey()).rejects.toThrow(
    'KORVANE_SECURITY_HOME is required for secure credential storage',
  )
  vi.stubEnv('KORVANE_SECURITY_HOME', folder)
  expect(await credentials.getApiKey()).toBeNull()
})

// `readBack` is given only where reading differs from writing. Null stands for "can't be read
// back", because an undefined would bring in the default `id`. A source without its sourceId is
// filed under "global" and loses its workspace; a delimiter inside the workspace id gives three
// scope parts instead of two.
it.each<{ id: CredentialId; account: string; readBack?: CredentialId | null }>([
  { id: { type: 'llm_oauth', connectionSlug: 'a' }, account: 'llm_oauth::a' },
  { id: { type: 'workspace_oauth', workspaceId: 'w' }, account: 'workspace_oauth::w' },
  { id: { type: 'source_oauth', workspaceId: 'w', sourceId: 's' }, account: 'source_oauth::w::s' },
  { id: { type: 'claude_oauth' }, account: 'claude_oauth::global' },
  {
    id: { type: 'source_basic', workspaceId: 'w' },
    account: 'source_basic::global',
    readBack: { type: 'source_basic' },
  },
  {
    id: { type: 'source_basic', workspaceId: 'a::b', sourceId: 's' },
    account: 'source_basic::a::b::s',
    readBack: null,
  },
])('files a credential as $account', ({ id, account, readBack = id }) => {
  expect(credentialIdToAccount(id)).toBe(account)
  expect(accountToCredentialId(account)).toEqual(readBack ?? undefined)
})

// Four minutes lie within the margin of five, so that token counts as expired and, without a
// refresh token, is no use. Sixty minutes are enough. The last token ended long ago, but its
// refresh token can fetch another.
it.each<{ authType: LlmAuthType; tokens?: LlmOAuthCredentials; expected: boolean }>([
  { authType: 'environment', expected: true },
  { authType: 'bearer_token', expected: false },
  { authType: 'oauth', expected: false },
  { authType: 'oauth', tokens: { accessToken: 't', refreshToken: 'r' }, expected: true },
  { authType: 'oauth', tokens: { accessToken: 't', expiresAt: Date.now() + 4 * MINUTE }, expected: false },
  { authType: 'oauth', tokens: { accessToken: 't', expiresAt: Date.now() + 60 * MINUTE }, expected: true },
  { authType: 'oauth', tokens: { accessToken: 't', refreshToken: 'r', expiresAt: 1 }, expected: true },
])('tells whether a connection can sign in: $authType $tokens', async ({ authType, tokens, expected }) => {
  if (tokens) await credentials.setLlmOAuth('main', tokens)
  expect(await credentials.hasLlmCredentials('main', authType)).toBe(expected)
})
