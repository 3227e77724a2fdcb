/*
 * Checks in which order messages reach the model, and what is stored and announced meanwhile, when
 * they arrive during a running turn. A scripted backend stands in for the model: its holds stop a
 * turn at a chosen step until the test releases it, so that a second message arrives at a known
 * moment. Each test opens its own turns, which are closed afterwards together with a reset of the
 * runtime hooks.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { SendMessageOptions } from '../../../common/sessions/session-types'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openTurns, type TurnsOfTest } from '../testing/open-turns'
import { answer, hold, ScriptedBackend } from '../testing/scripted-backend'

/** It needs other tools than the running turn has, so it can't join that. */
const URGENT = '把当前会话标记为完成'

let turns: TurnsOfTest
afterEach(() => {
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  turns.close()
})

const send = (message: string, options?: SendMessageOptions) =>
  turns.services.turnRunner.sendMessage(turns.session.id, message, undefined, options)
/**
 * A turn's end is seen by its event, since the tests start turns without waiting for them.
 */
const ended = () => vi.waitFor(() => expect(turns.eventTypes()).toContain('complete'))
const texts = (backend: ScriptedBackend) => backend.turns.map(({ options }) => options.routingMessage)
/**
 * Read back from the store and not from memory, so it shows what would be left after a restart.
 */
const stored = () =>
  turns.store
    .loadSession(turns.workspace.rootPath, turns.session.id)
    ?.messages.map(({ content, isQueued }) => (isQueued ? `${content} (queued)` : content))

/** A turn whose tool call has taken the message "Steer" and still runs. */
async function steerIntoRunningTool() {
  // The first hold keeps the turn before its tool call, the second keeps the tool running. "Steer"
  // has to be sent between them, so that the call which follows can take it.
  const [thinking, running] = [hold(), hold()]
  const call = { type: 'tool_start', toolName: 'Read', toolUseId: 'tool_1', input: {} } as const
  const backend = new ScriptedBackend([[thinking.step, call, running.step]])
  turns = openTurns(backend)
  // Not awaited, because the turn stops at the first hold and the test has to go on to release it.
  void send('Work')
  await thinking.reached
  await send('Steer')
  thinking.release()
  await running.reached
  return backend
}

it('sends a steered message by itself, and first, when its turn is cut off before the model has it', async () => {
  const backend = await steerIntoRunningTool()
  await send(URGENT)
  await ended()
  // "Steer" was taken by the tool call but hadn't reached the model when the urgent message cut
  // the turn off. It gets a turn of its own, ahead of the message that came later, and isn't
  // merged with it.
  expect(texts(backend)).toEqual(['Work', 'Steer', URGENT])
  expect(turns.said().map(([, content]) => content)).toEqual(['Work', 'Running Read...', 'Steer', 'OK', URGENT, 'OK'])
})

it('stores a message at once, as queued until the model has it, and its withdrawal by a stop too', async () => {
  await steerIntoRunningTool()
  expect(stored()).toEqual(['Work', 'Steer (queued)'])
  await turns.services.turnRunner.cancelProcessing(turns.session.id)
  // The stop removes "Steer" from the store and gives its text back in the event. The tool call is
  // stored only now; while it ran, the store held just the two messages.
  expect(stored()).toEqual(['Work', 'Running Read...', 'Response interrupted'])
  expect(turns.events).toContainEqual(expect.objectContaining({ type: 'interrupted', queuedMessages: ['Steer'] }))
  await ended()
})

it('lets a message that wants a turn of its own wait for the answer', async () => {
  const writing = hold()
  const backend = new ScriptedBackend([[writing.step, ...answer('First')]])
  turns = openTurns(backend)
  void send('Write')
  await writing.reached
  await send('Run the agent', { needsOwnTurn: true })
  // Checked before the hold is released, while the first answer is still being written.
  expect(turns.events.at(-1)).toMatchObject({ type: 'user_message', status: 'queued' })
  writing.release()
  await ended()
  // Limited to three entries, as the order is what counts here: the answer comes before the
  // message that waited for it.
  expect(stored()?.slice(0, 3)).toEqual(['Write', 'First', 'Run the agent'])
})

it('withdraws the question of a turn that was cut off', async () => {
  await steerIntoRunningTool()
  const clearPendingUserInputRequestsForSession = vi.fn()
  // The spy has to be in place before the urgent message, which is what cuts the turn off.
  Object.assign(turns.services.userInput, { clearPendingUserInputRequestsForSession })
  await send(URGENT)
  await ended()
  expect(clearPendingUserInputRequestsForSession).toHaveBeenCalledWith(turns.session.id)
})

it('goes on writing a session after a name that is no text was refused', async () => {
  turns = openTurns(new ScriptedBackend())
  await send('One')
  // As a page could send it.
  const name = { text: 'Sales' } as unknown as string
  await expect(turns.services.edits.renameSession(turns.session.id, name)).rejects.toThrow()
  await send('Two')
  // The refused name must not stay behind in the session, where it could make later writes fail;
  // the second exchange has to reach the store.
  expect(stored()).toEqual(['One', 'OK', 'Two', 'OK'])
})
