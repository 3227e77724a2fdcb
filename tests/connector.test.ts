/*
 * Connects two services by key, one a plain HTTP API and one an MCP server, before any
 * conversation exists, and then lets a scripted model call both. Two local servers take the place
 * of the services and keep what they received, so the test can tell that the keys entered in the
 * dialogs really travel with the calls.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { CreateSourceInput } from '../common/sources/source-types'
import { startRemoteServer } from '../main/sources/mcp/testing/remote-server'
import { answered, button, chatJourney, say } from './chat'

chatJourney(
  'connects services with their keys, before the first conversation, and uses them',
  async (page, machine) => {
    const stock = await startRemoteServer()
    const served: string[] = []
    // Only the bearer key "right" gets a 200 and has its path noted; anything else gets a 401,
    // which is what the dialog has to report.
    const orders = createServer(({ headers, url = '' }, reply) => {
      const isRight = headers.authorization === 'Bearer right'
      if (isRight) served.push(url)
      reply.writeHead(isRight ? 200 : 401).end('{"orders":[7]}')
    })
    await new Promise<void>(done => orders.listen(0, '127.0.0.1', done))
    try {
      const baseUrl = `http://127.0.0.1:${(orders.address() as AddressInfo).port}/`
      const api = { baseUrl, authType: 'bearer', testEndpoint: { method: 'GET', path: 'orders' } } as const
      await add(page, { name: 'Orders', provider: 'shop', type: 'api', enabled: true, api })
      const mcp = { url: stock.url, authType: 'bearer' } as const
      await add(page, { name: 'Stock', provider: 'shop', type: 'mcp', enabled: true, mcp })
      await page.reload()
      await button(page, '开始任务').click()

      // A refused key leaves the dialog open, so the right one is typed into the same field.
      const dialog = await connect(page, 'Orders', 'wrong')
      await dialog.getByText('Orders不接受这个凭据').waitFor()
      await dialog.getByRole('textbox').fill('right')
      await page.keyboard.press('Enter')
      await dialog.waitFor({ state: 'detached' })
      await (await connect(page, 'Stock', 'key')).waitFor({ state: 'detached' })

      machine.cloud.switches.playModel('有多少订单', [
        { tools: [{ name: 'mcp__orders__api_orders', input: { path: 'orders?of=today', method: 'GET' } }] },
        { tools: [{ name: 'mcp__stock__find', input: {} }] },
        { text: '有一张订单。' },
      ])
      await say(page, '有多少订单')
      await answered(page, '有一张订单。')
      // The connection test may have left a plain /orders here as well; the query shows that the
      // model's own call arrived with its path intact.
      expect(served).toContain('/orders?of=today')
      expect(stock.lastHeaders.authorization).toBe('Bearer key')
    } finally {
      await stock.stop()
      orders.close()
    }
  },
)

/** The page for it comes later. */
const add = (page: Page, source: CreateSourceInput) =>
  page.evaluate(
    `workspaceSessionApi.list().then(([{ wkpCode }]) => aiApi.createSource(wkpCode, ${JSON.stringify(source)}))`,
  )

/**
 * Returns as soon as the key is sent, with the outcome still open. The caller waits for either the
 * refusal or the closing of the dialog.
 */
async function connect(page: Page, name: string, key: string) {
  await button(page, '更多功能').click()
  await page.getByRole('dialog').getByText('连接器').click()
  await page.getByRole('dialog').getByText(name).click()
  const dialog = page.getByRole('dialog', { name: `连接 ${name}` })
  await dialog.getByRole('textbox').fill(key)
  await page.keyboard.press('Enter')
  return dialog
}
