/*
 * Runs the session event bridge against an in-memory shell with two open windows and two working
 * observers, between which a third one throws on purpose. The first send shows the order of
 * delivery and that the failing observer stops neither the next one nor the sender. The second
 * send shows what is left once the observers are removed and one window is destroyed.
 */
import { expect, it } from 'vitest'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { addSessionEventObserver, createSessionEventBridge } from './session-event-bridge'

it('pushes every event to all open windows, then to the observers in their order', () => {
  const shell = createInMemoryShell({ userData: '/unused' })
  installDesktopShell(shell)
  const open = () => shell.windows.create({ page: { bridgeScript: 'page' } }).page
  const pages = [open(), open()]
  const seen: unknown[] = []
  // Notes how many pushes the second page holds at the time of the call; the 1 expected below
  // proves that the windows came first.
  const removeFirst = addSessionEventObserver((...push) => seen.push(['first', pages[1]?.received.length, ...push]))
  const removeFailing = addSessionEventObserver(() => {
    throw new Error('observer')
  })
  const removeSecond = addSessionEventObserver(channel => seen.push(['second', channel]))

  const target = { to: 'workspace', workspaceId: 'w1' } as const
  const send = createSessionEventBridge()
  send('session:event', target, { type: 'x' })
  expect(pages.map(page => page.received)).toEqual(
    Array(2).fill([{ channel: 'session:event', args: [target, { type: 'x' }] }]),
  )
  expect(seen).toEqual([
    ['first', 1, 'session:event', target, { type: 'x' }],
    ['second', 'session:event'],
  ])

  removeFirst()
  removeFailing()
  removeSecond()
  shell.windows.all()[0]?.destroy()
  send('labels:changed', { to: 'all' })
  // Still the two entries of the first send, while the window left open has its second push.
  expect(seen).toHaveLength(2)
  expect(pages[1]?.received).toHaveLength(2)
})
