/*
 * Runs annotations, sharing, prompt automations, transfers and bundles through the session
 * services, and checks mostly what the store reads back afterwards. Each test opens its own
 * sessions and closes them at the end. Agents and turn runner are replaced: a scripted backend
 * gives the answers, and sendMessage only records its calls, so no turn runs. Both of these live
 * as long as the file, and only the recorded calls are cleared between tests.
 */
import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { MessageAnnotation } from '../../common/sessions/message-annotation'
import type { StoredMessage, StoredSession } from '../../common/sessions/session-types'
import { addLlmConnection } from '../config/llm/llm-connections'
import { loadLabelConfig } from '../config/metadata/label-config'
import type { SessionBundle } from '../config/sessions/session-bundle'
import { ensureSessionDirForPersistence, getSessionPath } from '../config/sessions/session-folders'
import { configureSkillApplicationPort, type SkillApplicationPort } from '../config/skills/skill-port'
import { saveSourceConfig } from '../config/sources/sources'
import { addWorkspace } from '../config/workspaces'
import type { SessionManager } from './session-manager'
import { openSessions, type SessionsOfTest } from './testing/open-sessions'
import { ScriptedBackend } from './testing/scripted-backend'

let sessions: SessionsOfTest
let services: SessionManager
const backend = new ScriptedBackend()
const sendMessage = vi.fn(async () => {})

beforeEach(() => {
  const agents = {
    getOrCreateAgent: async () => backend,
    dropAgent: async () => {},
  }
  sessions = openSessions({ agents, turnRunner: { sendMessage } })
  services = sessions.services
})
afterEach(() => {
  // Clearing forgets the calls but keeps the implementations. Taking the environment back matters
  // for the test without a viewer, which runs after the one that sets its address.
  vi.clearAllMocks()
  vi.unstubAllEnvs()
  sessions.close()
})

const messages: StoredMessage[] = [
  { id: 'm1', type: 'user', content: 'Plan the fair' },
  { id: 'm2', type: 'assistant', content: 'Booked' },
]
/**
 * The default root is read at each call, so it belongs to the sessions of the running test.
 */
const stored = (id: string, rootPath = sessions.workspace.rootPath) => sessions.store.loadSession(rootPath, id)

describe('an annotation', () => {
  // The schema version and the session of the source are wrong on purpose: the service has to put
  // its own in their place. The note stands in the body and in the follow-up, so each letter adds
  // two bytes.
  const annotation = (id: string, note = ''): MessageAnnotation => ({
    id,
    schemaVersion: 7,
    createdAt: 1,
    intent: 'comment',
    body: [{ type: 'note', text: note }],
    target: {
      source: { sessionId: '', messageId: 'm1' },
      selectors: [{ type: 'text-position', start: 0, end: 4 }],
    },
    meta: { followUp: { text: note } },
  })
  async function open() {
    const id = sessions.storeSession({ messages })
    await services.conversations.getSession(id)
    // Looks the session up anew each time, and so shows the list after the latest change.
    const list = () => services.registry.get(id)?.messages[0]?.annotations ?? []
    return { id, list, add: (entry: MessageAnnotation) => services.annotations.addMessageAnnotation(id, 'm1', entry) }
  }

  it('stays with its message, whatever a page says about its place', async () => {
    const { id, list, add } = await open()
    add(annotation('a'))
    add(annotation('b'))
    // Only the intent may take effect as a new value. The id and the version have to be ignored,
    // and the undefined meta removes what was there.
    const patch = { id: 'x', schemaVersion: 9, meta: undefined, intent: 'highlight' } as const
    services.annotations.updateMessageAnnotation(id, 'm1', 'a', patch)
    services.annotations.removeMessageAnnotation(id, 'm1', 'b')
    // The store is read directly below, so what is still waiting to be written has to be on disk
    // first.
    await services.persistence.flushSession(id)
    const [kept] = stored(id)?.messages[0]?.annotations ?? []
    expect(kept).toMatchObject({
      id: 'a',
      schemaVersion: 1,
      intent: 'highlight',
      target: { source: { sessionId: id } },
    })
    expect(kept).not.toHaveProperty('meta')
    // Two additions, one update and one removal make one event each.
    expect(sessions.events).toHaveLength(4)
    expect(sessions.events.at(-1)).toMatchObject({ messageId: 'm1', annotations: list() })
  })

  it('is refused when it has no valid place or is too much', async () => {
    const { id, list, add } = await open()
    const { annotations } = services
    const elsewhere = annotation('b')
    // Names m2 as its place, while it is added to m1.
    elsewhere.target.source.messageId = 'm2'
    add(annotation('a'))
    const size = Buffer.byteLength(JSON.stringify(list()[0]))
    // A note stands twice in an annotation.
    const longest = 'x'.repeat((32_768 - size) / 2)
    // In turn: an id that is taken, a place on another message, four bytes too many, and a size
    // that just fits. Only the last one may get in, which shows that the limit itself is still
    // allowed.
    for (const entry of [annotation('a'), elsewhere, annotation('c', `${longest}xx`), annotation('d', longest)])
      add(entry)
    // No selectors, another message and an unknown id: none of these updates may throw or change
    // which annotations there are.
    annotations.updateMessageAnnotation(id, 'm1', 'a', { target: { ...elsewhere.target, selectors: [] } })
    annotations.updateMessageAnnotation(id, 'm1', 'a', { target: elsewhere.target })
    annotations.updateMessageAnnotation(id, 'm1', 'gone', {})
    expect(list().map(entry => entry.id)).toEqual(['a', 'd'])
    // Two are there already, so n0 to n197 fill the list to 200 and the last two are turned away.
    for (let number = 0; number < 200; number++) add(annotation(`n${number}`))
    expect(list()).toHaveLength(200)
  })
})

describe('sharing', () => {
  it('publishes, renews and withdraws a transcript', async () => {
    const requests: unknown[] = []
    // One status for each request that arrives: the share works, its renewal is too large, the
    // first withdrawal fails and the second works. The renewal before the share sends no request
    // and uses up none.
    const answers = [200, 413, 500, 200]
    const viewer = createServer(async (request, response) => {
      const { method, url } = request
      // A DELETE comes without a body, and parsing that as JSON would fail.
      const { id } = (method === 'DELETE' ? {} : await json(request)) as Partial<StoredSession>
      requests.push([method, url, id])
      // The slash in the id shows that it is encoded in later addresses, as p%2F1.
      response.writeHead(answers.shift() ?? 200).end(JSON.stringify({ id: 'p/1', url: 'https://view/p1' }))
    })
    // Port 0 lets the system pick a free one, so the address can only be set once the server
    // listens.
    await new Promise<void>(resolve => viewer.listen(0, '127.0.0.1', resolve))
    vi.stubEnv('KORVANE_VIEWER_URL', `http://127.0.0.1:${(viewer.address() as AddressInfo).port}/`)
    const id = sessions.storeSession({ messages })
    const { sharing } = services
    try {
      expect(await sharing.updateShare(id)).toEqual({ success: false, error: 'Session not shared' })
      expect(await sharing.shareToViewer(id)).toEqual({ success: true, url: 'https://view/p1' })
      expect(await sharing.updateShare(id)).toEqual({ success: false, error: 'Session file is too large to share' })
      expect(await sharing.revokeShare(id)).toEqual({ success: false, error: 'Failed to revoke share' })
      // A failed withdrawal has to keep the id and the link, or the second attempt would have
      // nothing to withdraw.
      expect(stored(id)).toMatchObject({ sharedId: 'p/1', sharedUrl: 'https://view/p1' })
      expect(await sharing.revokeShare(id)).toEqual({ success: true })
    } finally {
      viewer.close()
    }
    expect(requests).toEqual([
      ['POST', '/s/api', id],
      ['PUT', '/s/api/p%2F1', id],
      ['DELETE', '/s/api/p%2F1', undefined],
      ['DELETE', '/s/api/p%2F1', undefined],
    ])
    expect(stored(id)).not.toHaveProperty('sharedId')
    // Four operations reach the viewer, and each one starts and ends, even where it fails. The
    // refused renewal at the start shows no activity.
    const ongoing = sessions.events.flatMap(event => (event.type === 'async_operation' ? [event.isOngoing] : []))
    expect(ongoing).toEqual([true, false, true, false, true, false, true, false])
  })

  it('says that there is no viewer', async () => {
    expect(await services.sharing.shareToViewer(sessions.storeSession())).toMatchObject({ success: false })
    // An unknown session is reported as such, even though there is no viewer either.
    expect(await services.sharing.shareToViewer('none')).toEqual({ success: false, error: 'Session not found' })
  })
})

it('runs the prompt of an automation in a session with what it mentions', async () => {
  const { workspace } = sessions
  const source = { id: 's', slug: 'shop', name: 'Shop', enabled: true, provider: 'x', type: 'mcp' } as const
  saveSourceConfig(workspace.rootPath, { ...source, mcp: { transport: 'stdio', command: 'shop' } })
  // This port knows every skill but 'gone', so it knows 'shop' too. That 'shop' ends up among the
  // sources alone shows that a source goes before a skill of the same slug.
  const get = (_: string, slug: string) => (slug === 'gone' ? null : { slug })
  configureSkillApplicationPort({ get, list: () => [] } as unknown as SkillApplicationPort)
  const prompt = 'Compare the orders of this week with those of the last one'
  const mentions = ['shop', 'report', 'gone']
  const { sessionId } = await services.automations.executePromptAutomation(workspace, {
    prompt,
    mentions,
    labels: ['weekly'],
  })
  // The prompt has 58 characters, so the name takes the first 50 and adds dots. Without a mode in
  // the request the session is 'safe', and 'gone', which is neither source nor skill, is dropped
  // without an error.
  expect(stored(sessionId)).toMatchObject({
    name: `Automation: ${prompt.slice(0, 50)}...`,
    permissionMode: 'safe',
    labels: ['weekly'],
    enabledSourceSlugs: ['shop'],
    allowedSkillSlugs: ['report'],
    triggeredBy: { timestamp: expect.any(Number) },
  })
  // The label wasn't set up by the test, so the automation has to add it to the workspace's
  // labels.
  expect(loadLabelConfig(workspace.rootPath).labels.map(({ id }) => id)).toContain('weekly')
  expect(sendMessage).toHaveBeenCalledWith(sessionId, prompt, undefined, { skillSlugs: ['report'] })
})

it('takes the summary of a conversation to another workspace', async () => {
  const target = addWorkspace({ name: 'Fair', rootPath: join(sessions.folder, 'Fair') })
  const { transfer } = services
  const source = sessions.storeSession({ messages, name: 'Trade fair', permissionMode: 'ask' })
  const empty = sessions.storeSession()
  // The spaces around the answer must be gone in the imported summary.
  backend.miniAnswer = ' The fair is booked. '
  const { id } = sessions.workspace
  // Both give null: a session asked for under a workspace that isn't its own, and one without
  // messages to sum up.
  expect(await transfer.exportRemoteSessionTransfer(source, target.id)).toBeNull()
  expect(await transfer.exportRemoteSessionTransfer(empty, id)).toBeNull()
  const payload = await transfer.exportRemoteSessionTransfer(source, id)
  expect(backend.miniPrompts.at(-1)).toContain('User: Plan the fair\n\nAssistant: Booked')

  // The round trip through JSON treats the payload as if it had travelled between machines, so it
  // can't rely on anything but plain data. The messages stay behind, and the summary is marked as
  // not yet applied.
  const { sessionId } = await transfer.importRemoteSessionTransfer(target.id, JSON.parse(JSON.stringify(payload)))
  expect(stored(sessionId, target.rootPath)).toMatchObject({
    name: 'Trade fair',
    permissionMode: 'ask',
    messages: [],
    transferredSessionSummary: 'The fair is booked.',
    transferredSessionSummaryApplied: false,
  })
  // A summary of nothing but spaces counts as missing.
  const invalid = transfer.importRemoteSessionTransfer(target.id, { summary: ' ' })
  await expect(invalid).rejects.toThrow('Invalid remote session transfer payload')
})

describe('a bundle', () => {
  const file = { relativePath: 'attachments/plan.txt', contentBase64: 'UGxhbg==', size: 4 }
  // The message names the folder of the old session, so an import under a new id has a path to
  // rewrite. The given header wins over the defaults.
  function bundleOf(header: Partial<StoredSession> = {}, files: SessionBundle['files'] = [file]) {
    const content = `See ${getSessionPath('', 'old')}/attachments/plan.txt`
    const fields = { id: 'old', createdAt: 5, sdkSessionId: 'sdk-1', sharedId: 'p1', ...header }
    return { version: 1, session: { header: fields, messages: [{ id: 'm1', type: 'user', content }] }, files }
  }
  const take = (bundle: unknown, mode: 'move' | 'fork') =>
    services.bundles.importSession(sessions.workspace.id, bundle, mode)
  const addConnection = (slug: string) =>
    addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'api_key', createdAt: 1 })

  it('moves a session with its files, and says what is missing', async () => {
    const bundle = bundleOf({ llmConnection: 'gone', connectionLocked: true, enabledSourceSlugs: ['shop'] })
    // A missing source or connection is a warning and doesn't stop the move.
    expect(await take(bundle, 'move')).toEqual({
      sessionId: 'old',
      warnings: [
        'Sources not available in target workspace: shop',
        'LLM connection "gone" not found in target — session will use default',
      ],
    })
    // The id, creation time and SDK session stay, while the SDK's folder becomes the root of this
    // workspace. The share isn't taken along.
    expect(stored('old')).toMatchObject({ createdAt: 5, sdkSessionId: 'sdk-1', sdkCwd: sessions.workspace.rootPath })
    expect(stored('old')).not.toHaveProperty('llmConnection')
    expect(stored('old')).not.toHaveProperty('sharedId')
    expect(existsSync(join(getSessionPath('', 'old'), file.relativePath))).toBe(true)
    // A move keeps its id, so a second one finds it taken.
    await expect(take(bundle, 'move')).rejects.toThrow('Session old already exists in target workspace')

    const exported = await services.bundles.exportSession('old', sessions.workspace.id)
    expect(exported?.files).toMatchObject([file])
    // The fork comes from the session that was just moved here. It gets a new id, and the path in
    // its message has to follow.
    const { sessionId } = await take(exported, 'fork')
    expect(stored(sessionId)?.messages[0]?.content).toBe(`See ${getSessionPath('', sessionId)}/attachments/plan.txt`)
    // Both would hear each other in one conversation.
    expect(stored(sessionId)).toMatchObject({
      branchFromSessionId: 'old',
      branchFromMessageId: exported?.session.messages.at(-1)?.id,
    })
    expect(stored(sessionId)).not.toHaveProperty('sdkSessionId')
  })

  // Here the original isn't in the workspace, so a fork may go on with the SDK session, provided
  // its connection is known. The foreign working directory is dropped in both cases.
  it.each([
    { known: ['main'], resumes: true },
    { known: ['other'], resumes: false },
  ])('resumes the conversation of its copy when $known are known: $resumes', async ({ known, resumes }) => {
    known.forEach(addConnection)
    const { sessionId } = await take(bundleOf({ llmConnection: 'main', workingDirectory: '/theirs' }), 'fork')
    const { sdkSessionId, llmConnection, workingDirectory } = stored(sessionId) ?? {}
    expect([sdkSessionId, llmConnection, workingDirectory]).toEqual(
      resumes ? ['sdk-1', 'main', undefined] : [undefined, undefined, undefined],
    )
  })

  // The table is built before beforeEach has opened any sessions, so each bundle is made by a
  // function within its test. In the last row the first file is written before the second fails,
  // because plan.txt can't also be a folder; the cleanup then has something to remove.
  it.each([
    ['no session', () => ({}), 'Invalid session bundle'],
    ['an id that leaves the folder', () => bundleOf({ id: '../x' }), 'Invalid session bundle'],
    [
      'a file that leaves the folder',
      () => bundleOf({}, [{ ...file, relativePath: '../x' }]),
      'Path traversal detected',
    ],
    [
      'a file that cannot be written',
      () => bundleOf({}, [file, { ...file, relativePath: 'attachments/plan.txt/x' }]),
      'Path escapes',
    ],
  ])('with %s leaves nothing behind', async (_, makeBundle, message) => {
    await expect(take(makeBundle(), 'move')).rejects.toThrow(message)
    expect(sessions.store.listSessionIds(sessions.workspace.rootPath)).toEqual([])
    expect(existsSync(getSessionPath('', 'old'))).toBe(false)
    // The same id can be imported afterwards, which a leftover folder or record could prevent.
    expect(await take(bundleOf(), 'move')).toEqual({ sessionId: 'old' })
  })

  it('is not made of a session that works', async () => {
    const id = sessions.storeSession({ messages })
    // With the folder in place, the null can't come from a missing one, only from the running
    // turn.
    ensureSessionDirForPersistence({ id, workspaceRootPath: sessions.workspace.rootPath })
    const session = services.registry.load(id)
    Object.assign(session ?? {}, { turnPhase: 'running' })
    expect(await services.bundles.exportSession(id, sessions.workspace.id)).toBeNull()
  })
})
