/*
 * Tests the conversation store from outside: a bridge with chosen answers stands in for the main
 * process, events come in through `handleTaskUpdate`, and the result is read from the state or as
 * an outline of turns. Promises made by `deferred` let a test settle calls in an order of its own,
 * which is how late answers are provoked. Timers are fake, so streamed text reaches the page when
 * a test advances them or another event of its conversation comes.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { UserInputRequest } from '../../../common/sessions/session-requests'
import type { AITask, AITaskMessage, AITaskUpdateEvent, TaskPermissionRequest } from '../../shell/bridge/task-records'
import { emptyTask, openTaskStore, outline, turnsOf } from '../testing/replay'
import type { TaskBridge } from './create-task-store'
import type { AITaskStore } from './task-state'
import { TEXT_DELTA_FLUSH_MS } from './text-deltas'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-03-05T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

/**
 * A promise that the test settles by hand. The constructor runs its callback at once, so the two
 * empty functions have been replaced by the real ones before the object is returned.
 */
function deferred<Value>() {
  let resolve = (_value: Value) => {}
  let reject = (_error: Error) => {}
  const promise = new Promise<Value>((yes, no) => {
    resolve = yes
    reject = no
  })
  return { promise, resolve, reject }
}

/** A store whose bridge answers each call when the test says so. */
function openStore(bridge: Partial<TaskBridge> = {}) {
  const failures: string[] = []
  const store = openTaskStore(bridge, failure => failures.push(failure))
  // Sets the state directly, without a call to the bridge, and replaces the whole list by this one
  // conversation. The list entry has no messages, as in a list that was loaded.
  const open = (task: AITask) => store.setState({ currentTask: task, tasks: [{ ...task, messages: [] }] })
  // The event goes to `s1` unless a test names another conversation.
  const hear = (event: Partial<AITaskUpdateEvent> & Pick<AITaskUpdateEvent, 'type'>, sessionId = 's1') =>
    store.getState().handleTaskUpdate({ taskId: sessionId, sessionId, ...event })
  // With no conversation open, this is the outline of an empty one and not an error.
  const seen = () => outline(turnsOf(store.getState().currentTask ?? emptyTask()))
  return { store, state: store.getState, failures, open, hear, seen }
}

/**
 * The time is the same for each message, so an expected order can't come from the timestamps; it
 * has to come from how the store places the messages.
 */
const message = (id: string, type: AITaskMessage['type'], content: string, extra: Partial<AITaskMessage> = {}) => ({
  id,
  type,
  content,
  timestamp: '2026-03-05T08:00:00.000Z',
  ...extra,
})
/**
 * Each piece has the same id and turn, so the store has to join them into one message: 'a', 'b'
 * and 'c' become 'abc'.
 */
const delta = (content: string) =>
  message('assistant-m1', 'assistant', content, { turnId: 'm1', isPending: true, streamState: 'pending' })
const permission = (requestId: string): TaskPermissionRequest => ({
  id: requestId,
  requestId,
  taskId: 's1',
  type: 'tool',
  toolName: 'Bash',
  question: '?',
  filePath: 'ls',
  createdAt: '',
})
const question = (requestId: string): UserInputRequest => ({
  requestId,
  sessionId: 's1',
  questions: [],
  createdAt: '',
  expiresAt: '',
})

describe('an answer that is being written', () => {
  it('changes the page once for all that comes at once, and nothing but its own turn', () => {
    const { store, state, open, hear } = openStore()
    const messages = [message('u1', 'user', 'Hi'), message('a1', 'assistant', 'Hello'), message('u2', 'user', 'Go')]
    open(emptyTask('s1', { status: 'running', messages }))
    // The turn is taken from a second task that shares the same message objects. The last check
    // expects that very turn again, so turns have to be kept by their messages and not by the task
    // around them.
    const [before, firstTurn] = [state(), turnsOf(emptyTask('s1', { status: 'running', messages }))[0]]
    const changes = vi.fn()
    store.subscribe(changes)
    for (const text of ['a', 'b', 'c']) hear({ type: 'text_delta', message: delta(text) })
    // Three pieces have come, yet subscribers hear nothing until the flush, and then once for all
    // three.
    expect(changes).not.toHaveBeenCalled()
    vi.advanceTimersByTime(TEXT_DELTA_FLUSH_MS)
    expect(changes).toHaveBeenCalledOnce()
    const { currentTask, tasks } = state()
    expect(currentTask?.messages.map(({ content }) => content)).toEqual(['Hi', 'Hello', 'Go', 'abc'])
    // A streamed piece keeps an `updatedAt` that is less than a second old, and it leaves the list
    // alone. Anything that follows either of them is therefore not drawn again for the new text.
    expect(currentTask?.updatedAt).toBe(before.currentTask?.updatedAt)
    expect(tasks).toBe(before.tasks)
    expect(turnsOf(currentTask ?? emptyTask())[0]).toBe(firstTurn)
  })

  it('comes before whatever its conversation reports next', () => {
    const { open, hear, seen } = openStore()
    open(emptyTask('s1', { status: 'running', messages: [message('u1', 'user', 'Hi')] }))
    hear({ type: 'text_delta', message: delta('Let me look') })
    // An event of another conversation must not push out the text that waits for this one, so the
    // page still shows the user's words alone.
    hear({ type: 'tool_start', message: message('t1', 'tool', '{}', { toolUseId: 't1', status: 'loading' }) }, 's2')
    expect(seen()).toEqual(['user: Hi'])
    // The same kind of event in `s1` brings the waiting text in first. In the other order the
    // words would stand below the tool call that they led to.
    hear({
      type: 'tool_start',
      message: message('t1', 'tool', '{}', { toolUseId: 't1', toolName: 'Read', turnId: 'm1', status: 'loading' }),
    })
    expect(seen()).toEqual(['user: Hi', '  - reasoning: Let me look…', '  - 读取文件 (loading)'])
  })
})

it('shows messages that waited below the answer that they waited for', () => {
  const { open, hear, seen } = openStore()
  open(emptyTask('s1', { status: 'running', messages: [message('u1', 'user', 'One')] }))
  // Without a `status` these messages only wait for the running turn, and they are marked as
  // pending.
  for (const id of ['u2', 'u3']) hear({ type: 'user_message', message: message(id, 'user', id) })
  const say = (id: string) => hear({ type: 'text_complete', message: message(id, 'assistant', id, { turnId: id }) })
  say('First')
  // The id is known and the event now has a `status`: the message's turn begins. It must move
  // below the answer given meanwhile and not appear twice, while `u3` goes on waiting.
  hear({ type: 'user_message', status: 'running', message: message('u2', 'user', 'u2', { isPending: false }) })
  expect(seen()).toEqual(['user: One', '  answer: First', 'user: u2', 'user: u3 (waits)'])
  say('Second')
  hear({ type: 'user_message', status: 'running', message: message('u3', 'user', 'u3', { isPending: false }) })
  expect(seen()).toEqual(['user: One', '  answer: First', 'user: u2', '  answer: Second', 'user: u3'])
})

describe('switching', () => {
  it('shows the conversation that was chosen last, whatever answers last', async () => {
    const reads = { s1: deferred<AITask>(), s2: deferred<AITask>() }
    const started = deferred<AITask>()
    const { state } = openStore({
      loadTaskById: id => reads[id as keyof typeof reads].promise,
      startTask: () => started.promise,
    })
    await state().loadTasks('w1')
    const starting = state().startTask({ prompt: 'New' }, state().prepareMessage({ content: 'New' }))
    expect(state().preparing?.shown.content).toBe('New')
    // Opening a conversation gives up the view of the one being started, so `preparing` is empty
    // at once. Its start still goes on.
    const opening = [state().loadTaskById('s1', 'w1'), state().loadTaskById('s2', 'w1')]
    expect([state().preparing, state().isLoading]).toEqual([null, true])
    reads.s2.resolve(emptyTask('s2'))
    await opening[1]
    // The read of `s1` was asked for first and answers last. It may neither replace `s2` on the
    // page nor enter the list, whereas the new `s3` is listed without being opened.
    reads.s1.resolve(emptyTask('s1'))
    started.resolve(emptyTask('s3'))
    await Promise.all([...opening, starting])
    expect([state().currentTask?.id, state().isLoading]).toEqual(['s2', false])
    expect(state().tasks.map(({ id }) => id)).toEqual(['s3', 's2'])
  })

  it('shows a conversation at once when it was open before, then as it is now', async () => {
    const read = deferred<AITask>()
    const { state, open, hear, seen } = openStore({ loadTaskById: () => read.promise })
    open(emptyTask('s1', { status: 'running', messages: [message('u1', 'user', 'Hi')] }))
    state().clearCurrentTask()
    // The conversation is closed when its title comes. The check below finds the title before the
    // read has answered, so events have to reach a remembered conversation too.
    hear({ type: 'title_generated', title: 'Greeting' })
    const opening = state().loadTaskById('s1', 'w1')
    expect([seen(), state().currentTask?.summary]).toEqual([['user: Hi'], 'Greeting'])
    // The transcript that is on its way already holds this text.
    hear({ type: 'text_delta', message: delta('Good') })
    // The text 'Good' has come both as a piece and within the transcript, and must be shown once.
    // The piece that follows is new and has to be added to it, which gives 'Good day'.
    read.resolve(emptyTask('s1', { status: 'running', messages: [message('u1', 'user', 'Hi'), delta('Good')] }))
    await opening
    hear({ type: 'text_delta', message: delta(' day') })
    vi.advanceTimersByTime(TEXT_DELTA_FLUSH_MS)
    expect(seen()).toEqual(['user: Hi', '  answer: Good day…'])
  })

  it('hears the end of a turn while it asks for open questions', async () => {
    const open = deferred<TaskPermissionRequest[]>()
    const { state, hear } = openStore({
      loadTaskById: async () => emptyTask('s1', { status: 'running', messages: [message('u1', 'user', 'Hi')] }),
      getPendingPermissionRequests: () => open.promise,
      getPendingUserInputRequest: async () => question('q1'),
    })
    const opening = state().loadTaskById('s1', 'w1')
    // The transcript is on the page by now, but the list of permissions is still unanswered. The
    // end of the turn has to fall into this gap.
    await vi.waitFor(() => expect(state().currentTask).toBeTruthy())
    hear({ type: 'complete', status: 'completed', permissionRequest: null, userInputRequest: null })
    // This answer is older than the event that cleared the requests. If it were taken, the page
    // would ask for permission in a turn that has ended.
    open.resolve([permission('p1')])
    await opening
    expect(state()).toMatchObject({ permissionRequest: null, userInputRequest: null })
    expect(state().currentTask?.status).toBe('completed')
  })
})

describe('the list', () => {
  it('belongs to the partner chosen last, and knows less than the page of what it lists', async () => {
    const lists = { w1: deferred<AITask[]>(), w2: deferred<AITask[]>() }
    const { state, hear } = openStore({ loadTasks: code => lists[code as keyof typeof lists].promise })
    const loads = [state().loadTasks('w1'), state().loadTasks('w2')]
    lists.w2.resolve([emptyTask('s2', { wkpCode: 'w2' })])
    await loads[1]
    // The list entry takes the new status from the event but not the message, so `messages` stays
    // empty in the check below.
    hear({ type: 'user_message', status: 'running', message: message('u', 'user', 'Hi') }, 's2')
    // The list of the first partner comes after the second one was chosen and has to be dropped.
    lists.w1.resolve([emptyTask('s1')])
    await loads[0]
    // A new conversation anywhere has the list read again, without a sign on the page.
    hear({ type: 'session_created' }, 's9')
    expect(state().isLoading).toBe(false)
    // Advancing by nothing still lets settled promises and timers that are due run, so that the
    // list can be read again.
    await vi.advanceTimersByTimeAsync(0)
    expect(state().tasks).toMatchObject([{ id: 's2', status: 'running', messages: [] }])
  })

  it('has a conversation again that could not be deleted', async () => {
    const listed = [emptyTask('s1')]
    const { state, failures, open } = openStore({
      loadTasks: async () => listed,
      deleteTask: () => Promise.reject(new Error('In use')),
    })
    await state().loadTasks('w1')
    open(emptyTask('s1'))
    const deletion = state().deleteTask('s1')
    // The conversation leaves the page and the list before the bridge has answered. The refusal
    // below has to undo this in the list and report its own text.
    expect(state()).toMatchObject({ tasks: [], currentTask: null })
    await deletion
    await vi.advanceTimersByTimeAsync(0)
    expect([failures, state().tasks.map(({ id }) => id)]).toEqual([['In use'], ['s1']])
  })
})

describe('requests', () => {
  it('asks one after the other, keeps those of other conversations, and takes back only what was answered', async () => {
    const answer = deferred<boolean>()
    const { state, open, hear } = openStore({
      respondToPermission: () => answer.promise,
      respondToUserInput: () => Promise.reject(new Error('Refused')),
      getPendingUserInputRequest: async () => question('q2'),
    })
    open(emptyTask('s1', { status: 'running' }))
    for (const id of ['p1', 'p2']) hear({ type: 'permission_request', permissionRequest: permission(id) })
    hear({ type: 'permission_request', permissionRequest: permission('other') }, 's2')
    hear({ type: 'user_input_request', userInputRequest: question('q1') })
    // Changing to another partner must not lose requests, not even those of conversations that its
    // list doesn't hold.
    await state().loadTasks('w2')
    const others = state().userInputRequestsBySessionId
    expect(state().permissionRequest?.requestId).toBe('p1')
    expect(Object.keys(state().permissionRequestBySessionId)).toEqual(['s1', 's2'])

    const answering = state().respondToPermission({ taskId: 's1', requestId: 'p1', decision: 'allow' })
    // The request stays until the bridge has accepted the answer; then `p2` moves up.
    expect(state().permissionRequest?.requestId).toBe('p1')
    answer.resolve(true)
    await answering
    expect(state().permissionRequest?.requestId).toBe('p2')
    // The same object as before: answering a permission must not touch the questions, or their
    // views would be drawn again.
    expect(state().userInputRequestsBySessionId).toBe(others)

    // A refused answer is thrown to the caller and leaves the question in place, so that it can be
    // answered again.
    await expect(state().respondToUserInput('s1', 'q1', { answers: [] })).rejects.toThrow('Refused')
    expect(state().userInputRequest?.requestId).toBe('q1')
    hear({ type: 'user_input_request', userInputRequest: question('q2') })
    // This names `q1`, so `q2`, which came in the meantime, has to stay. Clearing the whole
    // conversation here would lose a question that still waits.
    hear({ type: 'user_input_resolved', userInputRequest: null, userInputResolved: { requestId: 'q1' } })
    expect(state().userInputRequest?.requestId).toBe('q2')
  })

  it('asks what the page has not heard of, once the question it knows is answered elsewhere', async () => {
    const { state, open, hear } = openStore({ getPendingUserInputRequest: async () => question('older') })
    open(emptyTask('s1', { status: 'running' }))
    hear({ type: 'user_input_request', userInputRequest: question('newer') })
    hear({ type: 'user_input_resolved', userInputRequest: null, userInputResolved: { requestId: 'newer' } })
    // The store learns of the older question by asking the bridge, which takes a moment, hence the
    // wait.
    await vi.waitFor(() => expect(state().userInputRequest?.requestId).toBe('older'))
  })
})

/**
 * What a case of the table below can do to its message. `resolve` and `reject` settle the bridge's
 * answer and also wait until the store has finished with it.
 */
interface Sent {
  state: () => AITaskStore
  hear: ReturnType<typeof openStore>['hear']
  shown: AITaskMessage
  resolve: () => Promise<void>
  reject: () => Promise<void>
}

describe('a further message', () => {
  it('is shown at once, and goes to its own conversation when another one is open by then', async () => {
    const sent = deferred<AITask>()
    const sendFollowUp = vi.fn<TaskBridge['sendFollowUp']>(() => sent.promise)
    const { state, open } = openStore({ sendFollowUp, loadTaskById: async id => emptyTask(id) })
    open(emptyTask('s1', { messages: [message('u1', 'user', 'Hi')] }))
    const sending = state().sendFollowUp('s1', 'And now?', undefined, 'm2')
    expect(state().preparing?.shown.content).toBe('And now?')
    // Opens another conversation while the message is still on its way, so the view of its
    // preparation must go.
    await state().loadTaskById('s2', 'w1')
    expect(state().preparing).toBeNull()
    sent.resolve(emptyTask('s1', { model: 'm2' }))
    // The caller still gets the conversation that the message was meant for, running and with its
    // new model. The page stays on `s2`, without a trace of the message.
    expect(await sending).toMatchObject({ id: 's1', status: 'running', model: 'm2' })
    expect(state().currentTask).toMatchObject({ id: 's2', status: 'completed', messages: [] })
  })

  // What becomes of the composer's words, by what happens to the message.
  const arrives = { type: 'user_message', status: 'running' } as const
  // Follows a failure or a stop in some of the cases. It may not hide how the turn ended, although
  // its own status is 'completed'.
  const over = { type: 'complete', status: 'completed' } as const
  const failed = { type: 'error', status: 'failed', error: 'Refused' } as const
  const say = message('a1', 'assistant', 'Hello')
  // Each case has a name, the reasons that the composer is expected to hear, and the events that
  // lead there. An empty list means that the words are not given back.
  it.each<[string, string[], (sent: Sent) => unknown]>([
    ['is stopped while it is prepared', ['unsent'], ({ state }) => state().interruptCurrentTask()],
    ['could not be sent', ['unsent'], ({ reject }) => reject()],
    ['loses its conversation while it is prepared', ['unsent'], ({ state }) => state().deleteTask('s1')],
    [
      'is stopped before the model has it',
      ['unsent'],
      async ({ state, resolve, hear, shown }) => {
        await resolve()
        hear({ ...arrives, message: shown })
        await state().interruptCurrentTask()
        // `withdrawnIds` names the message, which shows that it was taken back before the model
        // had it. The composer therefore gets it as 'unsent'.
        hear({ type: 'interrupted', status: 'completed', withdrawnIds: [shown.id] })
      },
    ],
    [
      'is stopped when the model has it',
      [],
      async ({ state, resolve, hear, shown }) => {
        await resolve()
        hear({ ...arrives, message: shown })
        await state().interruptCurrentTask()
        // No ids are given here, so the message stays in the conversation and the composer must
        // not get a second copy.
        hear({ type: 'interrupted', status: 'interrupted' })
        hear(over)
      },
    ],
    [
      'fails before any answer',
      ['unanswered'],
      async ({ resolve, hear, shown }) => {
        await resolve()
        // The failure comes with no answer behind the message, and its reason differs from a
        // message that was never sent. The `complete` after it must not report the words again.
        for (const event of [{ ...arrives, message: shown }, failed, over]) hear(event)
      },
    ],
    [
      'fails in the middle of its answer',
      [],
      async ({ resolve, hear, shown }) => {
        await resolve()
        for (const event of [{ ...arrives, message: shown }, { type: 'text_complete', message: say } as const])
          hear(event)
        // Part of the answer has come before the failure. From then on the message counts as
        // answered, and its words stay where they are.
        for (const event of [failed, over]) hear(event)
      },
    ],
  ])('when it %s, the composer gets %j', async (_, returned, happens) => {
    const sent = deferred<AITask>()
    const { state, open, hear } = openStore({ sendFollowUp: () => sent.promise })
    open(emptyTask('s1', { messages: [message('u1', 'user', 'Hi'), message('a0', 'assistant', 'Hi')] }))
    const reasons: string[] = []
    const own = state().prepareMessage({ content: 'Go', taskId: 's1', onReturn: reason => reasons.push(reason) })
    // The prepared message is passed on as the last argument, so that its `onReturn` is tied to
    // this very sending.
    const sending = state().sendFollowUp('s1', 'Go', undefined, undefined, undefined, {}, own)
    const { shown } = own
    const resolve = async () => {
      sent.resolve(emptyTask('s1', { messages: [shown] }))
      await sending
    }
    const reject = async () => {
      sent.reject(new Error('Too large'))
      await sending
    }
    await happens({ state, hear, shown, resolve, reject })
    // Comparing the whole list also catches a reason that is reported twice.
    expect(reasons).toEqual(returned)
    expect(state().preparing).toBeNull()
  })

  it('is stopped when it arrives, if the user stopped it on its way', async () => {
    const interruptTask = vi.fn(async () => {})
    const { state, open, hear } = openStore({
      // `own` is declared further down. That works because this function runs when the message is
      // sent, after `own` has its value.
      sendFollowUp: async task => ({ ...task, messages: [own.shown] }),
      interruptTask,
    })
    open(emptyTask('s1'))
    const own = state().prepareMessage({ content: 'Go', taskId: 's1' })
    await state().sendFollowUp('s1', 'Go', undefined, undefined, undefined, {}, own)
    // The first stop comes before the turn of this message has begun, so it can't end that turn.
    await state().interruptCurrentTask()
    expect([state().currentTask?.status, interruptTask.mock.calls.length]).toEqual(['interrupted', 1])
    // Now the turn begins after all. The page must not go back to 'running', and a second stop has
    // to be sent, or the agent would work on unseen.
    hear({ type: 'user_message', status: 'running', message: own.shown })
    expect([state().currentTask?.status, interruptTask.mock.calls.length]).toEqual(['interrupted', 2])
  })
})

it('a stop that takes back the first message leaves no conversation, whatever is open by then', async () => {
  const deleteTask = vi.fn(async () => {})
  const { state, open, hear } = openStore({ deleteTask })
  // Two rounds: `s1` is still open when its stop is confirmed, `s2` has been closed by then. Each
  // `open` replaces the list, so the rounds don't mix.
  for (const id of ['s1', 's2']) {
    open(emptyTask(id, { status: 'running', messages: [message('u1', 'user', 'Hi')] }))
    const stop = state().interruptCurrentTask()
    if (id === 's2') state().clearCurrentTask()
    // The only message is taken back, which would leave an empty conversation. It is to be deleted
    // through the bridge as well, once in each round.
    hear({ type: 'interrupted', status: 'completed', withdrawnIds: ['u1'] }, id)
    await stop
    expect([state().currentTask, state().tasks]).toEqual([null, []])
  }
  expect(deleteTask.mock.calls).toEqual([['s1'], ['s2']])
})

it('a stop gives back what it has taken itself, not what an earlier one took', async () => {
  // The first stop takes back `u2`, the second nothing. `shift` hands these out in that order,
  // from within the call that stops the task.
  const withdrawn = [['u2'], undefined]
  const { state, open, hear } = openStore({
    interruptTask: async () => hear({ type: 'interrupted', status: 'interrupted', withdrawnIds: withdrawn.shift() }),
  })
  const messages = [message('u1', 'user', 'Hi'), message('u2', 'user', 'Go')]
  const stop = () => {
    open(emptyTask('s1', { status: 'running', messages }))
    return state().interruptCurrentTask()
  }
  // The second stop must give an empty list. Ids remembered from the first would put `u2` into the
  // composer again, although it now stands in the conversation.
  expect([await stop(), await stop()]).toMatchObject([[{ id: 'u2' }], []])
})

it('a compaction that fails leaves no line that it goes on', () => {
  const { open, hear, seen } = openStore()
  open(emptyTask('s1', { status: 'running', messages: [message('u1', 'user', '/compact')] }))
  // The line is 'loading', and no later event will finish it. The error has to clear it, so that
  // the outline shows the failure alone.
  hear({ type: 'status', message: message('status-s1', 'system', '正在整理', { status: 'loading' }) })
  hear({ type: 'error', status: 'failed', error: 'Refused' })
  expect(seen()).toEqual(['user: /compact', '  error: Refused'])
})

it('a stop that only takes a message back changes nothing in the turn before', async () => {
  const { state, open, hear, seen } = openStore()
  // A notice from an earlier stop. It is part of the outline that has to come back unchanged, so
  // taking back the new message may not remove it either.
  const notice = message('n1', 'system', 'Response interrupted')
  open(emptyTask('s1', { messages: [message('u1', 'user', 'Hi'), message('a1', 'assistant', 'Once'), notice] }))
  const before = seen()
  const { shown } = state().prepareMessage({ content: 'Again', taskId: 's1' })
  await state().sendFollowUp('s1', 'Again')
  hear({ type: 'user_message', status: 'running', message: shown })
  const withdrawnIds = [shown.id]
  await state().interruptCurrentTask()
  // The status is 'completed', not 'interrupted': no turn was cut off. The conversation therefore
  // ends as it stood before the message, with no new notice.
  hear({ type: 'interrupted', status: 'completed', withdrawnIds })
  expect([seen(), state().currentTask?.status]).toEqual([before, 'completed'])
})

it('a stop keeps what was said, and hears only what comes after the stopped turn', async () => {
  const { state, open, hear, seen } = openStore()
  open(emptyTask('s1', { status: 'running', messages: [message('u1', 'user', 'Hi'), delta('Once')] }))
  hear({ type: 'user_message', message: message('u2', 'user', 'Waits') })
  // The message that was still waiting is handed back to the caller, and it is missing from the
  // outline below.
  expect(await state().interruptCurrentTask()).toMatchObject([{ content: 'Waits' }])
  // Written before the main process has heard of the stop, and stored there.
  hear({ type: 'text_delta', message: delta(' upon') })
  const stopped = ['user: Hi', '  answer: Once upon', '  interrupted']
  const notice = message('n1', 'system', 'Response interrupted')
  hear({ type: 'interrupted', status: 'interrupted', message: notice })
  // This piece comes after the stop has been confirmed, so it is dropped, while ' upon' before it
  // was still added to the answer.
  hear({ type: 'text_delta', message: delta(' a time') })
  // The end of the turn says 'completed', but a stopped conversation keeps its status.
  hear({ type: 'complete', status: 'completed', permissionRequest: null, userInputRequest: null })
  expect([seen(), state().currentTask?.status]).toEqual([stopped, 'interrupted'])
  await state().sendFollowUp('s1', 'Again')
  expect(seen()).toEqual([...stopped, 'user: Again'])
  stopped.push('user: Again')
  // This leaves the conversation stopped once more, now with no answer to the message. Events that
  // belong to the stopped turn are ignored from here on.
  await state().interruptCurrentTask()
  stopped.push('  interrupted')
  // It comes from the schedule or the chat robot.
  hear({ type: 'user_message', status: 'running', message: message('u3', 'user', 'Good morning') })
  // The message before it has an unknown id and a `status`, so it began a new turn and set the
  // conversation running. That is why this answer is heard and not taken for a late piece of the
  // stopped turn.
  hear({ type: 'text_complete', message: message('a3', 'assistant', 'Same to you', { turnId: 'm3' }) })
  expect(seen()).toEqual([...stopped, 'user: Good morning', '  answer: Same to you'])
})
