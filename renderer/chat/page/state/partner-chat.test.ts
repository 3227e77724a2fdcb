/*
 * Tests a partner's chat with its real stores, while the bridge on `window` is replaced by
 * questions that wait in `asked`. `open` starts a chat, the code under test asks, and `answer`
 * settles one question by method name, so each test decides the order in which replies arrive. An
 * unanswered question simply stays pending, which is how a silent service is played. The task
 * store is shared by all tests and is cleared after each.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAITaskStore } from '../../../conversation/store/task-store'
import type { AITaskUpdateEvent } from '../../../shell/bridge/task-records'
import { draftOf } from '../../composer/draft'
import { createPartnerChat } from './partner-chat'

// The main process answers when the test says so.
type Answer = { name: string; args: unknown[]; resolve: (value: unknown) => void; reject: (error: Error) => void }
let asked: Answer[] = []
let ends: (() => void)[] = []

const api = () =>
  new Proxy(
    {},
    {
      // Methods that start with `on` subscribe and hand back an empty unsubscribe function. Any
      // other name becomes a method that records its call and waits.
      get: (_, name: string) =>
        /^on/.test(name)
          ? () => () => {}
          : (...args: unknown[]) => new Promise((resolve, reject) => void asked.push({ name, args, resolve, reject })),
    },
  )

beforeEach(() => {
  asked = []
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  // Each API gets its own proxy, but all of them record into the one `asked` list, so the method
  // name alone identifies a question.
  const names = [
    'aiApi',
    'workspaceSessionApi',
    'runnableAgentApi',
    'digitalHumanTemplateApi',
    'digitalHumanRuntimeApi',
    'genericChannelBridge',
  ]
  vi.stubGlobal('window', { location: { href: '' }, ...Object.fromEntries(names.map(name => [name, api()])) })
})
afterEach(() => {
  // Some tests have ended a chat themselves, so its `end` runs a second time here and must bear
  // that.
  for (const end of ends) end()
  ends = []
  useAITaskStore.getState().clearCurrentTask()
  vi.unstubAllGlobals()
})

const open = (wkpCode: string) => {
  const chat = createPartnerChat(wkpCode)
  const end = chat.start()
  ends.push(end)
  return { chat, end }
}

/** Answers the oldest question of that name, of one partner where several ask. */
async function answer(name: string, value: unknown, wkpCode?: string) {
  const find = () => asked.find(question => question.name === name && (!wkpCode || question.args[0] === wkpCode))
  // `expect.fail` throws, which makes `waitFor` try again; its text is seen if the question never
  // comes.
  const question = await vi.waitFor(() => find() ?? expect.fail(`Nobody asks for ${name}.`))
  // Taken off the list, so the next call with this name reaches the next question.
  asked.splice(asked.indexOf(question), 1)
  if (value instanceof Error) question.reject(value)
  else question.resolve(value)
  // Lets the code that awaited this answer run on, and ask its next question, before the test
  // looks.
  await new Promise(resolve => setImmediate(resolve))
}

/**
 * Models come both as plain strings and as objects with an id; the first test expects both as ids,
 * `m1` and `m2`.
 */
const CONNECTIONS = { defaultSlug: 'a', connections: [{ slug: 'a', models: ['m1', { id: 'm2' }], defaultModel: 'm2' }] }
const session = (id: string, messages: unknown[] = []) => ({
  id,
  name: id,
  messages,
  lastMessageAt: 1,
  permissionMode: 'allow-all',
})

/** Each part of the page that needs the workspace asks for it. */
async function findWorkspace() {
  // Answers once at least, then goes on as long as another part still waits.
  do await answer('findSessionWorkspace', { id: 'w1' })
  while (asked.some(({ name }) => name === 'findSessionWorkspace'))
}

it('opens the last conversation while the cloud is still silent', async () => {
  localStorage.setItem('ai-workbench:last-session:w1', 's2')
  const { chat } = open('w1')
  await answer('getConnectionsWithDefault', CONNECTIONS)
  await findWorkspace()
  await answer('getSessionsPage', { items: [session('s1'), session('s2')] })
  // The list alone isn't enough: the page wakes when the conversation itself has come.
  expect(chat.partner.state.isWaking).toBe(true)
  await answer('getSession', session('s2'))
  // The remembered s2 is opened, although s1 stands first in the list.
  expect(useAITaskStore.getState().currentTask?.id).toBe('s2')
  expect(chat.partner.state).toMatchObject({ isWaking: false, selectedModel: 'm2', availableModels: ['m1', 'm2'] })
  // Still among the open questions, so waking didn't wait for its answer.
  expect(asked.some(({ name }) => name === 'ensureManagedLlmConnection')).toBe(true)
})

// An empty list proves that s2 is gone. A failed one proves nothing, so the id is kept for the
// next time. The page stops waking in both cases.
it.each([
  ['forgets it after a list without it', { items: [] }, null],
  ['remembers it when there was no list', new Error('locked'), 's2'],
])('with a last conversation that is gone: %s', async (_, list, remembered) => {
  localStorage.setItem('ai-workbench:last-session:w1', 's2')
  const { chat } = open('w1')
  await answer('getConnectionsWithDefault', CONNECTIONS)
  await findWorkspace()
  await answer('getSessionsPage', list)
  expect(chat.partner.state.isWaking).toBe(false)
  expect(localStorage.getItem('ai-workbench:last-session:w1')).toBe(remembered)
})

it('shows nothing of partners that were left before they answered', async () => {
  const left = ['w1', 'w2'].map(wkpCode => {
    const { chat, end } = open(wkpCode)
    end()
    return chat
  })
  const { chat } = open('w3')
  // The open partner is answered first, so that the late answers of w2 and w1 would overwrite it
  // if they were let through.
  for (const wkpCode of ['w3', 'w2', 'w1']) {
    await answer('getWorkspaceContext', { workspace: { wkpCode, wkpName: wkpCode, apps: [] } }, wkpCode)
  }
  expect(chat.partner.state.context?.wkpName).toBe('w3')
  expect(left.map(({ partner }) => partner.state.context)).toEqual([null, null])
})

it('shows a change of apps or connectors that ends after the user has left the partner and come back', async () => {
  const { chat: left, end } = open('w1')
  end()
  // Drops the questions of the chat that was left; otherwise `answer` would find those first,
  // being older.
  asked = []
  const { chat } = open('w1')
  ends.push(chat.connectors.start())
  await answer('getWorkspaceContext', { workspace: { apps: [{ appCode: 'removed' }] } })
  await answer('listConnectors', [{ id: 'feishu', enabled: false }])

  // Called on the stores of the ended chat, while the results are expected in the chat that is
  // open now.
  void left.partner.refreshContext()
  await answer('getWorkspaceContext', { workspace: { apps: [] } })
  expect(chat.partner.state.context?.apps).toEqual([])
  void left.connectors.setCliConnectorEnabled('feishu', true)
  await answer('setConnectorEnabled', { id: 'feishu', enabled: true })
  // The connector is replaced before the skills are read again, so this holds although that
  // reading has no answer yet.
  expect(chat.connectors.state.cliConnectors).toEqual([{ id: 'feishu', enabled: true }])
})

it('shows a message before anybody is asked, and gives it back when it could not be sent', async () => {
  const { chat } = open('w1')
  const draft = draftOf('w1')
  const text = '帮我整理发票'
  draft.write(text)
  // Not awaited, because the text must be shown before the first question is answered.
  const sending = chat.sending.handleSubmit(text)
  const shown = () => useAITaskStore.getState().preparing?.shown.content
  expect(shown()).toBe(text)
  // The user types on while the message is under way. The returned text must go in front of this,
  // on a line of its own, and not replace it.
  draft.write('还有合同')
  await answer('ensureSessionWorkspace', new Error('磁盘已满'))
  await sending
  expect(shown()).toBeUndefined()
  expect(draft.state.text).toBe(`${text}\n还有合同`)
  expect(useAITaskStore.getState().error).toBe('磁盘已满')
})

it('lets a plan be accepted again when that could not be sent', async () => {
  const { chat } = open('w1')
  void useAITaskStore.getState().loadTaskById('s1', 'w1')
  await answer('getSession', session('s1'))
  const accepting = chat.sending.handleAcceptPlan({ id: 'p1' })
  expect(chat.sending.state.acceptedPlanId).toBe('p1')
  // The expectation is attached before the failure is released, or the rejection would have no
  // handler when it happens.
  const refusal = expect(accepting).rejects.toThrow('接受计划失败')
  await answer('ensureSessionWorkspace', new Error('磁盘已满'))
  await refusal
  expect(chat.sending.state.acceptedPlanId).toBeNull()
})

it('asks for the credential that the open conversation waits for, until it has it', async () => {
  const { chat } = open('w1')
  await answer('getConnectionsWithDefault', CONNECTIONS)
  // The page knows no sources at first, so the request for `tickets` below can't be met without
  // loading again.
  await answer('getSources', [])
  await answer('getRuntimePolicy', { enabledSourceSlugs: [] })
  await answer('listConnectors', [])
  const { loadTaskById, handleTaskUpdate } = useAITaskStore.getState()
  void loadTaskById('s1', 'w1')
  await answer('getSession', session('s1'))
  const request = { type: 'credential', requestId: 'r1', sessionId: 's1', sourceSlug: 'tickets', sourceName: '工单' }
  const tell = (authRequest: unknown) =>
    handleTaskUpdate({ type: 'auth_request', taskId: 's1', sessionId: 's1', authRequest } as AITaskUpdateEvent)
  tell({ ...request, mode: 'bearer' })
  // The agent has made the source a moment ago.
  await answer('getSources', [{ config: { slug: 'tickets', name: '工单' } }])
  // `showRequested` waits for all three lists, so the dialog opens after the last of these
  // answers, not as soon as the source is found.
  await answer('getRuntimePolicy', { enabledSourceSlugs: [] })
  await answer('listConnectors', [])
  expect(chat.connectors.state.authorization).toMatchObject({ requestId: 'r1' })
  // With no request left, the dialog closes because it carries a `requestId`; one opened without
  // it would stay.
  tell(null)
  expect(chat.connectors.state.authorization).toBeNull()
})
