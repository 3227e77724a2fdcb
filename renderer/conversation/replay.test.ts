/*
 * Runs each recorded conversation through the page in two ways and expects the same outline. The
 * first feeds the events straight to `replay`. The second makes a real session manager live
 * through them with a scripted agent, then checks both the events it sent and the session it
 * stored. That session sits in `turns`, where the script's steps find it and `afterEach` closes
 * it, even when a check has failed.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import type { SessionEvent } from '../../common/sessions/session-events'
import { loadSession } from '../../main/config/sessions/session-storage'
import { handOffForPlan } from '../../main/sessions/agents/hand-offs'
import { storedToMessage } from '../../main/sessions/records/message-records'
import { openTurns, type TurnsOfTest } from '../../main/sessions/testing/open-turns'
import { ScriptedBackend, type ScriptStep } from '../../main/sessions/testing/scripted-backend'
import { mapDrellisSession } from '../shell/bridge/map-session'
import { conversations } from './testing/conversations'
import { openTaskStore, outline, replay, turnsOf } from './testing/replay'

let turns: TurnsOfTest | undefined
afterEach(() => {
  turns?.close()
  turns = undefined
})

it.each(conversations)('shows $name', ({ events, outline: expected }) => {
  expect(outline(turnsOf(replay(events)))).toEqual(expected)
})

it.each(conversations)('shows the same after a restart: $name', async ({ events, outline: expected }) => {
  const { told, stored } = await reenact(events)
  // The recorded events are what the main process really sends.
  expect(outline(turnsOf(replay(told)))).toEqual(expected)
  const store = openTaskStore({ loadTaskById: async () => stored })
  const opened = await store.getState().loadTaskById(stored.id, 'w1')
  expect(opened && outline(turnsOf(opened))).toEqual(expected)
})

/** Lets the real session manager live through the same events, with an agent that follows them as a script. */
async function reenact(events: readonly SessionEvent[]) {
  const chats: { message: string; script: ScriptStep[] }[] = []
  for (const [index, event] of events.entries()) {
    // A user message at the start or right after `complete` begins a chat; one that comes while a
    // turn runs becomes a step of that turn's script. User, text, user, complete, user, complete
    // gives two chats, the first with the text and the second message as its steps.
    const isFirst = index === 0 || events[index - 1]?.type === 'complete'
    if (event.type === 'user_message' && isFirst) chats.push({ message: event.message.content, script: [] })
    else if (event.type !== 'complete') chats.at(-1)?.script.push(toStep(event))
  }
  const opened = openTurns(new ScriptedBackend(chats.map(({ script }) => script)))
  // Has to be set before the first message is sent, because the steps built by `ofSession` look it
  // up when they run.
  turns = opened
  const { services, session } = opened
  for (const [index, { message }] of chats.entries()) {
    await services.turnRunner.sendMessage(session.id, message)
    // The next message must wait for the `complete` of this turn, or it would arrive while the
    // turn still runs.
    await vi.waitFor(() => expect(opened.eventTypes().filter(type => type === 'complete')).toHaveLength(index + 1))
  }
  // The session is loaded from its folder below, so whatever still waits to be written has to go
  // there first.
  await services.persistence.flushSession(session.id)
  const stored = loadSession(session.workspace.rootPath, session.id)
  if (!stored) throw new Error('The session was not stored')
  const read = { ...stored, messages: stored.messages.map(storedToMessage) }
  return { told: opened.events, stored: mapDrellisSession(read, 'w1') }
}

function toStep(event: SessionEvent): ScriptStep {
  const ofSession = (act: (opened: TurnsOfTest) => unknown) => () => turns && act(turns)
  switch (event.type) {
    case 'text_delta':
    case 'thinking_delta':
      return { ...event, text: event.delta }
    case 'text_complete':
      return { ...event, isIntermediate: event.lane === 'narration', lane: event.lane as 'narration' | 'response' }
    case 'thinking_complete':
      return { ...event, redacted: undefined }
    case 'tool_start':
      return { ...event, input: event.toolInput }
    case 'tool_result':
      return { ...event, isError: event.isError ?? false, structuredContent: undefined }
    case 'status':
    case 'info':
      return event
    case 'error':
      return { type: 'error', message: event.error }
    case 'user_message':
      return ofSession(({ services, session }) => services.turnRunner.sendMessage(session.id, event.message.content))
    case 'interrupted':
      return ofSession(({ services, session }) => services.turnRunner.cancelProcessing(session.id))
    case 'plan_submitted':
      return ofSession(({ services, session, folder }) => {
        const path = join(folder, 'plan.md')
        // The hand-off gets a path and not the text, so the file has to exist by then.
        writeFileSync(path, event.message.content)
        return handOffForPlan(services, session, path)
      })
    default:
      // A recording with an event that has no step fails here instead of being played without it.
      throw new Error(`No script for ${event.type}`)
  }
}
