/*
 * Runs real turns against scripted agents and checks what the agent was given, which events went
 * out and what the conversation holds afterwards. A test opens `turns` with one script list per
 * expected chat, sends messages through the helpers, and uses `hold()` to freeze a script at a
 * known point: `reached` tells that the point has come, `release` lets it go on. Messages, stops
 * and deletions are placed between those two calls, so their timing does not depend on luck. The
 * helpers read the shared `turns` when they are called, so a test must assign it before using
 * them.
 */
import { once } from 'node:events'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import { NOTICES } from '../../../common/sessions/notices'
import { parseError } from '../../../common/sessions/parse-error'
import type { SessionEventOf } from '../../../common/sessions/session-events'
import { AbortReason } from '../../agent/backend/backend-types'
import type { AgentEvent } from '../../agent/events/agent-event'
import { loadSession } from '../../config/sessions/session-storage'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openTurns, type TurnsOfTest } from '../testing/open-turns'
import { answer, hold, ScriptedBackend, type ScriptStep } from '../testing/scripted-backend'

let turns: TurnsOfTest
// Fake timers and runtime hooks outlive the test that set them, so both are put back here.
// Otherwise a hook that rejects, or a clock that stands still, would reach the next test.
afterEach(() => {
  vi.useRealTimers()
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  turns.close()
})

const send = (message: string) => turns.services.turnRunner.sendMessage(turns.session.id, message)
const stop = () => turns.services.turnRunner.cancelProcessing(turns.session.id)
const count = (type: string) => turns.eventTypes().filter(sent => sent === type).length
/**
 * Polls for an exact number of `complete` events. With one `complete` too many already sent, the
 * count can't come down again and the wait times out, so this also catches a turn that ends twice.
 */
const ended = (times = 1) => vi.waitFor(() => expect(count('complete')).toBe(times))
/**
 * Reads `routingMessage` because `message` may carry text that was added for the model, such as
 * the reminder after an interruption. Tests about such additions read `message` instead.
 */
const texts = (backend: ScriptedBackend) => backend.turns.map(({ options }) => options.routingMessage)

/**
 * Both events carry `tool_1`, which joins the result to its start. The conversation therefore
 * shows one entry, "Running Read...", and not two.
 */
const toolCall: AgentEvent[] = [
  { type: 'tool_start', toolName: 'Read', toolUseId: 'tool_1', input: { file_path: '/a' } },
  { type: 'tool_result', toolName: 'Read', toolUseId: 'tool_1', result: 'text', isError: false },
]

// The sends begin without waiting for each other, so later ones arrive while the first is being
// worked on. Ten chats follow, yet `ended()` expects a single `complete` for all of them.
it('takes ten messages at once to the agent in their order, as one piece of work', async () => {
  const backend = new ScriptedBackend()
  turns = openTurns(backend)
  const messages = Array.from({ length: 10 }, (_, index) => `Message ${index}`)
  await Promise.all(messages.map(send))
  await ended()
  expect(texts(backend)).toEqual(messages)
  // Each answer follows its question, also when the conversation is opened again.
  expect(turns.said()).toEqual(
    messages.flatMap(message => [
      ['user', message],
      ['assistant', 'OK'],
    ]),
  )
  // A mark left on an answered message would make it look as if it still had to be sent. The empty
  // list of aborts below shows that no message cut off the one before it.
  expect(turns.session.messages.some(({ isQueued }) => isQueued)).toBe(false)
  expect(backend.aborts).toEqual([])
})

// The two holds split the turn around its tool call. "Seen" comes before the tool result and goes
// to the model within the running turn, so it starts no chat of its own. Both "Missed" messages
// come after the last tool result, when the model gets nothing more to read, and each needs its
// own chat: three chats for four messages.
it('gives a new message to the running turn, and sends it by itself when the model never saw it', async () => {
  const [working, answering] = [hold(), hold()]
  const backend = new ScriptedBackend([[working.step, ...toolCall, answering.step, ...answer('First')]])
  turns = openTurns(backend)
  const first = send('Read it')
  await working.reached
  await send('Seen')
  working.release()
  await answering.reached
  await Promise.all([send('Missed'), send('Missed, too')])
  answering.release()
  await first
  await ended()
  expect(texts(backend)).toEqual(['Read it', 'Missed', 'Missed, too'])
  const said = turns.said().map(([, content]) => content)
  // "Seen" stands where it was sent, before the tool entry, while the missed messages follow the
  // first answer, each with its own reply.
  expect(said).toEqual(['Read it', 'Seen', 'Running Read...', 'First', 'Missed', 'OK', 'Missed, too', 'OK'])
})

it('lets the sender of a queued result wait until the agent has answered it', async () => {
  const [working, telling] = [hold(), hold()]
  turns = openTurns(
    new ScriptedBackend([
      [working.step, ...answer('First')],
      [telling.step, ...answer('Told')],
    ]),
  )
  const first = send('Go')
  await working.reached
  const options = { internal: true, waitsForAnswer: true }
  // Takes the conversation at the very moment the send resolves. Reading it later would also pass
  // if the send had returned before "Told" was there.
  const saidAtItsEnd = turns.services.turnRunner
    .sendMessage(turns.session.id, 'Result', undefined, options)
    .then(() => turns.said())
  // The first turn may go on only once the result has arrived, either in the queue or as a further
  // generation. Released earlier, that turn could end before there was anything queued to wait
  // for.
  await vi.waitFor(() =>
    expect(turns.session.messageQueue.length > 0 || turns.session.processingGeneration > 1).toBe(true),
  )
  working.release()
  await Promise.all([first, telling.reached])
  telling.release()
  expect((await saidAtItsEnd).at(-1)).toEqual(['assistant', 'Told'])
})

it('starts no chat when the user stops before the agent is there, and calls no earlier answer interrupted', async () => {
  const backend = new ScriptedBackend([answer('Whole'), answer('Here')])
  const creation = hold()
  turns = openTurns(backend)
  await send('First')
  // Replaced after the first turn, so "First" gets its agent without delay and only the second
  // turn hangs while it asks for one. The original is still called after the release, which shows
  // that an agent arriving late starts no chat.
  const { getOrCreateAgent } = turns.services.agents
  turns.services.agents.getOrCreateAgent = session => creation.step().then(() => getOrCreateAgent(session))
  const first = send('Go')
  await creation.reached
  await send('And then?')
  await stop()
  // The second stop finds a turn that is already stopped and must not end it again: two `complete`
  // events are expected, one for "First" and one for the stopped turn.
  await stop()
  creation.release()
  await first
  expect([texts(backend), count('complete')]).toEqual([['First'], 2])
  // Both unsent messages are handed back in this event, and the conversation checked below no
  // longer holds them.
  expect(turns.events).toContainEqual(
    expect.objectContaining({ type: 'interrupted', queuedMessages: ['Go', 'And then?'] }),
  )
  const said = [
    ['user', 'First'],
    ['assistant', 'Whole'],
  ]
  expect(turns.said()).toEqual(said)
  await send('Again')
  // An exact match, so no reminder of an interruption was added: the last answer, "Whole", had
  // been finished. Index 1 also shows that "Go" never became a chat.
  expect(backend.turns[1]?.message).toBe('Again')
})

it('tells of no failure when a stop takes away what a step was working with', async () => {
  turns = openTurns(new ScriptedBackend())
  const files = hold()
  // Fails only after the stop, as a lookup does whose files were removed meanwhile. The stop has
  // to win over the error: one `interrupted`, no `error`, one `complete`.
  const resolveTurnFileResources = async () => {
    await files.step()
    throw new Error('File Resource session upload not found')
  }
  setSessionRuntimeHooks({ resolveTurnFileResources })
  const sending = send('Go')
  await files.reached
  await stop()
  files.release()
  await sending
  expect([count('interrupted'), count('error'), count('complete')]).toEqual([1, 0, 1])
})

it('keeps what was said before a stop, and tells the model of it', async () => {
  const writing = hold()
  const thinking = { type: 'thinking_delta', text: 'Hm' } as const
  // The script halts with a thought and half an answer sent as deltas and no closing event for
  // either. The stop itself has to turn them into messages that stay.
  const backend = new ScriptedBackend([[thinking, { type: 'text_delta', text: 'Half' }, writing.step]])
  const finish = vi.fn(() => true)
  setSessionRuntimeHooks({ finishActiveWorkspaceTaskAttempt: finish })
  turns = openTurns(backend)
  const first = send('Write')
  await writing.reached
  await stop()
  await first
  expect(turns.said()).toEqual(
    expect.arrayContaining([
      ['assistant', 'Hm'],
      ['assistant', 'Half'],
    ]),
  )
  expect(finish).toHaveBeenCalledWith(expect.objectContaining({ outcome: 'interrupted' }))
  await send('Again')
  // The conversation keeps the plain text, but the model gets a reminder appended to the next
  // message, so that it knows its half answer was cut off.
  expect(backend.turns[1]?.message).toMatch(
    /^Again\n\n<system-reminder>The previous assistant response was interrupted/,
  )
})

it('ends a turn whose agent ignores the stop, and answers the next message with another agent', async () => {
  // Only these two timers are faked. Promises and the other ways of Node to defer work run on as
  // usual, so the turn can still reach its hold.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stuck = hold()
  const hanging = new ScriptedBackend([[stuck.step]])
  hanging.ignoresStops = true
  const next = new ScriptedBackend([answer('Here')])
  turns = openTurns(hanging, next)
  const first = send('Hang')
  await stuck.reached
  await stop()
  // One millisecond before the limit the turn is still open, the next one ends it: 4,999 + 1 =
  // 5,000 ms of patience with an agent that ignores a stop.
  await vi.advanceTimersByTimeAsync(4_999)
  expect(count('complete')).toBe(0)
  await vi.advanceTimersByTimeAsync(1)
  expect(count('complete')).toBe(1)
  await send('Work')
  // The hanging agent is disposed of and "Work" goes to the next one. The second `complete`
  // belongs to "Work", so the release below must not add a third.
  expect([texts(next), hanging.isDisposed, count('complete')]).toEqual([['Work'], true, 2])
  // What the old agent still says belongs to nobody.
  stuck.release()
  await first
  expect(count('complete')).toBe(2)
})

it('runs the turn after a hand-off to its own end, once the old stream has run out', async () => {
  const [planning, draining] = [hold(), hold()]
  const backend = new ScriptedBackend([[planning.step, draining.step], answer('Done')])
  turns = openTurns(backend)
  const first = send('Plan')
  await planning.reached
  // The agent is interrupted first, then the turn is marked as handed off. The old stream is still
  // held at this point and has a second step to run through.
  turns.session.agent?.interruptForHandoff(AbortReason.PlanSubmitted)
  turns.services.turnState.handOff(turns.session)
  planning.release()
  await draining.reached
  const second = send('Go ahead')
  // The second message waits: a chat begun now would run beside a stream that has not yet run out.
  // After `draining` is released both sends resolve, with a single `complete` for plan and
  // follow-up together.
  expect(backend.turns).toHaveLength(1)
  draining.release()
  await Promise.all([first, second])
  expect([texts(backend), turns.said().at(-1), count('complete')]).toEqual([
    ['Plan', 'Go ahead'],
    ['assistant', 'Done'],
    1,
  ])
})

// Clearing the old plan is a side matter of the turn, so its failure must not reach the sender or
// keep the message from the agent.
it('answers a message although the plan before it can not be cleared', async () => {
  turns = openTurns(new ScriptedBackend([answer('Here')]))
  turns.services.edits.clearPendingPlanExecution = () => Promise.reject(new Error('The disk is full'))
  await send('Go')
  expect(turns.said().at(-1)).toEqual(['assistant', 'Here'])
})

const rejected: AgentEvent = { type: 'typed_error', error: parseError('401 unauthorized') }

// Covers both outcomes of the second attempt. When it succeeds, "Ask" has gone to two agents but
// stands in the conversation once, without the error, and the rejected agent is disposed of. When
// it is rejected too, the error is shown and no third attempt follows.
it('sends a message again after a rejected sign-in, but only once', async () => {
  const [first, second, third] = [[rejected], [...answer('Here')], [rejected]].map(
    script => new ScriptedBackend([script]),
  ) as [ScriptedBackend, ScriptedBackend, ScriptedBackend]
  turns = openTurns(first, second)
  await send('Ask')
  await ended()
  expect([texts(first), texts(second), first.isDisposed]).toEqual([['Ask'], ['Ask'], true])
  expect(turns.said()).toEqual([
    ['user', 'Ask'],
    ['assistant', 'Here'],
  ])

  // `afterEach` closes just the harness that `turns` holds last, so the first one is closed by
  // hand before it is replaced.
  turns.close()
  turns = openTurns(new ScriptedBackend([[rejected]]), third)
  await send('Ask')
  await ended()
  expect(turns.said()).toEqual([
    ['user', 'Ask'],
    ['error', parseError('401 unauthorized').message],
  ])
})

it('keeps a message for the next start while its user has to sign in again', async () => {
  const signIn = hold()
  setSessionRuntimeHooks({ renewAccountModel: signIn.step })
  turns = openTurns(new ScriptedBackend([[rejected]]), new ScriptedBackend([answer('Here')]))
  // Reads the session from storage and not from memory, because a next start would have nothing
  // else to go by. During the sign-in the message is stored as queued; once it is answered the
  // mark must be gone.
  const stored = () => loadSession(turns.session.workspace.rootPath, turns.session.id)?.messages
  void send('Ask')
  await signIn.reached
  expect(stored()).toMatchObject([{ content: 'Ask', isQueued: true }])
  signIn.release()
  await ended()
  expect(turns.said()).toEqual([
    ['user', 'Ask'],
    ['assistant', 'Here'],
  ])
  expect(stored()?.[0]?.isQueued).toBeFalsy()
})

it.each(['stops', 'signs in as somebody else'])('leaves a refused message in its place when the user %s', async how => {
  const signIn = hold()
  const refusal = new Error('Somebody else')
  setSessionRuntimeHooks({
    renewAccountModel: async stopped => {
      // Ends on whichever comes first, the release or the abort of the signal, and then throws in
      // both cases. The stop must therefore be told apart by the turn: the same refusal yields the
      // notice "Response interrupted" after a stop and an error otherwise.
      await Promise.race([signIn.step(), once(stopped, 'abort')])
      throw refusal
    },
  })
  const next = new ScriptedBackend()
  turns = openTurns(new ScriptedBackend([[rejected]]), next)
  const sending = send('Ask')
  await signIn.reached
  if (how === 'stops') await stop()
  else signIn.release()
  await sending
  await ended()
  expect(turns.said()).toEqual([
    ['user', 'Ask'],
    how === 'stops' ? ['info', 'Response interrupted'] : ['error', expect.any(String)],
  ])
  // No event may withdraw the message. It stays in the conversation, is not stored as queued, and
  // the second agent never gets a chat.
  expect(turns.events).not.toContainEqual(expect.objectContaining({ withdrawnIds: expect.anything() }))
  const { workspace, id } = turns.session
  expect(loadSession(workspace.rootPath, id)?.messages[0]?.isQueued).toBeFalsy()
  expect(next.turns).toEqual([])
})

// The first chat ends with the activation instead of an answer, and the same text is sent again.
// The agent sees "Ask" twice, the user once.
it('sends a message again when a source was switched on for it', async () => {
  const activated: AgentEvent = { type: 'source_activated', sourceSlug: 'crm', originalMessage: 'Ask' }
  const backend = new ScriptedBackend([[activated], answer('Found')])
  turns = openTurns(backend)
  await send('Ask')
  await ended()
  expect(texts(backend)).toEqual(['Ask', 'Ask'])
  expect(turns.said()).toEqual([
    ['user', 'Ask'],
    ['assistant', 'Found'],
  ])
})

/** As if the agent had written a file where the user doesn't see it. */
const writeHidden = () => {
  const file = { file_path: '/private/data/a.xlsx' }
  const tool = { toolUseId: 'tool_1', toolName: 'Write' }
  // The path lies under a hidden root and both calls share one tool id, so the guard sees a
  // finished write that the user can't reach. Put into a script as a step, this runs before the
  // answer, and the answer is then held back for the delivery check.
  turns.session.finalFileDeliveryGuard.observeToolStart({ ...tool, input: file, hiddenRoots: ['/private/data'] })
  turns.session.finalFileDeliveryGuard.observeToolResult({ ...tool, isError: false })
}

it('asks once for files that were written and not delivered, within the same turn of the pages', async () => {
  const backend = new ScriptedBackend([[writeHidden, ...answer('Withheld')], answer('Delivered')])
  turns = openTurns(backend)
  await send('Make a table')
  await ended()
  // The second chat is the check, which the user did not write. "Withheld" never shows up, and
  // "Delivered" takes its place.
  expect(backend.turns[1]?.message).toContain('<system_delivery_check>')
  expect(turns.said()).toEqual([
    ['user', 'Make a table'],
    ['assistant', 'Delivered'],
  ])
  // Ties the end to the id of the user's own message, so pages that wait for that turn see both
  // chats as one.
  const complete = turns.events.find((event): event is SessionEventOf<'complete'> => event.type === 'complete')
  expect(complete?.clientTurnId).toBe(turns.session.messages[0]?.id)
})

describe('an answer that waits for the check of its files', () => {
  const failure: AgentEvent = { type: 'typed_error', error: parseError('503') }
  const partial: AgentEvent = { type: 'text_delta', text: 'I have', turnId: 'msg_2' }
  /** What a new start of the program finds. */
  const reopened = async () => {
    const { id } = turns.session
    return (await turns.restart().getSession(id))?.messages.map(({ content }) => content)
  }

  // Three ways for the check to yield no usable answer: some text and then an error, a script that
  // throws, and an empty script. In each the withheld "Whole" comes last, and the failure of the
  // check is not reported, since the user never asked for a check.
  it.each<[string, ScriptStep[]]>([
    ['fails', [partial, failure]],
    ['breaks', [() => Promise.reject(new Error('Boom'))]],
    ['brings nothing', []],
  ])('is shown when the check %s', async (_, check) => {
    turns = openTurns(new ScriptedBackend([[writeHidden, ...answer('Whole')], check]))
    await send('Make a table')
    await ended()
    expect(turns.said().at(-1)).toEqual(['assistant', 'Whole'])
    expect(turns.eventTypes()).not.toContain('typed_error')
    expect(turns.events).toContainEqual(expect.objectContaining({ type: 'text_complete', text: 'Whole' }))
  })

  it('outlives a kill, a quit and a stop, with what was read of the next one', async () => {
    const checking = hold()
    turns = openTurns(
      new ScriptedBackend([
        [writeHidden, ...answer('Whole')],
        [partial, checking.step],
      ]),
    )
    void send('Make a table')
    await checking.reached
    // The withheld answer is already stored while the check still runs, so a process killed now
    // would not lose it.
    expect(await reopened()).toEqual(['Make a table', 'Whole'])
    await stop()
    await ended()
    // The partial text of the check is kept but put before the whole answer, so the conversation
    // still ends with the complete one. Opened again, it has the same order.
    const said = ['Make a table', 'I have', 'Whole']
    expect(turns.said().map(([, content]) => content)).toEqual(said)
    expect(await reopened()).toEqual(said)
  })

  it('is kept as far as it has come when the user stops it', async () => {
    const writing = hold()
    turns = openTurns(new ScriptedBackend([[writeHidden, { type: 'text_delta', text: 'Half' }, writing.step]]))
    void send('Make a table')
    await writing.reached
    // Here the stop hits the answer itself, before any check. Nothing was announced as complete
    // until then; the stop then publishes "Half" as it is, followed by the notice.
    expect(turns.eventTypes()).not.toContain('text_complete')
    await stop()
    await ended()
    expect(turns.said().map(([, content]) => content)).toEqual(['Make a table', 'Half', 'Response interrupted'])
    expect(turns.events).toContainEqual(expect.objectContaining({ type: 'text_complete', text: 'Half' }))
  })

  it('is shown above what the user writes meanwhile', async () => {
    const checking = hold()
    const script = [
      [writeHidden, ...answer('Whole')],
      [checking.step, ...answer('Delivered')],
    ]
    turns = openTurns(new ScriptedBackend(script))
    void send('Make a table')
    await checking.reached
    await send('Thanks')
    checking.release()
    await ended()
    // Without the new message "Delivered" would have replaced "Whole". As the user wrote in
    // between, both answers stay, and "Thanks" comes after them with its own reply.
    expect(turns.said().map(([, content]) => content)).toEqual(['Make a table', 'Whole', 'Delivered', 'Thanks', 'OK'])
  })
})

it('tells the services of a turn whose last word was a failure, and of one that ended without a word', async () => {
  const finish = vi.fn((_: { outcome: string }) => true)
  setSessionRuntimeHooks({ finishActiveWorkspaceTaskAttempt: finish })
  const refused: AgentEvent = { type: 'typed_error', error: parseError('503') }
  // One script for each message. An error alone gives `error`; an error followed by an answer
  // gives `complete`, since the last word decides; a tool call without any text also gives
  // `complete`, and the user gets a notice instead of silence.
  turns = openTurns(new ScriptedBackend([[refused], [refused, ...answer('Still')], toolCall]))
  for (const message of ['One', 'Two', 'Three']) await send(message)
  expect(finish.mock.calls.map(([{ outcome }]) => outcome)).toEqual(['error', 'complete', 'complete'])
  expect(turns.said().at(-1)).toEqual(['info', NOTICES.endedQuietly])
})

it('says what failed before the chat, and is free for the next message', async () => {
  const backend = new ScriptedBackend()
  turns = openTurns()
  await expect(send('Go')).rejects.toThrow('No agent is left')
  // Even a turn that never got an agent sends `complete` after its error. The session is thus
  // free, and the next send works as soon as an agent can be had.
  expect(turns.eventTypes()).toEqual(['user_message', 'error', 'complete'])
  turns.services.agents.getOrCreateAgent = async () => Object.assign(turns.session, { agent: backend }).agent
  await send('Again')
  expect(texts(backend)).toEqual(['Again'])
})

it('goes on after a service failed at the end of a turn', async () => {
  setSessionRuntimeHooks({ finishActiveWorkspaceTaskAttempt: () => Promise.reject(new Error('no task')) })
  turns = openTurns(new ScriptedBackend())
  await send('One')
  await send('Two')
  expect(count('complete')).toBe(2)
})

it('leaves nothing of a session that is deleted in the middle of a turn', async () => {
  const working = hold()
  turns = openTurns(new ScriptedBackend([[working.step, ...answer('Late')]]))
  const { id, workspace } = turns.session
  const running = send('Go')
  await working.reached
  await turns.services.removal.deleteSession(id)
  working.release()
  await running
  // Writes out whatever is still waiting to be saved. Without this a late save, which could bring
  // the deleted session back, might go unnoticed by the check below.
  await turns.services.quit.flushAllSessions()
  expect(turns.store.loadSession(workspace.rootPath, id)).toBeNull()
  await expect(send('Still there?')).rejects.toThrow(`Session ${id} not found`)
})

it('cuts an answer off for a message with files, and gives that to the agent next', async () => {
  const writing = hold()
  const backend = new ScriptedBackend([[{ type: 'text_delta', text: 'Half' }, writing.step]])
  turns = openTurns(backend)
  const first = send('Write')
  await writing.reached
  const file = { id: 'a', type: 'text', name: 'a', mimeType: 'text/csv', size: 1, storedPath: '/a' }
  // Set after the first turn has begun, so it applies to the message with the file. The resolved
  // reference, not the stored path, is what the agent is expected to get.
  setSessionRuntimeHooks({ resolveTurnFileResources: () => [{ id: 'a' } as FileResourceRef] })
  await turns.services.turnRunner.sendMessage(turns.session.id, 'Read this', [file])
  await first
  await ended()
  // Unlike plain text, which joins a running turn, a message with files aborts it with `Redirect`.
  // "Half" stays in the conversation above the new message.
  expect([texts(backend), backend.aborts]).toEqual([['Write', 'Read this'], [AbortReason.Redirect]])
  expect(backend.turns[1]?.options.fileResources).toMatchObject([{ id: 'a' }])
  expect(turns.said().map(([, content]) => content)).toEqual(['Write', 'Half', 'Read this', 'OK'])
})
