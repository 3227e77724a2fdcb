import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AuthRequest, PermissionRequest, UserInputRequest } from '../../../common/sessions/session-requests'
import type { StoredMessage } from '../../../common/sessions/session-types'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import { loadSource, saveSourceConfig } from '../../config/sources/sources'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import type { AgentFields } from '../agents/agent-fields'
import type { ManagedSession } from '../records/managed-session'
import type { SessionManager } from '../session-manager'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { ScriptedBackend } from '../testing/scripted-backend'
import type { TurnFields } from '../turns/turn-fields'

let sessions: SessionsOfTest
let services: SessionManager
const sendMessage = vi.fn(async () => {})

beforeEach(() => {
  sessions = openSessions({ turnRunner: { sendMessage } })
  services = sessions.services
  vi.stubEnv('DRELLIS_CONFIG_DIR', sessions.folder)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.clearAllMocks()
  sessions.close()
})

function openWithAgent(messages: StoredMessage[] = []): { session: ManagedSession; backend: ScriptedBackend } {
  const session = services.registry.load(sessions.storeSession({ messages }))
  if (!session) throw new Error('No session')
  const backend = new ScriptedBackend()
  const fields: AgentFields & Pick<TurnFields, 'isProcessing'> = session
  Object.assign(fields, { agent: backend, isProcessing: true })
  return { session, backend }
}

describe('a question to the user', () => {
  const question = (requestId: string, createdAt = '2026-01-01'): UserInputRequest => ({
    requestId,
    createdAt,
    expiresAt: '',
    sessionId: '',
    questions: [],
  })
  const answers = [{ questionId: 'q1', text: 'Yes' }]

  it('is answered once, by its own session', async () => {
    const [{ session }, { session: other }] = [openWithAgent(), openWithAgent()]
    const answer = services.userInput.requestUserInput(session.id, question('a'))
    const respond = (id: string) => services.userInput.respondToUserInput(id, 'a', { requestId: 'x', answers })
    expect([respond(other.id), respond(session.id), respond(session.id)]).toEqual([false, true, false])
    expect(await answer).toEqual({ requestId: 'a', answers })
    expect(sessions.events).toMatchObject([
      { type: 'user_input_request', request: { sessionId: session.id } },
      { type: 'user_input_resolved', requestId: 'a' },
    ])
  })

  it('releases the tool after ten minutes, and earlier when it is asked again or the turn ends', async () => {
    vi.useFakeTimers()
    const { session } = openWithAgent()
    const ask = (requestId: string, createdAt?: string) =>
      services.userInput.requestUserInput(session.id, question(requestId, createdAt))
    const [replaced, expiring] = [ask('a'), ask('a')]
    const cancelled = { requestId: 'a', cancelled: true, answers: [] }
    expect(await replaced).toEqual(cancelled)
    vi.advanceTimersByTime(600_000)
    expect(await expiring).toEqual(cancelled)
    expect(services.userInput.respondToUserInput(session.id, 'a', { requestId: 'a', answers })).toBe(false)

    const open = [ask('b', '2026-01-03'), ask('c', '2026-01-02')]
    expect(services.userInput.getPendingUserInputRequest(session.id)?.requestId).toBe('b')
    services.userInput.clearPendingUserInputRequestsForSession(session.id)
    expect((await Promise.all(open)).map(({ cancelled }) => cancelled)).toEqual([true, true])
    expect(services.userInput.getPendingUserInputRequest(session.id)).toBeNull()
  })
})

describe('a permission', () => {
  const command = 'installer -pkg /tmp/app.pkg -target /'
  const admin: PermissionRequest = {
    requestId: 'perm-1',
    toolName: 'Bash',
    command,
    description: '',
    type: 'admin_approval',
  }
  /** Lines are written in the background; the folder can't be removed while one is on its way. */
  const audited = (lastEntry: string) =>
    vi.waitFor(async () => {
      const audit = await readFile(join(sessions.folder, 'logs', 'privileged-actions.jsonl'), 'utf8')
      expect(audit.trim().split('\n').at(-1)).toContain(lastEntry)
    })
  const asked = () => sessions.events.flatMap(event => (event.type === 'permission_request' ? [event.request] : []))

  it('goes from the agent to the user and back, as long as its turn runs', () => {
    const { session, backend } = openWithAgent()
    const request: PermissionRequest = { ...admin, type: 'bash' }
    services.permissions.requestPermission(session, request)
    services.permissions.requestPermission(session, { ...request, requestId: 'perm-2' })
    expect(asked().map(({ sessionId }) => sessionId)).toEqual([session.id, session.id])
    expect(services.permissions.respondToPermission(session.id, 'perm-1', true, true)).toBe(true)
    expect(backend.permissionAnswers).toEqual([{ requestId: 'perm-1', allowed: true, alwaysAllow: true }])
    expect(services.permissions.getPendingPermissions(session.id)).toMatchObject([{ requestId: 'perm-2' }])
    const turn: Pick<TurnFields, 'processingGeneration'> = session
    turn.processingGeneration += 1
    expect(services.permissions.getPendingPermissions(session.id)).toEqual([])
  })

  it("keeps the administrator's check when an answer names the wrong session", async () => {
    vi.useFakeTimers()
    const [{ session, backend }, other] = [openWithAgent(), openWithAgent()]
    services.permissions.requestPermission(session, admin)
    services.permissions.respondToPermission(other.session.id, 'perm-1', true, false)
    vi.advanceTimersByTime(121_000)
    expect(services.permissions.respondToPermission(session.id, 'perm-1', true, false)).toBe(false)
    expect(backend.permissionAnswers).toEqual([{ requestId: 'perm-1', allowed: false, alwaysAllow: false }])
    vi.useRealTimers()
    await audited('privileged_request_expired')
  })

  it.each([
    { minutes: 0, lasts: 0 },
    { minutes: 0.5, lasts: 1 },
    { minutes: 120, lasts: 60 },
  ])('is remembered for $lasts minutes when $minutes are asked for', async ({ minutes, lasts }) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const { session, backend } = openWithAgent()
    const { permissions } = services
    permissions.requestPermission(session, admin)
    permissions.respondToPermission(session.id, 'perm-1', true, false, { rememberForMinutes: minutes })
    vi.setSystemTime(Date.now() + lasts * 60_000)
    permissions.requestPermission(session, { ...admin, requestId: 'perm-2' })
    vi.setSystemTime(Date.now() + 1)
    permissions.requestPermission(session, { ...admin, requestId: 'perm-3' })
    const isRemembered = lasts > 0
    expect(asked().map(({ requestId }) => requestId)).toEqual(
      isRemembered ? ['perm-1', 'perm-3'] : ['perm-1', 'perm-2', 'perm-3'],
    )
    expect(backend.permissionAnswers).toHaveLength(isRemembered ? 2 : 1)
    await audited(isRemembered ? 'privileged_remember_window_expired' : '"requestId":"perm-3"')
  })
})

describe('a source that needs the user', () => {
  const waiting: StoredMessage = {
    id: 'm1',
    type: 'auth-request',
    authRequestId: 'r1',
    authSourceSlug: 'shop',
    authStatus: 'pending',
  }
  function addSource(fields: Partial<FolderSourceConfig>) {
    const { rootPath } = sessions.workspace
    const base = { id: 'shop', slug: 'shop', name: 'Shop', enabled: true, provider: 'shop', type: 'api' } as const
    saveSourceConfig(rootPath, { ...base, ...fields })
    return () => loadSource(rootPath, 'shop')
  }
  const api = { baseUrl: 'https://shop.example', authType: 'header' } as const

  it.each([
    { mode: 'header', api, response: { value: 'k1' }, credential: 'k1' },
    {
      mode: 'basic',
      api: { ...api, authType: 'basic' },
      response: { username: 'ada', password: 'pw' },
      credential: { username: 'ada', password: 'pw' },
    },
    {
      mode: 'multi-header',
      api: { ...api, headerNames: ['X-A'] },
      response: { headers: { 'X-A': '1' } },
      credential: { 'X-A': '1' },
    },
  ] as const)('can use a typed credential of mode $mode, also after a restart', async ({ mode, ...sample }) => {
    const source = addSource({ api: { ...sample.api, headerNames: ['X-A'] } })
    const id = sessions.storeSession({ messages: [{ ...waiting, authCredentialMode: mode }] })
    expect(await services.auth.respondToCredential(id, 'r1', sample.response)).toBe(true)
    const loaded = source()
    expect(loaded?.config.isAuthenticated).toBe(true)
    expect(loaded && (await getSourceCredentialManager().getApiCredential(loaded))).toEqual(sample.credential)
    expect(sendMessage).toHaveBeenCalledWith(id, 'Authentication completed for shop. Credentials have been saved.')
    await services.persistence.flushSession(id)
    const stored = sessions.store.loadSession(sessions.workspace.rootPath, id)
    expect(stored).toMatchObject({ enabledSourceSlugs: ['shop'], messages: [{ authStatus: 'completed' }] })
    expect(await services.auth.respondToCredential(id, 'r1', sample.response)).toBe(false)
    expect(sendMessage).toHaveBeenCalledTimes(1)
  })

  it('lets the conversation go on when the user declines or the credential is empty', async () => {
    addSource({ api })
    const ids = [1, 2].map(() => sessions.storeSession({ messages: [waiting] }))
    await services.auth.respondToCredential(ids[0] ?? '', 'r1', { cancelled: true })
    await services.auth.respondToCredential(ids[1] ?? '', 'r1', { value: '' })
    expect(sendMessage.mock.calls).toEqual([
      [ids[0], 'Authentication cancelled for shop.'],
      [ids[1], 'Authentication failed for shop: Failed to save credentials'],
    ])
  })

  it('is signed in to by the program, and the account is told', async () => {
    addSource({ api: { ...api, authType: 'oauth' } })
    const authenticate = vi
      .spyOn(getSourceCredentialManager(), 'authenticate')
      .mockResolvedValue({ success: true, email: 'Sales team' })
    const { session, backend } = openWithAgent([waiting])
    await services.conversations.ensureMessagesLoaded(session)
    const request: AuthRequest = {
      requestId: 'r1',
      type: 'oauth-slack',
      sessionId: session.id,
      sourceSlug: 'shop',
      sourceName: 'Shop',
    }
    services.auth.startSignIn(session, request)
    await vi.waitFor(() => expect(sendMessage).toHaveBeenCalled())
    authenticate.mockRestore()
    expect(sendMessage.mock.calls).toEqual([
      [
        session.id,
        'Authentication completed for shop. Connected to workspace: Sales team. Credentials have been saved.',
      ],
    ])
    expect(backend.told).toEqual([{ operation: 'markSourceUnseen', value: 'shop' }])
    expect(sessions.eventTypes()).toEqual(['auth_completed', 'sources_changed'])
  })

  it('brings back every conversation that still waits for it', async () => {
    const later = { id: 'm2', type: 'user', content: 'Never mind' } as const
    const [waits, movedOn] = [
      sessions.storeSession({ messages: [waiting] }),
      sessions.storeSession({ messages: [waiting, later] }),
    ]
    for (const id of [waits, movedOn]) await services.conversations.getSession(id)
    await services.auth.completeRequestsForSource(sessions.workspace.id, 'shop')
    expect(sendMessage.mock.calls.map(([id]: unknown[]) => id)).toEqual([waits])
  })
})
