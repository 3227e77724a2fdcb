/*
 * Joins the flow editor's store, the picker in a real browser and the executor: a flow is put
 * together by clicking in a site served here, and is then run against that site as it looks on a
 * given day. The site and the checks share `day`, which changes goods, places and counts, so a
 * recorded step must find its element by something that lasts. The set-up runs in a fixed order:
 * build, site, designer server, the editor's link, browser. Both tests share one store and one
 * browser, which `design` resets and navigates.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, expect, it, vi } from 'vitest'
import WebSocket from 'ws'
import { PAGE_ORIGIN } from '../common/app-constants'
import { OptionType, type TaskFlowNode } from '../common/apps/task-document'
import { normalizeTaskFlowGraph } from '../common/apps/task-graph'
import { PickerSetup } from '../main/apps/browser/picker-setup'
import { PlaywrightEngine } from '../main/apps/browser/playwright-engine'
import { FlowchartWsServer } from '../main/apps/designer/designer-server'
import { outputsOf } from '../platform/cloud/seeds/apps/flow'
import { runFlow } from '../platform/executor/testing/flow-runner'
import { build } from '../scripts/build.mjs'
import { endProcessesIn } from './processes'

// The editor modules loaded below get these mocks. `call` receives its answers further down,
// before the link connects.
vi.mock('../renderer/shell/bridge/call')
vi.mock('../renderer/shell/feedback/toast')
vi.stubEnv('KORVANE_HEADLESS', '1')
// The types of a page and those of the main process don't go together, so the editor is loaded without its own.
const load = (file: string) => import(resolve(import.meta.dirname, '../renderer', `${file}.ts`))
const { flowStore }: { flowStore: FlowStore } = await load('flow-editor/model/flow-store')
const { wsStore } = await load('flow-editor/picker/picker-link')
const { call } = await load('shell/bridge/call')

interface FlowStore {
  state: { nodeList: TaskFlowNode[] }
  reset(): void
  addElement(option: OptionType, parameters: object): void
  deleteElement(index: number): void
}

await build({ only: ['node', 'picker'] })

/** The shop is another one each day: other goods, ids, advertisements and one more page. */
let day = 0
/**
 * On day 0, page 1 has places (0+0+1) and (1+0+1), so 酒1 and 米1. On day 1 it has 米1 and 油1.
 */
const goodsOf = (page: number) => [0, 1].map(place => `${'茶酒米油盐糖'[(place + day + page) % 6]}${page}`)
/**
 * The price follows from the first character of the name, so the checks can work it out for
 * themselves.
 */
const priceOf = (name: string) => `¥${name.charCodeAt(0) % 100}`

function shop(page: number): string {
  // On day 0 page 2 is the last, on day 1 page 3. The last page keeps the words '下一页' but without
  // a link, and a loop that clicks them has to end there.
  const next = page < 2 + day ? `<a href="/?page=${page + 1}">下一页</a>` : '<span>下一页</span>'
  const pager = `<p>${page > 1 ? `<a href="/?page=${page - 1}">上一页</a>` : ''}<a>1</a><a>2</a>${next}</p>`
  const advertisement = '<li class="item"><a href="/none">广告</a></li>'
  // Advertisements share the class `item` with the goods, and one stands between the two goods.
  // The first good also has an extra <i> before its title. Neither class nor position is thus
  // enough to tell the goods apart.
  const items = goodsOf(page).map(
    (name, place) => `<li class="item" id="g${Math.random()}">${place === 0 ? '<i>特价</i>' : ''}
<h3><a href="/good?${encodeURIComponent(name)}">${name}</a></h3><small onclick="document.title = '点过'">包邮</small> <b>${priceOf(name)}</b></li>`,
  )
  return `${pager}<ul><li>今日</li>${advertisement.repeat(day)}${items.join(advertisement)}</ul>${pager}`
}

/**
 * Each control adds its name to #said, which so tells what was clicked and in which order. The two
 * boxes both read '全部' and differ only by the label before them, as their ids are random. On day 1
 * a notice pushes them down and the inbox counts 857 instead of 856.
 */
const FORM =
  () => `${'<p>通知</p>'.repeat(day)}<label>城市</label><div id="w${Math.random()}" onclick="said.append('城市')">全部</div>
<label>户型</label><div id="w${Math.random()}" onclick="said.append('户型')">全部</div>
<a href="#" onclick="said.append('信')">收件箱 (${856 + day})</a><a href="#" onclick="said.append('垃圾')">垃圾箱 (3)</a><p id="said"></p>`

const web = createServer((request, response) => {
  const { pathname, search, searchParams } = new URL(request.url ?? '/', 'http://shop')
  const name = decodeURIComponent(search.slice(1))
  // On day 1 a 重量 pair comes before 库存, so the first <dd> is no longer the one that was picked.
  const detail = `<h1>${name}</h1><dl>${'<dt>重量</dt><dd>1</dd>'.repeat(day)}<dt>库存</dt><dd>${name}有货</dd></dl>`
  const body = { '/good': detail, '/form': FORM() }[pathname] ?? shop(Number(searchParams.get('page') ?? 1))
  response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html><body>${body}`)
})
await once(web.listen(0, '127.0.0.1'), 'listening')
const site = `http://127.0.0.1:${(web.address() as AddressInfo).port}`

const folder = mkdtempSync(join(tmpdir(), 'korvane-picked-'))
/**
 * Picker, engine and server need each other in a circle. The picker gets a function, because
 * `server` is declared only below and can't be read before that.
 */
const picker = new PickerSetup(resolve(import.meta.dirname, '../dist/extensions'), folder, () => server)
const engine = new PlaywrightEngine(() => folder, picker)
const server: FlowchartWsServer = new FlowchartWsServer(engine)
await server.start()
vi.stubGlobal(
  'WebSocket',
  class extends WebSocket {
    /**
     * A browser would send the page's origin by itself; in Node it has to be given. The secret
     * travels as the subprotocol.
     */
    constructor(url: string, secret: string) {
      super(url, [secret], { origin: PAGE_ORIGIN })
    }
  },
)
// Channels that end in "port" get the port, others the secret. This must be in place before
// `connect` asks.
call.mockImplementation(async ({ channel }: { channel: string }) =>
  /port$/.test(channel) ? server.port : server.secret.text,
)
wsStore.connect()
await engine.runBrowser({ remoteDebugPort: 0 })

afterAll(async () => {
  wsStore.disconnect()
  await engine.closeBrowser()
  server.stop()
  // `close` only stops new connections; those still active are cut by the second call.
  web.close().closeAllConnections()
  endProcessesIn(folder)
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
})

const page = () => engine.state?.currentPage ?? expect.fail('No browser is open.')

async function design(path: string): Promise<void> {
  flowStore.reset()
  flowStore.addElement(OptionType.OPEN_PAGE, { links: site + path })
  await engine.state?.navigate(tab => tab.goto(site + path))
}

/** Points at an element and chooses from the picker's menus, until the flow has its new step or field. */
async function pick(element: Locator, ...entries: (string | RegExp)[]): Promise<void> {
  // The new step arrives over the socket some time after the last menu click, so the list is noted
  // before the first click and compared until it differs.
  const before = JSON.stringify(flowStore.state.nodeList)
  await element.click({ position: { x: 4, y: 4 } })
  for (const name of entries) await element.page().getByRole('menuitem', { name, exact: true }).click()
  await vi.waitFor(() => expect(JSON.stringify(flowStore.state.nodeList)).not.toBe(before))
}

async function runOn(dayOfRun: number) {
  day = dayOfRun
  // The waiting times are zeroed in copies of the nodes, so a run is quick and the store keeps its
  // own values for the next one.
  const graph = normalizeTaskFlowGraph(flowStore.state.nodeList).map(node => {
    return { ...node, parameters: { ...node.parameters, wait: 0, historyWait: 0 } }
  })
  const run = await runFlow(folder, [], { document: { graph }, file: { output_params: outputsOf(graph) } })
  return { rows: run.rows, warnings: run.receipt.warnings }
}

it('collects every product of every page, each day', async () => {
  await design('/')
  await pick(page().locator('h3 a').first(), '选中同类元素（2 个）', '采集每个元素的数据')
  // Price and link are picked on the second good, although the set was started from the first: a
  // choice made in one member has to count for the others.
  await pick(page().locator('b').nth(1), '采集文字')
  await pick(page().locator('h3 a').nth(1), '点击')
  await vi.waitFor(() => expect(page().url()).toContain('/good'))
  await pick(page().locator('dd'), '采集文字')
  await page().goBack({ waitUntil: 'commit' })
  await pick(page().locator('small').first(), '点击')
  await vi.waitFor(async () => expect(await page().title()).toBe('点过'))
  // The click on '包邮' has shown its effect in the title; its step, the last in the list, is taken
  // out again before the paging is added.
  flowStore.deleteElement(flowStore.state.nodeList.length - 1)
  await pick(page().getByText('下一页').last(), '循环点击下一页')

  for (const today of [0, 1]) {
    const { rows, warnings } = await runOn(today)
    // `goodsOf` reads `day`, which `runOn` has just set: four names from two pages on day 0, six
    // from three pages on day 1.
    const names = Array.from({ length: 2 + today }, (_, number) => goodsOf(number + 1)).flat()
    const wanted = names.map(name => `${name}|${site}/good?${encodeURIComponent(name)}|${priceOf(name)}|${name}有货`)
    expect([rows, warnings]).toEqual([wanted, []])
  }
})

it('finds controls again whose ids, numbers and places have changed', async () => {
  day = 0
  await design('/form')
  await pick(page().locator('div').nth(1), '点击')
  const said = () => page().locator('#said').textContent()
  await vi.waitFor(async () => expect(await said()).toBe('户型'))
  await pick(page().getByText('收件箱'), '点击')
  await vi.waitFor(async () => expect(await said()).toBe('户型信'))
  await pick(page().locator('#said'), '采集文字')
  // The run opens the form anew with an empty #said, so '户型信' means that exactly the two picked
  // controls were clicked, in their order.
  expect(await runOn(1)).toEqual({ rows: ['户型信'], warnings: [] })
})
