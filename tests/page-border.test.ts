import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeAll, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { build } from '../scripts/build.mjs'
import { Machine } from './program'

beforeAll(() => build(), 120_000)

/** What a script that isn't ours gets of the program from inside one of its windows. */
const REACH_OUT = `(async () => {
  const reach = look => { try { return typeof look() } catch { return 'undefined' } }
  const connection = new Promise(resolve => {
    const socket = new WebSocket('${PAGE_ORIGIN.replace('http', 'ws')}/?key=')
    socket.onopen = () => resolve('open')
    socket.onerror = () => resolve('refused')
  })
  const file = fetch('${PAGE_ORIGIN}/').then(() => 'open', () => 'refused')
  return [reach(() => aiApi), reach(() => genericChannelBridge), reach(() => top.aiApi), await connection, await file]
})()`
const NOTHING = ['undefined', 'undefined', 'undefined', 'refused', 'refused']

it('answers neither a document from outside in a frame nor a foreign tab', async () => {
  const machine = await Machine.create()
  const site = createServer((_request, response) => response.end('A foreign page')).listen(0, '127.0.0.1')
  await once(site, 'listening')
  try {
    const page = await machine.open()
    await expect.poll(() => page.evaluate(REACH_OUT)).toEqual(['object', 'object', 'object', 'refused', 'open'])

    await page.evaluate(`new Promise(onload => document.body.append(
      Object.assign(document.createElement('iframe'), { name: 'outside', sandbox: 'allow-scripts', srcdoc: 'A page', onload })
    )).then(() => {})`)
    // The content policy runs no script of the frame's own, so the test brings one in.
    expect(await page.frame('outside')?.evaluate(REACH_OUT)).toEqual(NOTHING)

    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
    const opened = page.context().waitForEvent('page')
    await page.evaluate(`genericChannelBridge.invoke('tabsBroswer', { action: 'create-tab', data: { url: '${url}' } })`)
    const tab = await opened
    await tab.waitForURL(url)
    expect(await tab.evaluate(REACH_OUT)).toEqual(NOTHING)
  } finally {
    site.close()
    await machine.remove()
  }
})
