/*
 * Checks that an event reaches the sink only when both a sink and a workspace id are there, and
 * that a throwing sink doesn't throw at the caller.
 */
import { expect, it, vi } from 'vitest'
import { SessionEventPublisher } from './session-event-publisher'

it('reaches the pages, and survives an observer that fails', () => {
  const publisher = new SessionEventPublisher()
  const event = { type: 'session_created', sessionId: 's1' } as const
  const sink = vi.fn(() => {
    throw new Error('observer')
  })
  publisher.publishSessionEvent(event, 'w1')
  publisher.setEventSink(sink)
  publisher.publishSessionEvent(event, undefined)
  publisher.publishSessionEvent(event, 'w1')
  // Of three calls just the last arrives.
  expect(sink.mock.calls).toEqual([['session:event', { to: 'workspace', workspaceId: 'w1' }, event]])
})
