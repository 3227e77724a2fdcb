// `npm run shots`: a picture of each named state of the pages, at both usual window widths, for people to look at.

import { mkdir, readdir, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { dirname, extname, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { build } from '../build.mjs'
import { APP_STATES } from './app.mjs'
import { CHAT_STATES } from './chat.mjs'
import { installFakeProgram } from './fake-program.mjs'
import { PARTNER_STATES } from './partners.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '../..')
const pages = join(root, 'dist/pages')
const out = join(root, 'dist/shots')
const WIDTHS = [1200, 1600]

const button = name => page => page.getByRole('button', { name, exact: true }).click()
const group = id => ({ tall: true, clip: `#${id}` })

// `open` leads to the state; `tall` and `clip` show the whole of something that usually scrolls.
const KIT_STATES = {
  'kit-actions': group('actions'),
  'kit-fields': group('fields'),
  'kit-forms': group('forms'),
  'kit-layers': group('layers'),
  'kit-data': group('data'),
  'kit-pages': group('pages'),
  'kit-composer': group('composer'),
  'kit-rich-blocks': group('rich-blocks'),
  'kit-diagram': {
    open: page => page.getByRole('button', { name: 'Open Mermaid diagram fullscreen' }).first().click(),
  },
  'kit-turns': {
    ...group('turn-card'),
    open: async page => {
      await page.getByRole('combobox', { name: '对话记录' }).click()
      await page.getByRole('option', { name: '连续多轮' }).click()
      await button('直接看结果')(page)
      await page.getByRole('button', { name: '接受计划' }).first().waitFor()
    },
  },
  'kit-window': {},
  'kit-menu': { open: button('打开菜单') },
  'kit-row-menu': { open: page => page.getByRole('button', { name: '更多操作' }).last().click() },
  'kit-tooltip': { open: page => page.getByRole('button', { name: '收藏' }).hover() },
  'kit-select': { open: page => page.getByRole('combobox', { name: '模型' }).first().click() },
  'kit-multi-select': { open: page => page.getByRole('combobox', { name: '标签', exact: true }).click() },
  'kit-date': { open: page => page.getByRole('combobox', { name: '开始日期' }).click() },
  'kit-time': { open: page => page.getByRole('combobox', { name: '精确时间' }).click() },
  'kit-code': { open: button('编辑') },
  'kit-dialog': { open: button('打开对话框') },
  'kit-sheet': { open: button('打开侧栏') },
  'kit-confirm': {
    open: async page => {
      await button('会失败的删除')(page)
      await button('删除')(page.getByRole('alertdialog'))
      await page.getByRole('alert').filter({ hasText: '请先停止' }).waitFor()
    },
  },
  'kit-toasts': {
    open: async page => {
      for (const kind of ['成功', '失败', '警告', '信息', '进行中']) await button(kind)(page)
      await page.getByText('正在登录…').waitFor()
    },
  },
}

// The kit needs no program behind it.
const STATES = {
  ...Object.fromEntries(Object.entries(KIT_STATES).map(([name, state]) => [name, { ...state, address: '/#/test' }])),
  ...APP_STATES,
  ...CHAT_STATES,
  ...PARTNER_STATES,
}

const wanted = process.argv.slice(2)
const names = Object.keys(STATES).filter(name => wanted.length === 0 || wanted.some(part => name.includes(part)))

await build({ only: ['pages'] })
const files = await readPages()
await mkdir(out, { recursive: true })
const server = createServer(serve).listen(0, '127.0.0.1')
await new Promise(done => server.once('listening', done))
const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: [
    '--disable-gpu',
    '--no-sandbox',
    `--host-resolver-rules=MAP korvane.localhost:80 127.0.0.1:${server.address().port}`,
  ],
})
let failed = false
try {
  for (const width of WIDTHS) for (const name of names) await shoot(name, width)
} finally {
  await browser.close()
  server.close()
}
process.exit(failed ? 1 : 0)

async function shoot(name, width) {
  const { open, tall, clip, address = '/', program, ready } = STATES[name]
  const context = await browser.newContext({
    viewport: { width, height: tall ? 8000 : Math.round(width / 1.5) },
    locale: 'zh-CN',
    reducedMotion: 'reduce',
  })
  const page = await context.newPage()
  page.on('pageerror', error => report(name, error.stack))
  try {
    if (address === '/') await installFakeProgram(page, program)
    await page.goto(`http://korvane.localhost${address}`)
    await (ready ? ready(page) : page.getByRole('heading').first().waitFor())
    await page.evaluate(() => document.fonts.ready)
    await open?.(page)
    // Layers that were just opened come in within some frames.
    await page.evaluate(() =>
      Promise.all(
        document
          .getAnimations()
          .filter(a => a.effect?.getTiming().iterations === 1)
          .map(a => a.finished.catch(() => {})),
      ),
    )
    const path = join(out, `${name}-${width}.png`)
    await (clip ? page.locator(clip) : page).screenshot({ path })
    console.log(path)
  } catch (error) {
    report(name, error.message)
  } finally {
    await context.close()
  }
}

function report(name, text) {
  failed = true
  console.error(`${name}: ${text}`)
}

/** All pages as they are now, since a later build replaces them while pictures are made. */
async function readPages() {
  const found = await readdir(pages, { recursive: true, withFileTypes: true })
  const paths = found.filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name))
  return new Map(
    await Promise.all(
      paths.map(async path => [`/${relative(pages, path).replaceAll(sep, '/')}`, await readFile(path)]),
    ),
  )
}

function serve(request, response) {
  const types = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.svg': 'image/svg+xml' }
  const { pathname } = new URL(request.url, 'http://localhost')
  const path = pathname === '/' ? '/index.html' : pathname
  const content = files.get(path)
  if (content) response.writeHead(200, { 'Content-Type': types[extname(path)] ?? 'application/octet-stream' })
  else response.writeHead(404)
  response.end(content)
}
