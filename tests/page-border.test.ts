import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeAll, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { build } from '../scripts/build.mjs'
import { Machine } from './program'

beforeAll(() => build())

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
  machine.allowErrors("from origin 'null' has been blocked", `net::ERR_FAILED (${PAGE_ORIGIN}/)`)
  // Its tab loads unseen, where the test can't look in, so the foreign page tells its own site what it got.
  let reported: string[] | undefined
  const site = createServer((request, response) => {
    if (request.url?.startsWith('/got/')) reported = request.url.split('/').slice(2)
    response.setHeader('Content-Type', 'text/html')
    response.end(`<script>${REACH_OUT}.then(got => fetch('/got/' + got.join('/')))</script>`)
  }).listen(0, '127.0.0.1')
  await once(site, 'listening')
  try {
    const page = await machine.open()
    await expect.poll(() => page.evaluate(REACH_OUT)).toEqual(['object', 'object', 'object', 'refused', 'open'])

    await page.evaluate(`new Promise(onload => document.body.append(
      Object.assign(document.createElement('iframe'), { name: 'outside', sandbox: 'allow-scripts', srcdoc: 'A page', onload })
    )).then(() => {})`)
    // The content policy runs no script of the frame's own, so the test brings one in.
    const outside = page.frameLocator('[name=outside]').getByText('A page')
    expect(await outside.evaluate(REACH_OUT)).toEqual(NOTHING)

    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
    await page.evaluate(`genericChannelBridge.invoke('tabsBroswer', { action: 'create-tab', data: { url: '${url}' } })`)
    await expect.poll(() => reported).toEqual(NOTHING)
  } finally {
    site.close()
  }
})
