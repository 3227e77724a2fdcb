/*
 * Follows files through a chat in both directions: from a drop or a chooser into a message, and
 * from an answer into cards, previews, the library and other programs. Files are written into the
 * machine's own folder first, and where the desktop would take part, small scripts on the PATH
 * replace the chooser and the opener. The journeys build on their own earlier steps, so counts of
 * cards and messages depend on the order in which things are sent, removed and restarted.
 */
import { once } from 'node:events'
import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { delimiter, dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, onTestFinished } from 'vitest'
import {
  answered,
  button,
  chatJourney,
  composer,
  conversation,
  drop,
  newConversation,
  openPartner,
  say,
  waiting,
} from './chat'
import { HELD_BACK_IN_FRAME } from './page-errors'
import type { Machine } from './program'

const sidebar = (page: Page) => page.getByRole('complementary', { name: '侧边栏' })
const sidebarWidth = async (page: Page) => (await sidebar(page).boundingBox())?.width
const waitingNames = (page: Page) => waiting(page).evaluateAll(cards => cards.map(card => card.getAttribute('title')))
const delivered = (page: Page) => conversation(page).getByRole('list', { name: '本轮真实文件产物' })
const made = (name: string) => join(import.meta.dirname, 'documents', name)
const picture = () =>
  sharp({ create: { width: 400, height: 300, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()

/**
 * Writes below the machine's folder, making the folders that the name asks for, and returns the
 * full path. Everything gets the executable bit, so the same helper serves for documents and for
 * scripts.
 */
function put(machine: Machine, name: string, content: string | Buffer = '内容') {
  const path = join(machine.folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content, { mode: 0o755 })
  return path
}

/** Starts again with a chooser that picks this file, and an opener that only notes what it is given. */
async function restartWithDesktop(machine: Machine, picked = '') {
  // Created empty, so that it can be read even before anything has been opened; the opener adds
  // one line for each call.
  const opened = put(machine, 'opened', '')
  put(machine, 'bin/zenity', `#!/bin/sh\necho '${picked}'\n`)
  const programs = dirname(put(machine, 'bin/xdg-open', `#!/bin/sh\necho "$1" >> '${opened}'\n`))
  await machine.quit()
  // The scripts' folder comes first in the PATH, so they are found before programs of the same
  // name that the system has.
  machine.environment = {
    PATH: programs + delimiter + process.env.PATH,
    DISPLAY: ':99',
    DRELLIS_IMAGE_PROVIDER: 'mock',
  }
  const page = await machine.open()
  await openPartner(page)
  return { page, opened: () => readFileSync(opened, 'utf8') }
}

chatJourney('dropped files are read, and what comes of them can be seen, changed and kept', async (first, machine) => {
  let page = first
  expect(await page.evaluate('navigator.language')).toBe('zh-CN')
  const files = [
    put(machine, '便条.txt', '明天开会'),
    put(machine, '库存.csv', '名称,数量\n梨,1\n'),
    put(machine, '照片.png', await picture()),
    put(machine, '合同.pdf', readFileSync(made('no-fonts.pdf'))),
    put(machine, '报告.docx', readFileSync(made('python.docx'))),
    put(machine, '订单.xlsx', readFileSync(made('python.xlsx'))),
    put(machine, '发布.pptx', readFileSync(made('slides.pptx'))),
  ]
  await drop(page, files)
  await expect.poll(() => waiting(page).count()).toBe(7)
  // The drop lands on the composer's text, where paths could have been inserted as words; only
  // cards may come of it.
  expect((await composer(page).innerText()).trim()).toBe('')
  await button(page, '右侧栏').click()
  await say(page, '整理一下')
  const card = delivered(page).getByRole('button', { name: '打开 文件整理.md' })
  await card.waitFor()
  await answered(page, '已经写进')
  const answer = await conversation(page).innerText()
  // One piece of text for each of the seven files, in the order of the drop, so a kind that could
  // not be read is noticed by its missing word.
  for (const word of ['明天开会', '名称,数量', '图片收到了', '一百万元', '季度报告', '张三', '发布计划']) {
    expect(answer).toContain(word)
  }
  await expect.poll(() => waiting(page).count()).toBe(0)
  await sidebar(page).getByRole('button', { name: '预览 文件整理.md' }).waitFor()

  await card.click()
  await sidebar(page).getByText('明天开会').waitFor()
  const { x, y } = (await page.getByRole('separator', { name: '拖拽调整侧边栏宽度' }).boundingBox()) ?? expect.fail()
  // Grabs the handle 3 pixels inside and drags it to 57 pixels left of its edge. That is 60 pixels
  // to the left, which widens the sidebar to 440.
  await page.mouse.move(x + 3, y + 200)
  await page.mouse.down()
  await page.mouse.move(x - 57, y + 200)
  await page.mouse.up()
  await expect.poll(() => sidebarWidth(page)).toBe(440)

  // Escape closes the menu first, then the full screen.
  await button(page, '全屏显示').press('Enter')
  await expect.poll(() => sidebarWidth(page)).toBeGreaterThan(900)
  await page.getByRole('tab', { name: '文件整理.md' }).press('Shift+F10')
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  expect(await button(page, '退出全屏').count()).toBe(1)
  await page.keyboard.press('Escape')
  await button(page, '全屏显示').waitFor()

  // Nothing is clicked before typing: the button itself has to move the focus into the composer,
  // with the caret behind the text it put there.
  await button(page, '基于此产物修改').press('Enter')
  await page.keyboard.type('短一点')
  await expect
    .poll(() => composer(page).innerText())
    .toMatch(/^请帮我基于[\s\S]*文件整理\.md[\s\S]*进行以下调整：\s+短一点\s*$/)
  const quotes = () => conversation(page).getByText('明天开会').count()
  // The words already stand in the conversation, so only a count that grows after sending shows
  // that the changed document was answered.
  const before = await quotes()
  await page.keyboard.press('Enter')
  await expect.poll(quotes).toBeGreaterThan(before)
  await button(page, '发送').waitFor()

  // After a restart the delivery, the seven attachments and the dragged width all have to come
  // back from what was stored.
  await machine.quit()
  page = await machine.open()
  await openPartner(page)
  await delivered(page).first().waitFor()
  await expect
    .poll(() => conversation(page).getByRole('list', { name: '消息附件' }).getByRole('listitem').count())
    .toBe(7)
  await expect.poll(() => sidebarWidth(page)).toBe(440)
  await sidebar(page).getByRole('button', { name: '预览 文件整理.md' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: '加入素材库' }).click()
  await page.getByText('已加入素材库').waitFor()
  await composer(page).click()
  await page.keyboard.type('@')
  await expect.poll(() => page.getByRole('option').count()).toBe(2)
  await page.keyboard.press('Backspace')
  await newConversation(page).click()
  await page.keyboard.type('看看 @')
  await page.getByRole('option', { name: /文件整理/ }).click()
  await page.keyboard.press('Enter')
  await answered(page, '明天开会')
})

chatJourney('says which files get no card, and loses none when a send fails', async (_, machine) => {
  const names = ['一.txt', '二.txt', '三.txt', '四.txt', '空.txt']
  const paths = names.map(name => put(machine, `files/${name}`, name === '空.txt' ? '' : `这是${name}`))
  const [first = '', second = ''] = paths
  const { page } = await restartWithDesktop(machine, first)
  // The second file is deleted while the drag hovers over the window, so its path leads nowhere at
  // the moment of the drop. Four of the five files get a card.
  await drop(page, paths, () => rmSync(second))
  await page.getByText(/^1 个文件未加入上传列表/).waitFor()
  await button(page, '更多功能').click()
  // The chooser's script picks the first file, which is already waiting, so a message appears and
  // no second card.
  await button(page, '添加文件').click()
  await page.getByText('所选文件已在上传列表中').waitFor()
  // A folder and a file from .ssh are both refused, which makes two, and the four cards from
  // before stay as they were.
  await drop(page, [dirname(first), put(machine, 'home/.ssh/config')])
  await page.getByText(/^2 个文件未加入上传列表/).waitFor()
  await expect.poll(() => waitingNames(page)).toEqual(['一.txt', '三.txt', '四.txt', '空.txt'])

  await button(page, '移除 三.txt').click()
  await say(page, '看看这些')
  // An empty file may wait but cannot be sent. The send fails as a whole, and the three remaining
  // cards and the text must still be there for another try.
  await page.getByText('“空.txt”是空文件').waitFor()
  await expect.poll(() => waitingNames(page)).toEqual(['一.txt', '四.txt', '空.txt'])
  await expect.poll(() => composer(page).innerText()).toBe('看看这些')
  await button(page, '1 条新结果').waitFor({ state: 'detached' })
  await button(page, '移除 空.txt').click()
  await page.keyboard.press('Enter')
  await answered(page, '这是四.txt')
  await expect
    .poll(() => conversation(page).getByRole('list', { name: '消息附件' }).getByRole('listitem').count())
    .toBe(2)
  // The failed attempt must not leave a conversation of its own beside the one that the second
  // attempt began.
  await expect.poll(() => page.evaluate('aiApi.getSessions()')).toHaveLength(1)
})

chatJourney('previews each kind of delivery, and lets none of them act', async (_, machine) => {
  // Notes each request that reaches the server. The previewed page points there with an image and
  // a link, so the list has to be empty at the end.
  const requests: unknown[] = []
  const server = createServer((request, response) => response.end(String(requests.push(request.url))))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const { page, opened } = await restartWithDesktop(machine)
  await say(page, '画一张图')
  await answered(page, '两张图片都生成好了')
  await expect.poll(() => delivered(page).getByRole('listitem').count()).toBe(2)

  // The files are written straight into the root of the partner's workspace, from where the
  // scripted tool call presents them.
  const folder = await page.evaluate<string>(
    'workspaceSessionApi.list().then(([{ wkpCode }]) => workspaceSessionApi.findSessionWorkspace(wkpCode)).then(found => found.rootPath)',
  )
  const pdf = readFileSync(made('chromium.pdf'), 'latin1')
  const files = {
    '海报.png': await picture(),
    '手册.pdf': Buffer.from(
      pdf.replace(/startxref(?![\s\S]*startxref)/, `%${'x'.repeat(5_000_000)}\nstartxref`),
      'latin1',
    ),
    '网页.html': `<h1>门店</h1><script>document.body.innerHTML='ran'</script><img src="${url}/a.png"><a href="${url}/more">更多</a>`,
    '残缺.json': '{"orders": [1, 2',
  }
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  copyFileSync(made('python.xlsx'), join(folder, '订单.xlsx'))
  const paths = [...Object.keys(files), '订单.xlsx'].map(name => join(folder, name))
  machine.allowErrors(HELD_BACK_IN_FRAME)
  machine.cloud.switches.playModel('交出文件', [
    { tools: [{ name: 'mcp__workspace__present_files', input: { paths } }] },
    { text: '都在这里了。' },
  ])
  await say(page, '交出文件')
  await answered(page, '都在这里了。')
  // The first delivery holds the two pictures, so the five files are in the second.
  const cards = delivered(page).nth(1)
  await expect.poll(() => cards.getByRole('listitem').count()).toBe(5)
  await button(page, '展开更多（2）').waitFor()
  const show = (name: string) => cards.getByRole('button', { name }).click()

  await show('海报.png')
  await sidebar(page).getByRole('img', { name: '海报.png' }).waitFor()
  await show('手册.pdf')
  await sidebar(page).locator('iframe[src^="blob:"]').waitFor()
  await show('残缺.json')
  await sidebar(page).getByRole('alert').getByText('JSON').waitFor()
  await show('网页.html')
  // The link is meant for the system's opener and not for the frame, so the click does not wait
  // for a navigation.
  await page.frameLocator('iframe[title="网页.html"]').getByRole('link', { name: '更多' }).click({ noWaitAfter: true })
  await expect.poll(opened).toContain(`${url}/more`)
  await show('订单.xlsx')
  await sidebar(page).getByText('该类型文件暂不支持内嵌预览').waitFor()
  await button(page, '本地打开').click()
  await expect.poll(opened).toContain('.xlsx')
  await button(page, '关闭 订单.xlsx').click()
  // Closing the shown tab brings back the one opened just before it.
  await page.getByRole('tab', { name: '网页.html', selected: true }).waitFor()
  expect(requests).toEqual([])
})
