/*
 * Runs the event bus and the updater against an in-memory desktop shell, so that pages, pushes and
 * update events can be driven by hand. Each test gets a new shell and a new bus from beforeEach,
 * and the updater reports to its pages through that bus.
 */
import { tmpdir } from 'node:os'
import { beforeEach, describe, expect, it } from 'vitest'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { ElectronEventBus } from './event-bus'
import { ElectronUpdater } from './updater'

let shell: InMemoryShell
let eventBus: ElectronEventBus

beforeEach(() => {
  shell = createInMemoryShell({ userData: tmpdir() })
  // The shell has to be installed before initEventPipe, which registers its handler on the
  // installed shell.
  installDesktopShell(shell)
  eventBus = new ElectronEventBus()
  eventBus.initEventPipe()
})

const openPage = () => shell.windows.create({ page: { bridgeScript: 'page' } }).page

describe('the event pipe', () => {
  // An undefined isCrossProcess falls back to true in the handler, hence one push; false gives
  // none.
  it.each([
    ['every other page', undefined, 1],
    ['nobody else when the page says so', false, 0],
  ])('carries a page’s event to the main process and %s', async (_case, isCrossProcess, pushes) => {
    const [sender, other] = [openPage(), openPage()]
    const heard: unknown[] = []
    eventBus.on('saved', payload => heard.push(payload))
    await sender.invoke('__eventPipe', { eventName: 'saved', eventArgs: { id: 1 }, isCrossProcess })

    expect(heard).toEqual([{ id: 1 }])
    // The sender is left out by its page id, or it would meet its own event twice.
    expect(sender.received).toEqual([])
    expect(other.receivedOn('__eventPipe')).toEqual(
      Array.from({ length: pushes }, () => [{ eventName: 'saved', eventArgs: { id: 1 } }]),
    )
  })
})

describe('the updater', () => {
  it('checks once at a time, tells the pages, and installs only what is downloaded', async () => {
    const page = openPage()
    const updater = new ElectronUpdater(eventBus)
    expect(shell.updater.installOnQuit).toBe(false)

    // The first check throws. That has to free the updater again, or the next call would be
    // ignored.
    shell.updater.onCheck = () => {
      throw new Error('no feed')
    }
    await updater.checkForUpdates()
    shell.updater.onCheck = () => shell.updater.fireChecking()
    await updater.checkForUpdates()
    await updater.checkForUpdates()
    // The failed check and the second one count; the third call came while the second was still
    // running.
    expect(shell.updater.checks).toBe(2)

    shell.updater.fireAvailable({ version: '2.0.0' })
    // The update is only announced at this point, so the call must do nothing.
    updater.installUpdate()
    expect(shell.updater.installs).toEqual([])
    shell.updater.fireDownloaded({ version: '2.0.0' })
    updater.installUpdate()
    expect(shell.updater.installs).toEqual([{ silent: false, restart: true }])

    const events = page.receivedOn('__eventPipe').map(([event]) => (event as { eventName: string }).eventName)
    expect(events).toEqual(['app-update-error', 'app-update-checking', 'app-update-available', 'app-update-downloaded'])
  })
})
