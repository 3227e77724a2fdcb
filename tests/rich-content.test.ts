import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { PageServer } from '../platform/desktop-shell/chromium/page-server'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import { build } from '../scripts/build.mjs'

// What answers hold, in a real page: they are written by models, and models read mails and pages of strangers.
const server = new PageServer(join(import.meta.dirname, '../dist/pages'), (_request, socket) => socket.destroy())
let browser: Browser
let page: Page
let errors: string[] = []

beforeAll(async () => {
  await build({ only: ['pages'] })
  const port = await server.listen()
  browser = await chromium.launch({
    executablePath: findChromium(),
    args: [
      '--no-sandbox',
      '--disable-gpu',
      `--host-resolver-rules=MAP ${new URL(PAGE_ORIGIN).hostname}:80 127.0.0.1:${port}`,
    ],
  })
}, 60_000)

afterAll(async () => {
  await browser?.close()
  server.close()
})

beforeEach(async () => {
  await page?.context().close()
  const context = await browser.newContext({
    viewport: { width: 1200, height: 800 },
    locale: 'zh-CN',
    reducedMotion: 'reduce',
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  page = await context.newPage()
  page.setDefaultTimeout(10_000)
  errors = []
  page.on('pageerror', error => errors.push(String(error.stack)))
  await page.goto(`${PAGE_ORIGIN}/#/test`)
})

const answer = () => page.getByRole('region', { name: '回答正文' })
const show = (name: string) => page.getByRole('tab', { name, exact: true }).click()

it('keeps a hostile answer in its box and silent', async () => {
  const requests: string[] = []
  await show('外来内容')
  page.on('request', request => {
    // The page fetches parts of itself when it has time.
    if (!request.url().startsWith(`${PAGE_ORIGIN}/assets/`)) requests.push(request.url())
  })
  await answer().getByText('最后一段正常文字。').click()
  const state = await page.evaluate(`({
    title: document.title,
    script: window.hacked,
    focus: document.activeElement.closest('[aria-label="回答正文"]'),
  })`)
  expect(state).toEqual({ title: 'Korvane', script: undefined, focus: null })

  // The clicks arrive only where nothing of the answer lies above.
  await answer().getByRole('button', { name: '打开顶层' }).click()
  await page.getByRole('navigation', { name: '组件' }).getByRole('button', { name: '富文本' }).click()
  await answer().getByText('脚本链接').click()
  await answer().getByText('第一段正常文字。').click()
  expect(requests).toEqual([])
  expect(page.url()).toBe(`${PAGE_ORIGIN}/#/test`)

  await page.route('https://evil.example/**', route => route.abort())
  const picture = page.waitForRequest('https://evil.example/markdown.png?data=42')
  await answer().getByRole('button', { name: '网络图片' }).click()
  await picture
  expect(errors).toEqual([])
})

it('opens links through its host and never leaves the page', async () => {
  await answer().getByRole('link', { name: 'README.md' }).click()
  await page.getByText('文件 README.md').waitFor()
  await answer().getByRole('link', { name: 'https://example.com/crm/q3' }).press('Enter')
  await page.getByText('网址 https://example.com/crm/q3').waitFor()
  expect(page.url()).toBe(`${PAGE_ORIGIN}/#/test`)
  expect(errors).toEqual([])
})

it('ends a written answer as if it had been there at once', async () => {
  const look = () => answer().evaluate(region => region.innerHTML.replaceAll(' style=""', ''))
  // The colours of the code come last.
  await answer().locator('code span[style^="color"]').first().waitFor()
  const whole = await look()
  await page.getByRole('button', { name: '逐步写出' }).click()
  await expect.poll(look, { timeout: 20_000 }).not.toBe(whole)
  await expect.poll(look, { timeout: 20_000 }).toBe(whole)
  expect(errors).toEqual([])
})

it('copies long code to the byte, by button and by selection', async () => {
  await show('长代码')
  const code = Array.from(
    { length: 1_000 },
    (_, line) => `const value${line} = compute(${line}, 'text') // ${line}`,
  ).join('\n')
  await answer().locator('code span[style^="color"]').first().waitFor()
  await answer().getByRole('button', { name: '复制代码' }).click()
  const copied = () => page.evaluate('navigator.clipboard.readText()')
  await expect.poll(copied).toBe(code)
  const selected = await page.evaluate(`
    getSelection().selectAllChildren(document.querySelector('[aria-label="回答正文"] code'))
    String(getSelection())
  `)
  expect(selected).toBe(code)
  expect(errors).toEqual([])
})
