/*
 * Tests how sessions are created and branched, along with the text, path and tool checks that
 * surround them. The session tests run the real creation service against the store of a fresh test
 * environment, which is opened before and closed after each test; only the agents are replaced by
 * a scripted backend. They look at the returned session, at what the store holds and at the events
 * sent, so that a failed attempt can be shown to leave no trace. The remaining tests call plain
 * functions with tables of inputs and expected results.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { WorkspaceDefaults } from '../../../common/config/stored-config'
import type { CreateSessionOptions, StoredMessage } from '../../../common/sessions/session-types'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { ensureSessionDirForPersistence, getSessionPath } from '../../config/sessions/session-folders'
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../config/workspace-config'
import { addWorkspace } from '../../config/workspaces'
import { shouldActivateBrowserOverlay } from '../agents/browser-overlay'
import type { SessionManager } from '../session-manager'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { ScriptedBackend } from '../testing/scripted-backend'
import { shouldExposeSessionMetadataMutators } from './metadata-tool-intent'
import { sanitizeForTitle } from './title-text'
import { normalizeTrustedDirectories } from './trusted-directories'
import { validatePathFormat } from './working-directory'

let sessions: SessionsOfTest
let services: SessionManager
/**
 * Shared by all tests, so a test that needs a failing agent uses a one-time rejection, after which
 * the scripted backend is returned again.
 */
const getOrCreateAgent = vi.fn(async () => new ScriptedBackend())

beforeEach(() => {
  const agents = { getOrCreateAgent, dropAgent: async () => {} }
  sessions = openSessions({ agents })
  services = sessions.services
  // The workspace settings in these tests name no connection, so a session without a model of its
  // own ends up with this one's main-model.
  const connection = { name: 'Main', providerType: 'anthropic', authType: 'api_key', createdAt: 1 } as const
  addLlmConnection({ ...connection, slug: 'main', defaultModel: 'main-model' })
})
afterEach(() => {
  // The hooks are set globally and one test replaces them with a failing one. Without this reset,
  // later sessions could not be created.
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  sessions.close()
})

const create = (options?: CreateSessionOptions) => services.creation.createSession('sales', options)
const stored = (id: string) => sessions.store.loadSession(sessions.workspace.rootPath, id)

/**
 * Replaces the workspace's defaults as a whole instead of merging them, so a setting that is left
 * out here is gone from the stored config.
 */
function setDefaults(defaults: WorkspaceDefaults): void {
  const { rootPath } = sessions.workspace
  const config = loadWorkspaceConfig(rootPath)
  if (config) saveWorkspaceConfig(rootPath, { ...config, defaults })
}

describe('a new session', () => {
  it('follows its workspace, but not its permission mode', async () => {
    setDefaults({
      permissionMode: 'safe',
      thinkingLevel: 'high',
      workingDirectory: '/work',
      enabledSourceSlugs: ['shop'],
    })
    const session = await create()
    // The workspace asks for safe, yet the session gets allow-all, while the thinking level,
    // folder and sources are taken over. sdkCwd follows the working directory.
    const settings = {
      permissionMode: 'allow-all',
      thinkingLevel: 'high',
      workingDirectory: '/work',
      sdkCwd: '/work',
      enabledSourceSlugs: ['shop'],
      allowedSkillSlugs: [],
      systemPromptPreset: 'runtime',
      model: 'main-model',
    }
    expect(session).toMatchObject({ ...settings, workspaceName: 'Sales', messages: [] })
    expect(stored(session.id)).toMatchObject(settings)
    expect(sessions.events).toEqual([{ type: 'session_created', sessionId: session.id }])
    // The word none overrides the workspace's /work with no working directory at all. The SDK
    // still needs a folder to run in, and gets the workspace's root.
    const { workingDirectory, sdkCwd } = await create({ workingDirectory: 'none' })
    expect([workingDirectory, sdkCwd]).toEqual([undefined, sessions.workspace.rootPath])
  })

  // A model asked for wins over the workspace's, which wins over the connection's. The words fast
  // and default are no model names here: both lead to main-model.
  it.each([
    ['fast', undefined, 'main-model'],
    [undefined, 'default', 'main-model'],
    [undefined, 'own-model', 'own-model'],
    ['chosen-model', 'own-model', 'chosen-model'],
  ])('asked for the model %s in a workspace with %s uses %s', async (model, workspaceModel, expected) => {
    setDefaults({ model: workspaceModel })
    expect((await create({ model })).model).toBe(expected)
  })

  // Each row holds a function, because the table is built before beforeEach has opened the
  // services. The rows fail at successive steps: workspace lookup, folder check, the two branch
  // checks and, last, the runtime hook, by which time a session has been created and has to be
  // discarded.
  it.each<[string, () => Promise<unknown>]>([
    ['Workspace none not found', () => services.creation.createSession('none')],
    ['开发态工作空间结构已升级', () => create({ workingDirectory: '/work/.ai' })],
    ['both branchFromSessionId and branchFromMessageId are required', () => create({ branchFromMessageId: 'm1' })],
    ['source session gone not found', () => create({ branchFromSessionId: 'gone', branchFromMessageId: 'm1' })],
    [
      'no room',
      () => {
        setSessionRuntimeHooks({ ensureRuntimeSession: () => Promise.reject(new Error('no room')) })
        return create()
      },
    ],
  ])('that fails with "%s" leaves nothing behind', async (message, attempt) => {
    await expect(attempt()).rejects.toThrow(message)
    expect(sessions.store.listSessionIds(sessions.workspace.rootPath)).toEqual([])
    expect([services.registry.all(), sessions.events]).toEqual([[], []])
  })
})

describe('a branch', () => {
  // The default only applies when no argument is given. Passing an empty object stores a parent
  // without an SDK session, which can't be branched.
  function storeParent(fields: { sdkSessionId?: string } = { sdkSessionId: 'sdk-1' }) {
    const id = sessions.storeSession(fields)
    const folder = ensureSessionDirForPersistence({ id, workspaceRootPath: sessions.workspace.rootPath })
    const storedPath = join(folder, 'attachments', 'plan.txt')
    writeFileSync(storedPath, 'Plan')
    const attachment = { id: 'file-1', type: 'text', name: 'plan.txt', mimeType: 'text/plain', size: 4, storedPath }
    // The first message names the folder and a longer name that starts the same, to show that only
    // the exact folder is renamed. The third lies behind the branch point m2 and must not be
    // copied.
    const messages: StoredMessage[] = [
      { id: 'm1', type: 'user', content: `See ${folder}, not ${folder}-2`, attachments: [attachment] },
      { id: 'm2', type: 'assistant', content: 'Done' },
      { id: 'm3', type: 'user', content: 'More', isQueued: true },
    ]
    const parent = stored(id)
    if (parent) sessions.store.persistSession({ ...parent, messages })
    const branch = (messageId: string) => create({ branchFromSessionId: id, branchFromMessageId: messageId })
    return { id, folder, branch }
  }

  it('has the messages up to its point, with files of its own', async () => {
    const { id, folder, branch } = storeParent()
    // The anchor carries the parent's own SDK session, sdk-1, which it must match for msg_Ab1 to
    // become the branch's turn.
    const anchor = { anchorId: 'msg_Ab1', sdkSessionId: 'sdk-1' }
    sessions.store.saveProviderTurnAnchor(id, 'm2', 'claude-message-uuid', anchor)
    const session = await branch('m2')
    const ownFolder = getSessionPath('', session.id)
    expect(session.messages.map(({ content }) => content)).toEqual([`See ${ownFolder}, not ${folder}-2`, 'Done'])
    const [file] = session.messages[0]?.attachments ?? []
    // The path has to lie in the branch's folder and the file has to exist there, which takes both
    // the renamed message and the copied files.
    expect(file?.storedPath.startsWith(ownFolder) && existsSync(file.storedPath)).toBe(true)
    expect(file?.id).not.toBe('file-1')
    expect(stored(session.id)).toMatchObject({
      branchFromSessionId: id,
      branchFromMessageId: 'm2',
      branchFromSdkSessionId: 'sdk-1',
      branchFromSdkTurnId: 'msg_Ab1',
      tokenUsage: { totalTokens: 0 },
    })
  })

  // The foreign anchor has a usable id but belongs to sdk-0 instead of sdk-1. The last one belongs
  // to the right session, so only the form of its id can rule it out.
  it.each([
    ['no anchor', undefined],
    ['a foreign anchor', { anchorId: 'msg_Ab1', sdkSessionId: 'sdk-0' }],
    ['an anchor of its own making', { anchorId: 'msg-1-ab', sdkSessionId: 'sdk-1' }],
  ])('forks the whole conversation when there is %s', async (_, anchor) => {
    const { id, branch } = storeParent()
    if (anchor) sessions.store.saveProviderTurnAnchor(id, 'm2', 'claude-message-uuid', anchor)
    expect((await branch('m2')).branchFromSdkTurnId).toBeUndefined()
  })

  it('that is impossible leaves nothing behind', async () => {
    const { id, branch } = storeParent()
    const untouched = storeParent({})
    await expect(untouched.branch('m2')).rejects.toThrow('Cannot create branch yet')
    await expect(branch('gone')).rejects.toThrow('message gone not found in source session')
    // This attempt passes validation and fails after the branch's messages and files have been
    // stored, so it depends on the cleanup in createSession.
    getOrCreateAgent.mockRejectedValueOnce(new Error('no credentials'))
    await expect(branch('m2')).rejects.toThrow('Could not create branch: no credentials')
    // The workspace comparison only looks at registered sessions, so the parent has to be loaded
    // before a branch from another workspace is tried.
    services.registry.load(id)
    addWorkspace({ name: 'Other', rootPath: join(sessions.folder, 'Other') })
    const options = { branchFromSessionId: id, branchFromMessageId: 'm2' }
    await expect(services.creation.createSession('Other', options)).rejects.toThrow('belongs to a different workspace')
    // Only the two parents are left in the store, so none of the four failed attempts kept a
    // session.
    expect(sessions.store.listSessionIds(sessions.workspace.rootPath)).toEqual([id, untouched.id])
  })
})

describe('what users write', () => {
  // Without an explicit tool name, a message must both name the session and ask for a label or
  // status change. "set the status to done" lacks the first; "Change the stage of this
  // conversation" lacks the second. An automation gets the tools whatever the text says.
  it.each([
    ['请把当前会话状态设为完成', true],
    ['把这个对话打上“客户”标签', true],
    ['Please mark this chat as done', true],
    ['use the set_session_labels tool', true],
    ['set the status to done', false],
    ['Change the stage of this conversation', false],
    ['在本会话里写一份报告', false],
    ['', false],
  ])('offers the metadata tools for "%s": %s', (message, isOffered) => {
    expect(shouldExposeSessionMetadataMutators(message, { startedByAutomation: false })).toBe(isOffered)
    expect(shouldExposeSessionMetadataMutators(message, { startedByAutomation: true })).toBe(true)
  })

  it('becomes a title without mentions and markup', () => {
    // The edit request goes with its content, while the i tags go and leave their word. Mentions
    // may contain spaces, and the gaps they leave shrink to one space.
    const text = '<edit_request>\na <b>\n</edit_request>Fix [file:/a b.txt] <i>now</i> [skill:My team:pdf][source:shop]'
    expect(sanitizeForTitle(text)).toBe('Fix now')
  })

  // The platform is an argument, so both sets of rules are tested on any machine. C:work is
  // refused although it names a drive, as no slash follows the colon.
  it.each([
    ['linux', '/work', undefined],
    ['linux', ' ', 'Path is required.'],
    ['linux', 'C:\\work', 'Windows drive path is not valid on this server. Use a server-side path.'],
    ['linux', '\\\\server\\share', 'UNC path is not valid on this server. Use a server-side path.'],
    ['linux', 'work', 'Path must be absolute (start with /).'],
    ['win32', 'C:/work', undefined],
    ['win32', '\\\\server\\share', undefined],
    ['win32', '/work', 'Unix path is not valid on this server. Use a Windows path (e.g., C:\\...).'],
    ['win32', 'C:work', 'Path must be an absolute Windows path (e.g., C:\\... or \\\\server\\share\\...).'],
  ] as const)('is a working directory on %s: "%s"', (platform, path, reason) => {
    expect(validatePathFormat(path, platform)).toEqual(reason ? { valid: false, reason } : { valid: true })
  })

  it('opens each trusted folder once', () => {
    const docs = join(homedir(), 'docs')
    // The first two entries are the same folder once the tilde is expanded and the last slash
    // dropped, and become one with read-write. The blank path and the bare string are skipped, and
    // /b gets read because it names no access.
    const entries = [{ path: '~/docs/', access: 'read-write' }, { path: docs }, { path: ' ' }, 'x', { path: '/b' }]
    expect(normalizeTrustedDirectories(entries)).toEqual([
      { path: docs, access: 'read-write' },
      { path: '/b', access: 'read' },
    ])
  })
})

// The tool counts with its session prefix but not with any other word in front, and opening a page
// or sending a blank command doesn't take the browser.
it.each([
  ['mcp__session__browser_tool', 'Click @e1', true],
  ['browser_tool', 'open https://example.com', false],
  ['browser_tool', ' ', false],
  ['my_browser_tool', 'click', false],
])('shows the browser as taken when %s does "%s": %s', (toolName, command, isTaken) => {
  expect(shouldActivateBrowserOverlay(toolName, { command })).toBe(isTaken)
})
