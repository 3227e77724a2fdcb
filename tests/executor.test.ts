/*
 * Flows are put together from short step helpers, run through the built executor against a small
 * local site in a Chrome, and judged by the rows, receipt, status messages and exit code that come
 * back. The tables of cases are pure data: a list of steps beside the rows or the error text it
 * must lead to. The runs share one temporary folder, with a Chrome profile inside it, so a browser
 * can outlive the run that used it. The test that cuts a run off from its server stands at the end
 * and expects that shared Chrome to be gone afterwards.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { SMTPServer } from 'smtp-server'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { OptionType } from '../common/apps/task-document'
import { endChrome, findChrome } from '../platform/chrome/running-chrome'
import { type FlowStep, layOut } from '../platform/cloud/seeds/apps/flow'
import { extract, type FlowOptions, field, runFlow, startFlow, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { build } from '../scripts/build.mjs'
import { endProcessesIn } from './processes'

// The build and the site are awaited at the top level, not in beforeAll, because the case tables
// below already read site.url while the tests are being collected.
await build({ only: ['node'] })
const site = await startSmallSite()
const folder = mkdtempSync(join(tmpdir(), 'korvane-executor-'))
const profile = join(folder, 'profile')

// Order matters here. Chrome is found by its profile, so it is looked up and ended while the
// folder still exists, then leftover processes of the folder are ended, and the folder goes last.
// The retries cover files that a dying process still holds for a moment.
afterAll(async () => {
  const chrome = await findChrome(profile)
  if (chrome) await endChrome(chrome)
  site.close()
  endProcessesIn(folder)
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
})

type Parameters = Record<string, unknown>
/**
 * No page is expected to answer at this address. A flow meeting it in a list warns and goes on,
 * while a flow whose one address it is fails.
 */
const DEAD = 'http://127.0.0.1:47/'
/**
 * The extra parameters are spread last, so a caller can replace links altogether, as open('', {
 * links: DEAD }) does to leave the site.
 */
const open = (path: string, more?: Parameters) => step(OptionType.OPEN_PAGE, { links: site.url + path, ...more })
const click = (xpath: string, more?: Parameters) => step(OptionType.CLICK_ELEMENT, { xpath, ...more })
const type = (more: Parameters) => step(OptionType.INPUT_TEXT, { xpath: '//input', ...more })
const choose = (more: Parameters) => step(OptionType.CHANGE_OPTION, { xpath: '//select', ...more })
const custom = (codeMode: number, code = '', more?: Parameters) =>
  step(OptionType.CUSTOM_ACTION, { codeMode, code, ...more })
/**
 * The title is the same as the column that read fills, so results of code and of extraction land
 * in one column and a later step can refer to either as Field["值"].
 */
const record = (codeMode: number, code: string, more?: Parameters) => ({
  ...custom(codeMode, code, { recordASField: 1, ...more }),
  title: '值',
})
const loop = (loopType: number, more: Parameters, ...steps: FlowStep[]) =>
  step(OptionType.LOOP, { loopType, ...more }, ...steps)
/**
 * The condition gets a single branch, so when the test does not hold there is no other branch to
 * take and the steps are skipped.
 */
const when = (test: Parameters, ...steps: FlowStep[]) =>
  step(OptionType.IF_CONDITION, {}, step(OptionType.CONDITION_BRANCH, test, ...steps))
const read = (xpath: string, more = {}) => extract(field('值', xpath, more))
/**
 * Content type 15 takes its text from JS and needs no element. Field references in it are replaced
 * first: after a field 记 has been set, say('Field["记"]') gives that field's value.
 */
const say = (JS: string) => read('', { contentType: 15, JS })
const said = read('//*[@id="said"]')
const chosen = read('//select', { contentType: 11 })
/**
 * The path is relative to the loop's current item, so inside eachItem this reads the link of that
 * one item. The empty relative path on the next line reads the item itself.
 */
const name = read('/a', { relative: true })
const itself = read('', { relative: true })
const eachItem = (...steps: FlowStep[]) => loop(1, { xpath: '//li' }, ...steps)
const NEXT = '//a[@id="next"]'
/**
 * The items are read before the click, so the page on show gives its rows before it is left, and
 * the last page is read although no further page follows. The click has no path of its own:
 * useLoop makes it act on the element the loop has found. With exitCount 2 the result is two pages
 * of two items, which is ALL.slice(0, 4).
 */
const turnPages = (more?: Parameters) =>
  loop(0, { xpath: NEXT, exitElement: NEXT, ...more }, eachItem(name), click('', { useLoop: true }))
/**
 * The list spreads over three pages of two items each, so page 3 holds 货5 and 货6.
 */
const ALL = ['货1', '货2', '货3', '货4', '货5', '货6']
/**
 * No step leads back to the list. The second row, 详情2, can therefore appear only if the loop
 * itself gets back to the list after the first detail page, in the same tab or from a new one. 网址
 * is extracted with recordASField 0, which keeps it out of the expected rows.
 */
const withDetail = (newTab: number) => [
  open('/list'),
  eachItem(
    click('/a', { useLoop: true, newTab }),
    extract(field('详情', '//h1'), field('网址', '', { contentType: 5, recordASField: 0 })),
  ),
]
/**
 * One text holds a quote that would end a string, a shell comment sign, two ways to run touch, a
 * JS call, a Field reference and a key name. It must come through shell and input box unchanged;
 * had a shell run part of it, a file named x would exist, which the last step of that case looks
 * for.
 */
const ATTACK = `"; touch x #'$(touch x) JS("document.title") Field["值"] <enter>`

// Typing shows how values are worked out: JS("1 + 1") gives 2, eval("2 * 2") gives 4 and <ENTER>
// is pressed, so the page reports 回车24. In the text list after it, skipCount 1 drops the line x~略
// and index 2 takes the second part of a~b<enter>, hence 回车b. The same syntax marked isInputGiven
// is typed letter for letter, with <enter> still pressed as a key.
describe('a flow gives its rows', () => {
  // Each case is a title, the steps and the expected rows in order. For drop-downs, mode 1 picks
  // by index from zero, so 2 is 丙; mode 0 then moves on and wraps round to 甲; mode 2 goes by value
  // and mode 3 by visible text. A looped choice takes an index, a text or a value: 1, 甲 and c give
  // 乙, 甲 and 丙. For conditions, a shell result counts as true for 1 but not for 0, -0.5 or 0.0,
  // and a script result of -1 or "false" does not count either.
  it.each<[string, FlowStep[], string[]]>([
    ['pages whose last has no next link', [open('/list'), turnPages()], ALL],
    ['pages whose last leads to the first', [open('/list?round'), turnPages()], ALL],
    ['pages whose last has a dead one', [open('/list?dead'), turnPages()], ALL],
    [
      'pages whose last has a greyed control',
      [open('/grey'), loop(0, { xpath: '//button' }, eachItem(itself), click('', { useLoop: true }))],
      ['页1', '末1', '页2', '末2', '页3', '末3'],
    ],
    [
      'detail pages of a list that grows by scrolling',
      [open('/endless', { scrollType: 3 }), eachItem(click('/a', { useLoop: true }), read('//h1'))],
      ['详情1', '详情2', '详情3'],
    ],
    [
      'slow pages beside a clock',
      [
        open('/slow'),
        loop(0, { xpath: '//button', exitElement: '//body' }, eachItem(itself), click('', { useLoop: true })),
      ],
      ['页1', '页2', '页3'],
    ],
    [
      'a list of which only a part is there',
      [open('/in-view'), loop(1, { xpath: '//div/p', scrollType: 3, scrollWaitTime: 0.1 }, itself)],
      Array.from({ length: 30 }, (_, row) => String(row)),
    ],
    [
      'each item of a list that its clicks empty',
      [open('/to-do'), eachItem(click('/button', { useLoop: true }), said)],
      ['一', '一二', '一二三', '一二三四'],
    ],
    ['a page sent as XHTML', [open('/xhtml'), read('/html/body/h1'), eachItem(name)], ['标题', '一']],
    ['only so many pages', [open('/list'), turnPages({ exitCount: 2 })], ALL.slice(0, 4)],
    ['detail pages in the same tab', withDetail(0), ['详情1', '详情2']],
    ['detail pages in new tabs', withDetail(1), ['详情1', '详情2']],
    [
      'several addresses, one of them dead',
      [
        open('', { links: [`${site.url}/detail?n=1`, DEAD, `${site.url}/detail?n=2`] }),
        when({ class: 2, value: '//h1' }, read('//h1')),
        read('', { contentType: 5 }),
      ],
      ['详情1', `${site.url}/detail?n=1`, DEAD, '详情2', `${site.url}/detail?n=2`],
    ],
    ['cookies', [open('/account', { cookies: 'key=a=b' }), read('//h1')], ['key=a=b']],
    [
      'scrolling',
      [open('/endless', { scrollType: 3, scrollWaitTime: 0.5 }), record(0, 'document.querySelectorAll("li").length')],
      ['3'],
    ],
    [
      'clicks and hovering',
      [
        open('/things'),
        ...[
          click('//*[@id="ask"]', { alertHandleType: 1 }),
          click('//*[@id="ask"]', { alertHandleType: 2, clickWay: 1 }),
          click('//*[@id="ask"]', { clickWay: 2 }),
          click('//*[@id="hidden"]'),
          click('point(620,20)'),
          step(OptionType.MOUSE_MOVE, { xpath: '//b', afterJS: 'said.append(arguments[0].id)' }),
        ].flatMap(action => [action, said]),
      ],
      ['true', 'false', '双击', '隐藏', '位置', '悬停hover'],
    ],
    [
      'typing',
      [
        open('/things'),
        type({ value: 'JS("1 + 1")eval("2 * 2")<ENTER>' }),
        said,
        loop(3, { textList: 'x~略\\na~b<enter>', skipCount: 1 }, type({ useLoop: true, index: 2 }), said),
        type({ xpath: '//*[@id="mask"]', value: '123' }),
        read('//*[@id="mask"]', { nodeType: 3 }),
      ],
      ['回车24', '回车b', '123'],
    ],
    [
      'suggestions for what is typed',
      [open('/slow'), ...['Par', '北京'].flatMap(value => [type({ value }), said])],
      ['找Par', '找北京'],
    ],
    [
      'what a search finds, not what stood there before',
      [open('/search'), ...['a', 'b'].flatMap(word => [type({ value: `${word}<enter>` }), said])],
      ['a', 'b'],
    ],
    [
      "a caller's texts as they are",
      [
        open('/detail?n=eval("1+1")', { isInputGiven: true }),
        read('//h1'),
        open('/things'),
        type({ value: 'eval("2*2")<enter>', isInputGiven: true }),
        said,
        loop(3, { textList: 'JS("3*3")<enter>', isInputGiven: true }, type({ useLoop: true }), said),
      ],
      ['详情eval("1 1")', '回车eval("2*2")', '回车JS("3*3")'],
    ],
    [
      'drop-downs',
      [
        open('/things'),
        ...[[1, 2], [0], [2, 'b'], [3, '丙']].flatMap(([optionMode, optionValue]) => [
          choose({ optionMode, optionValue }),
          chosen,
        ]),
        loop(3, { textList: '1\n甲\nc' }, choose({ useLoop: true }), chosen),
      ],
      ['丙', '甲', '乙', '丙', '乙', '甲', '丙'],
    ],
    [
      'every kind of content',
      [
        open('/things'),
        ...[0, 1, 2, 6].map(contentType => read('//h1', { contentType })),
        read('//small', { contentType: 3 }),
        read('//*[@id="back"]', { contentType: 4 }),
        read('//*[@id="sign"]', { contentType: 8 }),
        read('//h1', { contentType: 9, JS: 'return arguments[0].tagName' }),
        read('//select', { contentType: 10 }),
        read('', { contentType: 12, JS: 'echo 命令$KORVANE_PAYLOAD_KEY' }),
        read('', { contentType: 13, JS: 'Field["值"] * 2' }),
        read('//h1', { contentType: 14, JS: 'data-kind' }),
        read('//a', { nodeType: 2 }),
        read('//input', { nodeType: 3, beforeJS: 'arguments[0].value += "的"' }),
        read('//*[@id="inner"]', { iframe: true }),
        read('//*[@id="lines"]'),
        read('//*[@id="lines"]', { splitLine: 1 }),
      ],
      [
        ...['标题小字', '标题', '标题<small>小字</small>', '杂物', '<small>小字</small>', `${site.url}/dot.png`],
        ...['Order 2048', 'H1', 'a', '命令', '命令命令', 'big', `${site.url}/file`, '旧的', '框内', '一 二', '一\n二'],
      ],
    ],
    [
      'the other loops',
      [
        open('/list'),
        loop(2, { pathList: '//li[2]\n//li[1]' }, name, read('*../li[1]/i', { relative: true })),
        loop(1, { xpath: '//li', breakMode: 1, breakCode: 'return false' }, name),
        loop(4, { textList: `${site.url}/detail?n=7` }, open('', { useLoop: true }), read('//h1')),
        loop(5, { code: 'return (window.n = (window.n ?? 0) + 1) < 3' }, say('脚本')),
        loop(6, { code: 'test -e once && echo 0 || { touch once; echo 1; }' }, say('命令')),
        custom(5, 'self.n = 2'),
        loop(7, { code: 'self.n' }, custom(13, 'self.n -= 1'), record(6, 'self.n')),
      ],
      ['货2', '新', '货1', '新', '货1', '详情7', '脚本', '脚本', '命令', '1', '0'],
    ],
    [
      'conditions',
      [
        open('/list'),
        eachItem(
          when({ class: 3, value: '货2' }, say('文本')),
          when({ class: 4, value: '/i' }, say('元素')),
          when({ class: 7, code: 'return arguments[0].nextSibling !== null' }, say('脚本')),
        ),
        ...['下一页', '上一页'].map(value => when({ class: 1, value }, say(value))),
        ...['1 > 0;', '-1', '"false"'].map(code => when({ class: 5, code }, say(code))),
        ...['echo 1', 'echo 0', 'echo -0.5', 'echo 0.0'].map(code => when({ class: 6, code }, say(code))),
        ...['True', 'None'].map(code => when({ class: 8, code }, say(code))),
        when({ class: 0 }, say('总是')),
      ],
      ['元素', '脚本', '文本', '下一页', '1 > 0;', 'echo 1', 'True', '总是'],
    ],
    [
      'custom actions',
      [
        open('/list'),
        eachItem(when({ class: 4, value: '/i' }, custom(4)), record(2, 'arguments[0].innerText')),
        eachItem(name, custom(3)),
        custom(11),
        custom(10),
        custom(11),
        open('/things'),
        record(0, 'return inner.innerText', {
          iframe: true,
          waitElement: '//p[@id="inner"]',
          waitElementIframeIndex: 1,
        }),
        custom(0, 'said.remove()'),
        custom(8),
        said,
        custom(12),
        say('到不了'),
      ],
      ['货2', '货1', '货1', '', '框内', '无'],
    ],
    [
      'Python at the browser',
      [
        custom(
          5,
          `self.browser.get("${site.url}/things")
box = self.browser.find_element(By.ID, "box")
box.clear()
box.send_keys("蛇", Keys.ENTER)
self.outputParameters["记"] = self.browser.execute_script("return arguments[0].id + arguments[1]", box, 1)`,
        ),
        record(6, 'self.browser.find_element(By.XPATH, "//*[@id=\'said\']").text + self.browser.title'),
        say('Field["记"]'),
      ],
      ['回车蛇杂物', 'box1'],
    ],
    [
      'a page text that tries to be code',
      [
        open('/things'),
        record(0, JSON.stringify(ATTACK), { newLine: 0 }),
        ...['Field["值"]', '"Field["值"]"', `'Field["值"]'`].map(word => record(1, `printf %s ${word}`)),
        type({ value: 'Field["值"]' }),
        read('//input', { nodeType: 3 }),
        record(1, 'test -e x && echo 有 || echo 无'),
      ],
      [ATTACK, ATTACK, ATTACK, ATTACK, '无'],
    ],
  ])('%s', async (title, steps, rows) => {
    // The cases run one after another in the shared folder, so cookies, open tabs and files made
    // by one case may still be there for the next.
    const run = await runFlow(folder, steps)
    expect(run.receipt.summary.error).toBeUndefined()
    // The title decides whether a warning is due. A single case may warn, once, and the warning
    // has to name the dead address; rewording that title without changing this line makes the case
    // fail.
    expect(run.receipt.warnings).toEqual(title.includes('one of them dead') ? [expect.stringContaining(DEAD)] : [])
    expect(run.rows).toEqual(rows)
    // Status 1 may come any number of times while the flow is under way. What remains after
    // dropping those must be exactly one 2, so a run that reported its end twice, or reported a
    // failure with 3, would not pass.
    expect(run.statuses.map(({ status }) => status).filter(status => status !== 1)).toEqual([2])
    // Rows also travel inside status messages of type result. Joined in order of arrival they must
    // equal the receipt's items, which catches a batch that is lost, sent twice or out of order.
    expect(run.statuses.flatMap(({ extends: detail }) => (detail?.type === 'result' ? detail.content : []))).toEqual(
      run.receipt.outputs.items,
    )
  })
})

// Each step after the list breaks in its own way: a malformed path, a script error, two time
// limits, a pause, then read-only, hidden and greyed controls, and last a loop whose page changes
// under it. None of them may stop the flow.
it('warns of what is missing, broken or endless, and goes on', async () => {
  const { rows, receipt, exitCode } = await runFlow(folder, [
    open('/list'),
    eachItem(
      extract(
        field('无', '/u', { relative: true, recordASField: 0 }),
        field('值', '/i', { relative: true, default: '旧' }),
      ),
    ),
    click('//['),
    custom(0, 'nothing()'),
    custom(1, 'sleep 100', { waitTime: 0.2 }),
    custom(5, 'self.kept = "还在"'),
    custom(5, 'while True: pass', { waitTime: 0.5 }),
    custom(7),
    record(6, 'self.kept'),
    open('/things'),
    custom(0, 'box.readOnly = true'),
    type({ value: '新' }),
    custom(0, 'box.hidden = pick.disabled = true'),
    type({ value: '新' }),
    choose({ optionMode: 1, optionValue: 2 }),
    custom(0, 'ask.disabled = true'),
    click('//*[@id="ask"]'),
    open('/grey'),
    click('//button'),
    eachItem(custom(0, 'location.href = "/detail"', { wait: 0.5 })),
  ])
  // 货1 has the /i element and gives 新, while 货2 lacks it and falls back to the default 旧. 还在 shows
  // that what Python kept on self outlives the endless step that was cut off after 0.5 seconds.
  expect([exitCode, rows]).toEqual([0, ['新', '旧', '还在']])
  // The s flag lets .* run across lines, so this checks order as well as presence. The missing
  // field 无 comes at the end although its step ran early, and the first line is about the
  // malformed path: missing elements are reported after the warnings of single steps.
  expect(receipt.warnings.join('\n')).toMatch(
    /^[^\n]*XPath 写法有误.*nothing.*0.2 秒.*0.5 秒.*暂停.*只读.*没有显示.*灰色.*灰色.*和刚才不同.*“无”：找不到元素/s,
  )
})

// Paths that tell what an element is and paths that tell where it stands are treated differently.
// A position may stand in for a lost element to hover over, with a warning, but not for a missing
// next link or a missing field, where absence is itself the answer.
it('knows an element by its other paths, but takes no neighbour where its absence says something', async () => {
  // The first path doubles as the main one, so each case begins with a path that finds nothing and
  // has to go on to the others.
  const either = (...allXPaths: string[]) => ({ xpath: allXPaths[0], allXPaths })
  // The double click finds the button by its text and needs no position. The hover has nothing but
  // /html[1]/body[1]/b[1] left and takes it. On the last page the loop must not accept the first
  // link of the body as 下一页, or paging would not end with ALL.
  const { rows, receipt } = await runFlow(folder, [
    open('/things'),
    click('', { ...either('//*[@id="old"]', '//button[.="问"]', '/html/body/b[1]'), clickWay: 2 }),
    said,
    step(OptionType.MOUSE_MOVE, either('//*[@id="old"]', '/html[1]/body[1]/b[1]')),
    said,
    open('/list'),
    loop(
      0,
      either('//a[@id="old"]', '//a[.="下一页"]', '/html[1]/body[1]/a[1]'),
      eachItem(name),
      click('', { useLoop: true }),
    ),
    read('/html/body/u', { allXPaths: ['/html/body/u', '/html[1]/body[1]/ul[1]'] }),
  ])
  // The closing empty row is the missing u element: the ul offered as its second path was not read
  // in its place. Just two warnings are due, one for the hover by position and one for this field.
  expect(rows).toEqual(['双击', '悬停', ...ALL, ''])
  expect(receipt.warnings).toEqual([expect.stringContaining('原来位置'), expect.stringContaining('找不到元素')])
})

// custom(10) empties the fields before anything is read, so both values can come only from the
// document's parameters. The text step and the page script each resolve the reference in their own
// way and have to agree.
it("knows the run's variables, also once the fields are emptied", async () => {
  const document = { globalParams: [{ name: '城市', value: '北京' }] }
  const { rows } = await runFlow(folder, [custom(10), say('Field["城市"]'), record(0, 'Field["城市"]')], { document })
  expect(rows).toEqual(['北京', '北京'])
})

/**
 * Every node gets node 1 as its one child, node 1 included, so whoever follows the sequence keeps
 * coming back to the same loop.
 */
const ring = layOut('app', [loop(3, {})]).map(node => ({ ...node, sequence: [1] }))

// The first element is both the test's name and a part of the expected error. The unknown step
// borrows a valid step's shape and changes its number to 99. The Chrome case changes user_dir
// along with browser_path, so that a Chrome already running on the shared profile cannot serve the
// run.
it.each<[string, FlowStep[], FlowOptions]>([
  ['没有任何步骤', [], {}],
  ['连成了环', [], { document: { graph: ring } }],
  ['未来的步骤', [open('/list'), eachItem(name, { ...step(99 as OptionType, {}), title: '未来的步骤' })], {}],
  ['不认识的条件类型', [when({ class: 99 }, say('条件'))], {}],
  ['网页无法打开', [open('', { links: DEAD }), eachItem(name)], {}],
  ['没有采集到数据', [open('/list'), loop(1, { xpath: '' }, name)], {}],
  ['Google Chrome', [open('/list')], { file: { browser_path: '/nowhere', user_dir: join(folder, 'other') } }],
  ['需要 Python 3', [custom(5, 'pass')], { env: { KORVANE_EXECUTOR_PYTHON: '/nowhere' } }],
])('fails with "%s"', async (reason, steps, options) => {
  const { receipt, exitCode, statuses } = await runFlow(folder, steps, options)
  // A failed run tells it three times over: exit code 1, the receipt's status and 3 as the last
  // status message.
  expect([exitCode, receipt.status, statuses.at(-1)?.status]).toEqual([1, 'failed', 3])
  expect(receipt.summary.error).toContain(reason)
})

it('opens a local file only where the author names it, not a caller or a page', async () => {
  // The temporary folder serves as the local address, since Chrome can show a folder by a file:
  // address and no further file is needed.
  const local = pathToFileURL(folder).href
  const scheme = record(0, 'location.protocol')
  // Each opening is followed by the page's protocol. The first address is the result of a script,
  // and base64 keeps it from being readable in the step itself. The two rounds then give the same
  // address as input from a caller and as the author's own, once directly and once through a list
  // of addresses.
  const { rows, receipt } = await runFlow(folder, [
    open('', { links: `JS("atob('${btoa(local)}')")` }),
    scheme,
    ...[true, false].flatMap(isInputGiven => [
      open('', { links: local, isInputGiven }),
      scheme,
      loop(4, { textList: local, isInputGiven }, open('', { useLoop: true }), scheme),
    ]),
  ])
  // One scripted opening and two from a caller stay on the blank page, hence three about: rows,
  // and the author's two give file:. The three refusals leave a single warning, not one each.
  expect(rows).toEqual(['about:', 'about:', 'about:', 'file:', 'file:'])
  expect(receipt.warnings).toEqual([expect.stringContaining('本机地址')])
  // With is_own_app set to false the author's own address no longer counts as the user's, and with
  // nothing else to open the run fails.
  const installed = await runFlow(folder, [open('', { links: local }), scheme], { file: { is_own_app: false } })
  expect(installed.receipt).toMatchObject({ status: 'failed', warnings: [expect.stringContaining('本机地址')] })
})

/**
 * The file and the link to it are made while the module loads, because the table below needs their
 * paths as values.
 */
const contract = join(folder, 'contract.txt')
writeFileSync(contract, '合同')
symlinkSync(contract, `${contract}.link`)
/**
 * The path is typed into the label, and the page then shows what the file it received contains.
 * Reading 合同 back proves that the contents arrived and not just a name.
 */
const upload = (value: string) => [open('/slow'), type({ xpath: '//label', value }), said]
const uploadByCode = `self.browser.get("${site.url}/slow")
self.browser.find_element(By.TAG_NAME, "label").send_keys("${contract}")`

// The third element is the list of files the user has chosen, and the fourth is part of the
// expected error, or undefined if the upload should work. In the last case the link itself is on
// the list and is refused all the same, because it could point elsewhere by the time it is read.
it.each<[string, FlowStep[], string[], string | undefined]>([
  ['what the user has chosen', upload(contract), [contract], undefined],
  ['the same by Python', [custom(5, uploadByCode), said], [contract], undefined],
  ['any other file', upload(contract), [], '没有把文件交给网页'],
  ['any other file by Python', [custom(5, uploadByCode), said], [], '没有把文件交给网页'],
  ['a link in its place', upload(`${contract}.link`), [`${contract}.link`], '链接'],
])('uploads only files of the user: %s', async (_, steps, user_files, reason) => {
  const { rows, receipt } = await runFlow(folder, steps, { file: { user_files } })
  // A refusal ends the flow before the page is read, so there is no row at all. For the other
  // cases reason is undefined, and the && on the next line passes that on as the expected absence
  // of an error.
  expect(rows).toEqual(reason ? [] : ['合同'])
  expect(receipt.summary.error).toEqual(reason && expect.stringContaining(reason))
})

it("writes a csv that Python reads back, and stages a conversation's files", async () => {
  // This holds the three characters that force quoting in a csv cell: a double quote, a comma and
  // a line break.
  const text = '他说："好",\n再见'
  // These begin with a minus or a plus but are a number, dashes and a phone number, so they have
  // to stay as they are. The next list holds texts a spreadsheet would work out, such as -3+2, and
  // those get an apostrophe in front.
  const plain = ['-3.50', '--', '+86 13800138000']
  const formulas = ['-3+2', '=HYPERLINK("http://a.example","看")', '@小何']
  // splitLine 1 keeps the line break of the text; without it the break would be read as a space.
  const word = (JS: string) => field('话', '', { contentType: 15, JS, splitLine: 1 })
  const savePath = join(folder, 'session', 'task', 'outputs')
  const { receipt, taskPath } = await runFlow(
    folder,
    [
      open('/things'),
      click('//*[@id="file"]'),
      extract(
        field('图', '//img', { nodeType: 4, downloadPic: 1, recordASField: 0 }),
        field('截图', '//h1', { contentType: 7, recordASField: 0 }),
        word(text),
      ),
      ...[...plain, ...formulas].map(JS => extract(word(JS))),
      custom(11),
    ],
    { document: { savePath, removeDuplicate: 1 }, file: { task_id: 'task' } },
  )
  // The table comes first among the staged files, followed by the download and the two pictures,
  // which are named after their columns.
  const [result, ...others] = receipt.staged_outputs
  expect(others.map(file => file.name)).toEqual(['report.txt', '图.png', '截图.png'])
  expect(readFileSync(join(savePath, 'report.txt'), 'utf8')).toBe('内容')
  // utf-8-sig takes off the byte order mark that would otherwise stick to the first header, and
  // newline="" leaves line breaks inside quoted cells to the csv module.
  const reader =
    'import csv,json,sys; print(json.dumps(list(csv.reader(open(sys.argv[1],encoding="utf-8-sig",newline="")))))'
  const lines = JSON.parse(String(execFileSync('python3', ['-c', reader, result?.path ?? ''])))
  // There is one column, so flattening gives the header and then one cell per row. A repeated row
  // or a cell split at its comma would make the list longer.
  expect(lines.flat()).toEqual(['话', text, ...plain, ...formulas.map(formula => `'${formula}`)])
  expect(existsSync(taskPath)).toBe(false)
})

// 38.50 becomes 38.5 with the same value. 007 would lose its zeros and the twenty digits exceed
// what a double holds exactly, so both stay text, as does =1+1, which gets no apostrophe in JSON.
it('makes numbers only of what loses no digit, in the chosen format', async () => {
  const texts = ['38.50', '007', '12345678901234567890', '=1+1']
  const steps = texts.map(value => record(0, JSON.stringify(value), { paraType: 'double' }))
  const { runFolder, receipt } = await runFlow(folder, steps, { document: { outputFormat: 'json', saveName: '../价' } })
  const [file = '', ...others] = readdirSync(runFolder).filter(entry => !entry.endsWith('.log'))
  // The name ../价 would lead out of the run's folder. It turns into _价 with date and time behind
  // it, and the file is found inside the folder as the one entry besides logs.
  expect([file, others, receipt.staged_outputs]).toEqual([expect.stringMatching(/^_价_\d{8}-\d{6}\.json$/), [], []])
  expect(JSON.parse(readFileSync(join(runFolder, file), 'utf8'))).toEqual([38.5, ...texts.slice(1)].map(值 => ({ 值 })))
})

// items and count are also the keys under which a receipt usually hands on its rows and their
// number. Here both are columns of the flow, and the columns win.
it('hands on a column under its own name, whatever that is', async () => {
  const run = await startFlow(folder, [open('/detail?n=1'), extract(field('items', '//h1'), field('count', '//h1'))])
  await run.exitCode
  expect(run.receipt().outputs).toEqual({ items: ['详情1'], count: ['详情1'] })
})

it('sends mail, and keeps its settings out of the log', async () => {
  const mails: string[] = []
  const server = new SMTPServer({
    logger: false,
    // With a wrong password user becomes false, which the server takes as a refused login, so a
    // mail can arrive only after the right one was sent.
    onAuth: ({ username, password }, _session, done) => done(null, { user: password === 'secret' && username }),
    // The stream has to be read to its end before done answers the client. The array of addresses
    // turns into a text joined by commas.
    onData: async (stream, { envelope, secure }, done) => {
      mails.push(`${secure} ${envelope.rcptTo.map(({ address }) => address)} ${await text(stream)}`)
      done()
    },
  })
  // Port 0 lets the system pick a free one, which is known only once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.server.address() as AddressInfo
  const emailConfig = { host: '127.0.0.1', port, username: 'me@example.test', password: 'secret' }
  const mail = { ...emailConfig, to: 'a@example.test,b@example.test', subject: 'Price Field["值"]', content: 'Hello' }
  // The text step comes first because the subject refers to Field["值"], which turns Price
  // Field["值"] into Price 38.
  const { statuses } = await runFlow(folder, [say('38'), custom(9, '', { emailConfig: mail })], {
    // The test server's certificate is its own.
    env: { NODE_TLS_REJECT_UNAUTHORIZED: '0', NODE_NO_WARNINGS: '1' },
  })
  server.close()
  // The leading true is the session's secure flag, so the mail has to go over TLS even though the
  // settings do not ask for it.
  expect(mails).toEqual([expect.stringMatching(/^true a@example.test,b@example.test .*Subject: Price 38.*Hello/s)])
  expect(JSON.stringify(statuses)).not.toMatch(/secret|example.test/)
})

it("lets a library of the flow's Python into Chrome by a plain port, for that run only", async () => {
  // The import stands in a step of its own. The later steps use json and net, so names must carry
  // over from one Python step to the next.
  const { rows } = await runFlow(folder, [
    open('/things'),
    custom(5, 'import json, urllib.request as net'),
    record(6, '[page["title"] for page in json.load(net.urlopen(f"http://127.0.0.1:{self.debug_port}/json"))][-1]'),
    record(6, 'self.debug_port'),
  ])
  expect(rows).toEqual(['杂物', expect.stringMatching(/^\d+$/)])
  // The port answered during the run, as the title in the first row shows, and refuses afterwards.
  // Chrome itself must still be running, so the refusal cannot be explained by a browser that has
  // ended.
  await expect(fetch(`http://127.0.0.1:${rows[1]}/json`)).rejects.toThrow()
  expect(await findChrome(profile)).not.toBeNull()
})

it('ends Python and Chrome and keeps its rows when the program is gone', async () => {
  const endless = custom(5, 'import os\nprint("pid", os.getpid())\nwhile True: pass')
  const run = await startFlow(folder, [say('一行'), endless])
  // Python's output arrives inside the status messages. As long as there is no pid in them
  // expect.fail throws, which makes waitFor try again.
  const pid = await vi.waitFor(() => Number(/pid (\d+)/.exec(JSON.stringify(run.statuses))?.[1] ?? expect.fail()))
  // The sockets are cut without a closing handshake, as when the program at the other end dies.
  for (const socket of run.server.clients) socket.terminate()
  expect(await run.exitCode).toBe(1)
  // The one row taken before the endless step has to survive in the receipt, although the run
  // counts as failed.
  expect(run.receipt()).toMatchObject({ status: 'failed', outputs: { count: 1 } })
  expect(await findChrome(profile)).toBeNull()
  // Signal 0 does nothing to a process but check that it exists, so a throw means that Python is
  // gone.
  expect(() => process.kill(pid, 0)).toThrow()
})
