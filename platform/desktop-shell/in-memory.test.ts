/*
 * Checks the in-memory shell as a whole: what crosses between page and handlers, and in which
 * order quitting runs. Listeners are taken away one by one, so each refusal is seen on its own
 * before the quit goes through.
 */
import { describe, expect, it } from 'vitest'
import { createInMemoryShell } from './in-memory'

const createShell = () => createInMemoryShell({ userData: '/tmp/korvane-never-written' })

describe('in-memory shell', () => {
  it('carries requests and pushes as copies, and failures as their message only', async () => {
    const { page, channels } = createShell()
    const answer = { list: [undefined, null], bytes: new Uint8Array([1, 2]) }
    channels.handle('ask', (event, question) => (question === 'who' ? event.page.id : answer))
    channels.handle('fail', () => {
      throw Object.assign(new TypeError('no'), { secret: 'x' })
    })
    expect(await page.invoke('ask', 'who')).toBe(page.id)
    const received = await page.invoke('ask')
    expect(received).toEqual(answer)
    expect(received).not.toBe(answer)
    // Strict equality also compares the class, so a TypeError or the extra field getting through
    // would fail.
    await expect(page.invoke('fail')).rejects.toStrictEqual(new Error('no'))
    await expect(page.invoke('nobody')).rejects.toThrow('nobody')

    // Asked for before the push, since earlier pushes are not reported.
    const next = page.nextPush('news')
    page.send('news', { a: undefined }, 2)
    expect(await next).toEqual([{ a: undefined }, 2])
    expect(() => page.send('news', () => {})).toThrow()
  })

  it('quits only when before-quit and every window agree', async () => {
    const { app, windows } = createShell()
    const events: string[] = []
    const window = windows.create({})
    // Subscribing returns the function that ends it, which later lifts the refusal.
    const allowQuit = app.onBeforeQuit(quitting => quitting.prevent())
    app.quit()
    expect(window.isDestroyed()).toBe(false)

    allowQuit()
    const allowClose = window.onClose(closing => closing.prevent())
    app.quit()
    expect([window.isDestroyed(), app.exitCode]).toEqual([false, undefined])

    allowClose()
    window.onClosed(() => events.push('closed'))
    app.onAllWindowsClosed(() => events.push('all closed'))
    app.onQuit(() => events.push('quit'))
    app.quit()
    expect(await app.ended).toBe(0)
    // "all closed" is absent: during a quit the closing of the last window is not announced that
    // way.
    expect(events).toEqual(['closed', 'quit'])
  })
})
