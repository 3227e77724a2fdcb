import { EventEmitter } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { Tabs } from './tabs'

type Arguments = Parameters<typeof Tabs.open>

it('follows a click that fetches something and then leads to the next page', async () => {
  let address = 'http://shop.test/sign-in'
  let isLoaded = true
  const frame = {
    page: () => page,
    // As Chrome does, it fails the questions to a page that leaves.
    evaluate: async () => {
      const asked = address
      await pause(20)
      if (address !== asked) throw new Error('Execution context was destroyed')
    },
    waitForLoadState: async () => {
      await pause(50)
      isLoaded = true
    },
  }
  const page = Object.assign(new EventEmitter(), {
    mainFrame: () => frame,
    url: () => address,
    isClosed: () => false,
    addInitScript: async () => {},
  })
  const request = (resourceType: string) => ({
    url: () => address,
    resourceType: () => resourceType,
    // Only the document request counts as a navigation, so `follow` doesn't add the fetch to its
    // loading frames.
    isNavigationRequest: () => resourceType === 'document',
    frame: () => frame,
  })
  const devtools = Object.assign(new EventEmitter(), { send: async () => {} })
  const context = Object.assign(new EventEmitter(), { pages: () => [page], setDefaultTimeout: () => {} })
  const chrome = { browser: { newBrowserCDPSession: async () => devtools }, context }
  const tabs = await Tabs.open(chrome as unknown as Arguments[0], {} as Arguments[1], {} as Arguments[2])

  const signIn = async () => {
    page.emit('request', request('fetch'))
    await pause(50)
    const next = request('document')
    page.emit('request', next)
    address = 'http://shop.test/orders'
    isLoaded = false
    page.emit('response', { request: () => next })
    // Until `framenavigated` fires, the frame stays among those `follow` counts as loading.
    await pause(20)
    page.emit('framenavigated', frame)
  }
  let signingIn: Promise<void> | undefined
  await tabs.follow(async () => {
    // Not awaited here, so `follow` begins its waiting while the sign-in is still under way.
    signingIn = signIn()
  }, 10)
  // Had `follow` returned early, `isLoaded` could still hold its initial true; finishing the
  // sign-in first makes the check meaningful.
  await signingIn
  expect(isLoaded).toBe(true)
})
