/*
 * Tests the element picker in a real browser, both as an extension and as an injected script. A
 * socket plays the canvas: it sends trial steps to the server, the engine carries them out in the
 * page, and the picker's choices come back as notices that the tests take out of a shared list.
 * The tests of one road share a browser and its current page, so they must run in order. Picked
 * values are also compared with those of a real run.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { cpSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, describe, expect, it, vi } from 'vitest'
import WebSocket from 'ws'
import { PAGE_ORIGIN } from '../common/app-constants'
import { type CanvasNotice, type FlowchartElementMessage, PICKER_ORIGIN } from '../common/apps/designer-messages'
import { OptionType } from '../common/apps/task-document'
import { PickerSetup } from '../main/apps/browser/picker-setup'
import { PlaywrightEngine } from '../main/apps/browser/playwright-engine'
import { FlowchartWsServer } from '../main/apps/designer/designer-server'
import { SocketSecret } from '../main/apps/socket-secret'
import { startCloud } from '../platform/cloud/server'
import { extract, field, runFlow, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { build } from '../scripts/build.mjs'
import { endProcessesIn } from './processes'

// Set before any engine starts a browser. The build follows at once, because the tests read the
// extension and the injected script from its output.
vi.stubEnv('KORVANE_HEADLESS', '1')
await build({ only: ['node', 'picker'] })
const BUILT = resolve(import.meta.dirname, '../dist/extensions')
const root = mkdtempSync(join(tmpdir(), 'korvane-designer-'))
const site = await startSmallSite()
const cloud = await startCloud({ port: 0, dataFolder: join(root, 'cloud') })

afterAll(async () => {
  site.close()
  await cloud.close()
  // Browser processes may still hold files in the folder, so they are ended before it is removed,
  // and the removal is retried.
  endProcessesIn(root)
  rmSync(root, { recursive: true, force: true, maxRetries: 20 })
})

it("knows the origin that follows from the extension's key", () => {
  const { key } = JSON.parse(readFileSync(join(BUILT, 'chrome-extension/manifest.json'), 'utf8'))
  // The id is the start of the SHA-256 of the decoded key: 32 hex digits, each moved to the
  // letters a to p. The digit 0 gives code 97, "a", and f gives 97 + 15 = 112, "p".
  const digits = [...createHash('sha256').update(key, 'base64').digest('hex').slice(0, 32)]
  const id = digits.map(digit => String.fromCharCode(97 + Number.parseInt(digit, 16))).join('')
  expect(PICKER_ORIGIN).toBe(`chrome-extension://${id}`)
})

it('runs the new worker of the extension in a profile that knows an older one', async () => {
  const folder = mkdtempSync(join(root, 'update-'))
  cpSync(BUILT, folder, { recursive: true })
  const picker = new PickerSetup(folder, folder, () => ({
    port: 0,
    secret: new SocketSecret(),
    hasBrowserWindow: false,
  }))
  // Both rounds use the same folder and manifest, and only the worker's source differs. The second
  // start must therefore replace the worker that the profile already knows, or it would still
  // report "old".
  for (const build of ['old', 'new']) {
    writeFileSync(join(folder, 'chrome-extension/service-worker.js'), `self.build = '${build}'`)
    const engine = new PlaywrightEngine(() => folder, picker)
    await engine.runBrowser({ remoteDebugPort: 0 })
    expect(await engine.state?.chrome.context.serviceWorkers()[0]?.evaluate('build')).toBe(build)
    await engine.closeBrowser()
  }
})

describe.each(['extension', 'injection'])('the element picker by %s', async road => {
  const folder = mkdtempSync(join(root, road))
  symlinkSync(join(BUILT, 'injected.js'), join(folder, 'injected.js'))
  // The injection road gets a folder that holds only the injected script and no extension. The
  // server is passed as a function because the three objects need one another: the picker asks for
  // the server, which is made from the engine, which is made from the picker.
  const picker = new PickerSetup(road === 'extension' ? BUILT : folder, folder, () => server)
  const engine = new PlaywrightEngine(() => folder, picker)
  const server: FlowchartWsServer = new FlowchartWsServer(engine)
  await server.start()
  // The secret travels as the WebSocket subprotocol, and the origin as a header, so the server can
  // judge both during the handshake.
  const connect = (origin: string, secret = [server.secret.text]) =>
    new WebSocket(`ws://127.0.0.1:${server.port}`, secret, { origin })
  const heard: CanvasNotice[] = []
  const canvas = connect(PAGE_ORIGIN).on('message', frame => heard.push(JSON.parse(String(frame))))
  await once(canvas, 'open')
  // Sent after "open", as the ws library throws on a send while it is still connecting.
  canvas.send(JSON.stringify({ type: 0, message: { id: 2 } }))

  const page = () => engine.state?.currentPage ?? expect.fail('No browser is open.')
  // The node and its parent are JSON texts inside the JSON message, so they are encoded twice. A
  // parent makes the step part of a loop. The socket can be replaced to send the same request from
  // a client that is not the canvas.
  const trial = (type: number, option: OptionType, parameters: object, parent?: object, socket = canvas) => {
    const parentNode = parent ? JSON.stringify({ option: OptionType.LOOP, parameters: parent }) : null
    socket.send(
      JSON.stringify({ type: 4, from: 1, message: { type, node: JSON.stringify({ option, parameters }), parentNode } }),
    )
  }
  // Takes the oldest notice of this type out of the list and leaves the others in place. Repeated
  // calls thus give successive notices, and whatever no test has taken is still there for the last
  // test to find.
  const next = (type: string) =>
    vi.waitFor(() => {
      const position = heard.findIndex(notice => notice.type === type)
      return position < 0 ? expect.fail(`No ${type}`) : (heard.splice(position, 1)[0] as FlowchartElementMessage)
    })
  const choose = (name: string | RegExp) => page().getByRole('menuitem', { name, exact: true }).click()
  const said = () => page().locator('#said').textContent()
  const open = async (links: string) => {
    trial(1, OptionType.OPEN_PAGE, { links })
    // Waiting for the count of the engine's own navigations to fall back to 0 keeps a later
    // navigation from being taken for one of them.
    await vi.waitFor(() => expect([page().url(), engine.state?.ownNavigations]).toEqual([links, 0]))
  }

  afterAll(async () => {
    await engine.closeBrowser()
    server.stop()
  })

  it("picks the shop's products, and a run finds the same values", async () => {
    // Starts the browser that the later tests of this road go on using.
    await engine.runBrowser({ remoteDebugPort: 0 })
    const shop = `${cloud.url}/practice/shop`
    await open(shop)
    await next('title')
    // Aims near the corner, to hit the article itself and not one of the texts in it.
    await page()
      .locator('article')
      .first()
      .click({ position: { x: 6, y: 6 } })
    await choose('选中同类元素（6 个）')
    await choose('采集每个元素的数据')
    const { xpath, loopType, parameters = [] } = await next('multiCollectWithPattern')
    expect(parameters.map(({ name, exampleValues }) => `${name} ${exampleValues[0]?.value}`)).toEqual([
      '字段1 青禾茉莉花茶',
      `字段2 ${shop}#1`,
      '字段3 有货',
      '字段4 ¥38.00',
    ])
    // Shows which road was really taken: the extension runs one service worker, the injection
    // none.
    expect(engine.state?.chrome.context.serviceWorkers()).toHaveLength(road === 'extension' ? 1 : 0)

    const fields = parameters.map(picked => field(picked.name, picked.relativeXPath, picked))
    const steps = [
      step(OptionType.OPEN_PAGE, { links: shop }),
      step(OptionType.LOOP, { xpath, loopType }, extract(...fields)),
    ]
    const { rows } = await runFlow(folder, steps, { file: { is_close_chrome: 1 } })
    // Turns the examples from one list per field into one line per product, for the first five.
    // The run finds six products, so the last row is compared by its name alone.
    const examples = [0, 1, 2, 3, 4].map(row => parameters.map(picked => picked.exampleValues[row]?.value).join('|'))
    expect(rows).toEqual([...examples, expect.stringContaining('晴川折叠雨伞')])
  })

  it('shows whether a condition holds', async () => {
    // The code gets the current loop item as arguments[0], here the first article. The third
    // script calls an undefined function, which must be reported as an error and not as an unmet
    // condition.
    for (const [code, verdict] of [
      ['return arguments[0].innerText.includes("花茶")', '条件成立'],
      ['return false', '条件不成立'],
      ['return nothing()', '脚本运行出错'],
    ]) {
      trial(0, OptionType.CONDITION_BRANCH, { class: 7, code }, { loopType: 1, xpath: '//article' })
      await vi.waitFor(async () => expect(await page().getByRole('status').textContent()).toBe(verdict))
    }
  })

  it('holds a click back until it is chosen, types, and reaches into frames', async () => {
    await open(`${site.url}/things`)
    await page().locator('#box').click()
    // "<Enter>" stands for the key, not for text: the page then reports the key press together
    // with "新".
    await page().getByPlaceholder('要输入的文字').fill('新<Enter>')
    await choose('输入文字')
    expect(await next('inputText')).toMatchObject({
      xpath: '//input[@id="box"]',
      lastAction: 'multiCollectWithPatternWithLoop',
    })
    await vi.waitFor(async () => expect(await said()).toBe('回车新'))

    // A disabled button gets no ordinary click events, yet it must still be possible to pick it.
    // The click is forced because Playwright would otherwise wait for the button to become
    // enabled.
    await page().evaluate('ask.disabled = true')
    await page().locator('#ask').click({ force: true })
    await choose('采集文字')
    expect((await next('singleCollect')).parameters).toMatchObject([{ relativeXPath: '//button[@id="ask"]' }])
    await page().evaluate('ask.disabled = false')

    trial(1, OptionType.CLICK_ELEMENT, { xpath: '//*[@id="ask"]', alertHandleType: 1 })
    await vi.waitFor(async () => expect(await said()).toBe('true'))

    const frame = page().frameLocator('iframe')
    await frame.locator('#inner').click()
    await frame.getByRole('menuitem', { name: '采集文字' }).click()
    // The path counts from the frame's own document, and the iframe mark tells that it does.
    expect((await next('singleCollect')).parameters).toMatchObject([
      { relativeXPath: '//p[@id="inner"]', iframe: true },
    ])

    await open(`${site.url}/list`)
    await page().locator('#next').click()
    // The menu shows that the click has been handled, so an unchanged address now means it was
    // held back. Only the choice from the menu moves on to page 2.
    await page().getByRole('menu').waitFor()
    expect(page().url()).toBe(`${site.url}/list`)
    await choose('循环点击下一页')
    await next('loopClickNextPage')
    await vi.waitFor(() => expect(page().url()).toContain('page=2'))
  })

  it('tries a step as a run does it, on the first item of its loop', async () => {
    await open(`${site.url}/things`)
    const chosen = () => page().evaluate('pick.selectedOptions[0].label')
    const xpath = '//select'
    // Only the first item of the list is tried: "丙" is selected and "甲" is left alone.
    trial(1, OptionType.CHANGE_OPTION, { xpath, useLoop: true }, { loopType: 3, textList: '丙\n甲' })
    await vi.waitFor(async () => expect(await chosen()).toBe('丙'))
    // The option's value is a script, whose result "乙" is what gets matched.
    trial(1, OptionType.CHANGE_OPTION, { xpath, optionMode: 3, optionValue: 'JS("`乙`")' })
    await vi.waitFor(async () => expect(await chosen()).toBe('乙'))
    trial(
      1,
      OptionType.CLICK_ELEMENT,
      { useLoop: true, clickWay: 2, alertHandleType: 1 },
      { loopType: 2, pathList: '//*[@id="ask"]\n//b' },
    )
    await vi.waitFor(async () => expect(await said()).toBe('双击'))
    // Nothing on the page matches this path, and both kinds of trial have to say so.
    for (const type of [0, 1]) {
      trial(type, OptionType.CLICK_ELEMENT, { xpath: '//u' })
      expect(await next('notify')).toMatchObject({ message: expect.stringContaining('找不到') })
    }
  })

  it('picks what stands there when the page has drawn itself anew', async () => {
    await open(`${site.url}/list`)
    // Assigning the markup again replaces every list item with an equal new element. A picker that
    // held on to the old elements would be left with detached ones.
    const redraw = () => page().evaluate('document.querySelector("ul").innerHTML += ""')
    await page().locator('li').last().click()
    await redraw()
    await choose('采集文字')
    expect((await next('singleCollect')).parameters).toMatchObject([
      { relativeXPath: '/html[1]/body[1]/ul[1]/li[2]', exampleValues: [{ value: '货2' }] },
    ])
    await page().locator('li').last().click()
    await redraw()
    await choose('选中同类元素（2 个）')
    await redraw()
    await choose('采集每个元素的数据')
    expect((await next('multiCollectWithPattern')).parameters?.[0]).toMatchObject({
      relativeXPath: '//a',
      exampleValues: [{ value: '货1' }, { value: '货2' }],
    })
  })

  it('records the addresses that the user types, not those of trial runs', async () => {
    const devtools = await page().context().newCDPSession(page())
    const url = `${site.url}/login`
    // The transition type makes this count as an address typed by the user. Had an earlier trial
    // run left an openPage notice, next would find that one first and its address would not match.
    await devtools.send('Page.navigate', { url, transitionType: road === 'extension' ? 'address_bar' : 'typed' })
    expect(await next('openPage')).toMatchObject({ url, links: url })
  })

  it('gives cookies and trial runs to the canvas alone, and refuses web sites and other users', async () => {
    // A foreign origin, no secret and a wrong secret are each refused in the handshake, before any
    // message can be sent.
    await expect(once(connect(site.url), 'open')).rejects.toThrow('401')
    for (const guess of [[], ['guess']]) await expect(once(connect(PAGE_ORIGIN, guess), 'open')).rejects.toThrow('401')
    // This client has the right secret and the picker's origin, so it connects. It then introduces
    // itself like the canvas and asks for cookies and a trial run, neither of which it may have.
    const intruder = connect(PICKER_ORIGIN)
    await once(intruder, 'open')
    intruder.send(JSON.stringify({ type: 0, message: { id: 2 } }))
    intruder.send(JSON.stringify({ type: 7, from: 1, message: '' }))
    trial(1, OptionType.OPEN_PAGE, { links: `${site.url}/list` }, undefined, intruder)
    intruder.close()
    // Frames arrive in order, so once the closing handshake is complete the server has received
    // all its requests. The canvas must then get just the one answer to its own question, and the
    // page must still be where the previous test left it.
    await once(intruder, 'close')
    canvas.send(JSON.stringify({ type: 7, from: 1, message: '' }))
    expect(await next('GetCookies')).toEqual({ type: 'GetCookies', message: 'user=xiaohe' })
    expect(heard.filter(({ type }) => type !== 'title')).toEqual([])
    expect(page().url()).toBe(`${site.url}/login`)
  })
})
