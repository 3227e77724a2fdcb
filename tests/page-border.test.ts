import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { build } from '../scripts/build.mjs'
import { Machine } from './program'

let machine: Machine

beforeAll(() => build(), 120_000)
beforeEach(async () => {
  machine = await Machine.create()
})
afterEach(() => machine.remove())

/** What a stranger's script gets of the program, from inside one of its windows. */
const TRY_EVERYTHING = `(async () => {
  const reach = look => { try { return typeof look() } catch { return 'undefined' } }
  const connects = new Promise(resolve => {
    const socket = new WebSocket('${PAGE_ORIGIN.replace('http', 'ws')}/?key=')
    socket.onopen = () => resolve('connected')
    socket.onerror = () => resolve('refused')
  })
  return [
    reach(() => aiApi), reach(() => genericChannelBridge), reach(() => top.aiApi), reach(() => opener.aiApi),
    await connects,
    await fetch('${PAGE_ORIGIN}/').then(answer => answer.text(), () => 'refused'),
  ]
})()`
const NOTHING = ['undefined', 'undefined', 'undefined', 'undefined', 'refused', 'refused']

it('brings a large file over unchanged, and answers neither outside documents nor foreign tabs', async () => {
  const page = await machine.open()
  const path = join(machine.folder, 'home/film.mp4')
  await mkdir(join(machine.folder, 'home'), { recursive: true })
  const film = randomBytes(30 * 1024 * 1024)
  await writeFile(path, film)
  const digest = await page.evaluate(
    `aiApi.readFileBinary(${JSON.stringify(path)})
      .then(bytes => crypto.subtle.digest('SHA-256', bytes))
      .then(digest => new Uint8Array(digest).toHex?.() ?? [...new Uint8Array(digest)].map(byte => byte.toString(16).padStart(2, '0')).join(''))`,
  )
  expect(digest).toBe(createHash('sha256').update(film).digest('hex'))

  const outside = `<script>${TRY_EVERYTHING}.then(found => top.postMessage(found, '*'))</script>`
  const found = await page.evaluate(html => {
    const frame = document.createElement('iframe')
    frame.sandbox.add('allow-scripts')
    frame.srcdoc = html
    document.body.append(frame)
    return new Promise(resolve => addEventListener('message', ({ data }) => resolve(data), { once: true }))
  }, outside)
  expect(found).toEqual(NOTHING)

  const site = createServer((_request, response) => response.end('<title>Foreign</title>')).listen(0, '127.0.0.1')
  await once(site, 'listening')
  try {
    const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
    const tabOpens = page.context().waitForEvent('page')
    const action = { action: 'create-tab', data: { url: address } }
    await page.evaluate(`genericChannelBridge.invoke('tabsBroswer', ${JSON.stringify(action)})`)
    const tab = await tabOpens
    await tab.waitForURL(address)
    expect(await tab.evaluate(TRY_EVERYTHING)).toEqual(NOTHING)
  } finally {
    site.close()
  }
}, 60_000)
