import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { NOTICES } from '../../../common/sessions/notices'
import { parseError } from '../../../common/sessions/parse-error'
import type { SessionEventOf } from '../../../common/sessions/session-events'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { AgentEvent, AgentEventOf } from '../../agent/events/agent-event'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { registerGlobalWorkspaceToolCallbacks } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { ManagedSession } from '../records/managed-session'
import type { SessionManager } from '../session-manager'
import { setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'

let sessions: SessionsOfTest
let services: SessionManager
let session: ManagedSession
const attemptAuthRetry = vi.fn(() => false)
const retryAfterActivation = vi.fn()

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  sessions = openSessions({ retries: { attemptAuthRetry, retryAfterActivation } })
  process.env.KORVANE_TRACE_OPERATIONS = '0'
  services = sessions.services
  const loaded = services.registry.load(sessions.storeSession({ sdkSessionId: 'sdk-1' }))
  if (!loaded) throw new Error('No session')
  session = loaded
  await services.conversations.ensureMessagesLoaded(session)
  startTurn()
})
afterEach(() => {
  vi.useRealTimers()
  vi.clearAllMocks()
  sessions.close()
})

function startTurn(): void {
  services.turnState.claim(session)
  services.turnState.start(session, { lastSent: { message: 'Hello' } })
  services.turnState.startChat(session)
}

async function play(...events: AgentEvent[]): Promise<void> {
  for (const event of events) await services.events.processEvent(session, event)
}

const text = (content: string, turnId = 'msg_1'): AgentEvent => ({ type: 'text_delta', text: content, turnId })
const finalText = (content: string, turnId = 'msg_1'): AgentEvent => ({
  type: 'text_complete',
  text: content,
  isIntermediate: false,
  lane: 'response',
  turnId,
})
const start = (toolName: string, input = {}, fields: Partial<AgentEventOf<'tool_start'>> = {}): AgentEvent => ({
  type: 'tool_start',
  toolName,
  toolUseId: 'call-1',
  input,
  turnId: 'msg_1',
  ...fields,
})
const result = (toolName: string, content: string, fields: Partial<AgentEventOf<'tool_result'>> = {}): AgentEvent => ({
  type: 'tool_result',
  toolName,
  toolUseId: 'call-1',
  result: content,
  isError: false,
  turnId: 'msg_1',
  ...fields,
})
const lastMessage = (): Readonly<SessionMessage> | undefined => session.messages.at(-1)

describe('text', () => {
  it('reaches the pages in batches', async () => {
    await play(text('Once '), text('upon '), text('a time'))
    expect(sessions.events).toEqual([])
    vi.advanceTimersByTime(50)
    await play(text('.'))
    vi.advanceTimersByTime(50)
    expect(sessions.events.map(event => event.type === 'text_delta' && event.delta)).toEqual(['Once upon a time', '.'])
  })

  it('was narration when a tool call follows', async () => {
    await play(text('Let me look.'), start('Read', { file_path: 'a.txt' }))
    expect(sessions.events).toMatchObject([
      { type: 'text_delta', delta: 'Let me look.', isIntermediate: true, lane: 'narration' },
      { type: 'tool_start' },
    ])
  })

  it('is on disk, with its anchor and its task, before the pages see it as finished', async () => {
    const order: string[] = []
    setSessionRuntimeHooks({ bindWorkspaceTaskProviderTurn: turn => void order.push(`bind ${turn.providerTurnId}`) })
    const send = services.publisher.send.bind(services.publisher)
    services.publisher.send = (target, event) => {
      const stored = sessions.store.loadSession(sessions.workspace.rootPath, session.id)?.messages.at(-1)
      order.push(`${event.type} ${stored?.content}`)
      send(target, event)
    }
    await play(finalText('Done.', 'msg_7'))
    expect(order).toEqual(['bind msg_7', 'text_complete Done.'])
    const messageId = lastMessage()?.id ?? ''
    expect(sessions.store.getProviderTurnAnchor(session.id, messageId, 'claude-message-uuid')).toEqual({
      anchorId: 'msg_7',
      sdkSessionId: 'sdk-1',
    })
  })

  it('is withheld while written files are not delivered, where they can be', async () => {
    registerGlobalWorkspaceToolCallbacks({})
    const run = { workspaceId: session.workspace.id, sessionId: session.id }
    const { outputsFolderPath } = resolveAgentSessionFolders(run)
    await play(start('Write', { file_path: `${outputsFolderPath}/report.md` }), result('Write', 'ok'))
    const eventCount = sessions.events.length
    await play(text('Here is '), finalText('Here is your report.'))
    vi.advanceTimersByTime(50)
    expect(sessions.events.length).toBe(eventCount)
    expect(lastMessage()?.role).toBe('tool')
    expect(session.messageQueue).toMatchObject([{ options: { internal: true } }])

    Object.assign(session, { systemPromptPreset: 'mini' })
    session.finalFileDeliveryGuard.reset()
    await play(start('Write', { file_path: `${outputsFolderPath}/report.md` }), result('Write', 'ok'))
    await play(finalText('It lies there.'))
    expect(lastMessage()?.content).toBe('It lies there.')
  })

  it('of a stopped answer stays, and the whole answer takes its place if it still comes', async () => {
    await play(text('The answer is'))
    expect(services.events.getStreamedMessage(session)).toMatchObject({
      id: 'assistant-msg_1',
      content: 'The answer is',
      isPending: true,
    })
    expect(sessions.eventTypes()).toEqual(['text_delta'])
    services.events.keepStreamedText(session)
    expect(session.messages).toMatchObject([{ role: 'assistant', content: 'The answer is' }])
    expect(services.events.getStreamedMessage(session)).toBeUndefined()
    await play(finalText('The answer is 42.'))
    expect(session.messages).toMatchObject([{ role: 'assistant', content: 'The answer is 42.' }])
    await play(text('Next', 'msg_2'), finalText('Next', 'msg_2'))
    expect(session.messages.map(({ content }) => content)).toEqual(['The answer is 42.', 'Next'])
  })
})

describe('tool calls', () => {
  it('are on disk while they run', async () => {
    await play(start('Bash', { command: './pay' }))
    vi.advanceTimersByTime(500)
    const stored = sessions.store.loadSession(sessions.workspace.rootPath, session.id)?.messages
    expect(stored).toMatchObject([{ toolName: 'Bash', toolStatus: 'executing' }])
  })

  it('are announced again with their input, and repeated results only when they differ', async () => {
    await play(start('Bash'), start('Bash', { command: 'ls' }, { intent: 'List' }), start('Bash', { command: 'ls' }))
    await play(result('Bash', 'a.txt'), result('Bash', 'a.txt'), result('Bash', 'b.txt'))
    expect(sessions.eventTypes()).toEqual(['tool_start', 'tool_start', 'tool_result', 'tool_result'])
    expect(session.messages).toMatchObject([
      {
        toolInput: { command: 'ls' },
        toolIntent: 'List',
        toolDisplayMeta: { displayName: 'Terminal', category: 'native' },
        toolResult: 'b.txt',
        toolStatus: 'completed',
      },
    ])
  })

  const images = JSON.stringify({ images: [{ path: '/a.png' }, { path: '/b.png' }, { path: '/a.png' }] })
  const long = 'x'.repeat(200_001)
  it.each([
    ['failed by its text', 'Read', ' Error: no such file', { toolStatus: 'error', isError: true }],
    ['made pictures', 'official_image_generate', images, { toolResult: '2 张图片已生成，已登记为工作区产物。' }],
    [
      'said too much',
      'Read',
      long,
      {
        toolResult: `${long.slice(1)}\n\n[Truncated for storage: ${(200_001).toLocaleString()} chars total]`,
      },
    ],
  ])('without a start are kept too: one that %s', async (_case, toolName, content, expected) => {
    await play(result(toolName, content))
    expect(lastMessage()).toMatchObject({ role: 'tool', toolName, ...expected })
  })

  it('of a subagent end with it', async () => {
    await play(
      start('Task', { prompt: 'Look around' }, { toolUseId: 'parent' }),
      start('Read', { file_path: 'a' }, { toolUseId: 'child', parentToolUseId: 'parent' }),
      result('Task', 'Found it', { toolUseId: 'parent' }),
    )
    expect(session.messages.map(({ toolStatus }) => toolStatus)).toEqual(['completed', 'completed'])
    expect(sessions.events.at(-1)).toMatchObject({ type: 'tool_result', toolUseId: 'child', parentToolUseId: 'parent' })
  })

  it('that started an app run settle with its receipt', async () => {
    await play(start('mcp__workspace__run_app', { appCode: 'crm' }), result('mcp__workspace__run_app', 'Started'))
    const receipts = services.receipts
    receipts.publishToolReceipt(session.id, {
      taskId: 't',
      toolUseId: 'call-1',
      status: 'failed',
      summary: 'No login',
    })
    expect(lastMessage()).toMatchObject({ toolStatus: 'error', toolResult: 'No login' })
    expect(sessions.events.at(-1)).toMatchObject({ type: 'tool_receipt', taskId: 't', status: 'failed' })
  })
})

describe('notices', () => {
  it('of a compacted conversation stay in the transcript', async () => {
    await play({ type: 'usage_update', usage: { inputTokens: 10, contextWindow: 100 } })
    await play({ type: 'status', message: NOTICES.compacting })
    await play({ type: 'info', message: NOTICES.compacted })
    expect(sessions.events).toMatchObject([
      { type: 'usage_update', tokenUsage: { inputTokens: 10, contextWindow: 100 } },
      { type: 'status', statusType: 'compacting' },
      { type: 'usage_update', tokenUsage: { inputTokens: 10, contextWindow: 100 } },
      { type: 'info', statusType: 'compaction_complete', timestamp: lastMessage()?.timestamp },
    ])
  })

  it('of a failed sign-in are shown only when the message is not sent again', async () => {
    const failure: AgentEvent = { type: 'typed_error', error: parseError('401 Unauthorized') }
    attemptAuthRetry.mockReturnValueOnce(true)
    await play(failure)
    expect(session.messages).toEqual([])
    await play(failure)
    expect(sessions.events).toMatchObject([{ type: 'typed_error', error: { code: 'invalid_api_key' } }])
  })

  it('leave what the answer had said until then', async () => {
    await play(
      { type: 'text_delta', text: 'Half of it', turnId: 'a' },
      { type: 'error', message: NOTICES.emptyMessage },
    )
    expect(session.messages.map(({ role, content }) => [role, content])).toEqual([
      ['assistant', 'Half of it'],
      ['error', NOTICES.emptyMessage],
    ])
  })

  it('that only echo a stop are dropped', async () => {
    services.turnState.requestStop(session)
    await play({ type: 'typed_error', error: parseError('Request was aborted.') })
    services.turnState.handOff(session)
    const error = { code: 'network_error', title: 'Offline', message: 'No connection', actions: [], canRetry: true }
    await play({ type: 'error', message: NOTICES.emptyMessage }, { type: 'typed_error', error } as AgentEvent)
    expect(sessions.events).toEqual([])
    startTurn()
    await play({ type: 'typed_error', error } as AgentEvent)
    expect(lastMessage()).toMatchObject({ role: 'error', content: 'No connection', errorCanRetry: true })
  })

  it('add up what the turns cost', async () => {
    const usage = { inputTokens: 100, outputTokens: 10, cacheReadTokens: 5, cacheCreationTokens: 0, costUsd: 0.5 }
    await play({ type: 'complete', usage }, { type: 'complete', usage: { ...usage, inputTokens: 120 } })
    expect(session.tokenUsage).toMatchObject({ inputTokens: 120, outputTokens: 20, totalTokens: 140, costUsd: 1 })
  })

  it('of an activated source send the message again', async () => {
    await play({ type: 'source_activated', sourceSlug: 'crm', originalMessage: 'Who is new?' })
    expect(retryAfterActivation).toHaveBeenCalledWith(session)
    const event: Partial<SessionEventOf<'source_activated'>> = { type: 'source_activated', sourceSlug: 'crm' }
    expect(sessions.events).toMatchObject([event])
  })
})
