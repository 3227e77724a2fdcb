/*
 * Checks the kit's layers, form fields, framed documents and message composer in a real browser.
 * The pages are built and the browser is opened once, while each test gets a context, a page and a
 * collector of page errors of its own, shared through module variables. A test first opens the
 * group it needs and then acts by role and name. After each test an unexpected page error counts
 * as a failure, even when all steps went well.
 */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { build } from '../scripts/build.mjs'
import { HELD_BACK_IN_FRAME, PageErrors } from './page-errors'
import { openPagesAlone, type PagesAlone } from './pages-alone'
import { LONGEST_WAIT_MS } from './time-limits'

// The kit as people use it: by keyboard and by the names that are read aloud.
let pages: PagesAlone
/**
 * Replaced before each test. The helpers below read it when called, so they should not be used
 * outside a test.
 */
let page: Page
let errors: PageErrors

beforeAll(async () => {
  await build({ only: ['pages'] })
  pages = await openPagesAlone()
})

// The page server may never have opened if the build failed, hence the question mark.
afterAll(() => pages?.close())

beforeEach(async () => {
  // Closes the context of the test before; for the first test there is none. The last one goes
  // when the browser closes.
  await page?.context().close()
  const context = await pages.browser.newContext({
    viewport: { width: 1200, height: 800 },
    locale: 'zh-CN',
    reducedMotion: 'reduce',
  })
  page = await context.newPage()
  page.setDefaultTimeout(LONGEST_WAIT_MS)
  // Watching starts before the test navigates, so errors during loading count too.
  errors = new PageErrors()
  errors.watch(page)
})
afterEach(() => expect(errors.unexpected).toEqual([]))

const open = (group: string) => page.goto(`${PAGE_ORIGIN}/#/test?only=${group}`)

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('combobox', { name, exact: true })

it('asks one question after the other and keeps a failed one open', async () => {
  // Has to come before the page opens, so that its timers run on the clock the test controls.
  await page.clock.install({ time: '2026-01-01T09:00:00' })
  await open('layers')
  await button('会失败的删除').click()
  const question = page.getByRole('alertdialog')
  await question.waitFor()
  // The deletion fails by a timer. While the clock stands, the dialog stays busy.
  await page.clock.pauseAt('2026-01-01T10:00:00')
  await question.getByRole('button', { name: '删除' }).click()
  const busy = question.getByRole('button', { name: '处理中…' })
  await busy.waitFor()
  // Neither Escape nor a second click may do anything while the deletion runs. The click is
  // forced, because Playwright would otherwise wait for a disabled button to become enabled.
  await page.keyboard.press('Escape')
  await busy.click({ force: true })
  // Lets the timer run out, and the deletion fails. The question stays open with the reason and
  // can be cancelled again.
  await page.clock.resume()
  await question.getByText('伙伴正在运行应用，请先停止。').waitFor()
  await question.getByRole('button', { name: '取消' }).click()
  // The second question was asked already, but shows only after the first is settled.
  await page.getByRole('alertdialog', { name: '第二个问题' }).waitFor()
  await page.keyboard.press('Escape')
  // The locator carries no name, so this means that no question is left at all.
  await question.waitFor({ state: 'detached' })
})

it('fills and sends a dialog by keyboard, and Escape closes only the uppermost layer', async () => {
  await open('layers')
  await button('打开对话框').press('Enter')
  const dialog = page.getByRole('dialog', { name: '编辑伙伴' })
  const name = dialog.getByRole('textbox', { name: '名称' })
  // Polled, since the focus may move only after the dialog has appeared.
  await expect.poll(() => name.evaluate(input => input.matches(':focus'))).toBe(true)

  await dialog.getByRole('combobox', { name: '上线日期' }).press('Enter')
  await page.getByRole('grid').waitFor()
  // Closes the calendar alone. The dialog must survive, as the next steps work inside it.
  await page.keyboard.press('Escape')
  await page.getByRole('grid').waitFor({ state: 'detached' })

  const skills = dialog.getByRole('combobox', { name: '技能' })
  // In the option's name below, the exact match matters: 技能 1 would otherwise also fit 技能 10 and
  // its neighbours.
  await skills.click()
  // A list inside a modal dialog still answers the wheel.
  await page.getByRole('option', { name: '技能 1', exact: true }).hover()
  await page.mouse.wheel(0, 2000)
  await page.getByRole('option', { name: '技能 20' }).click()
  await dialog.getByRole('button', { name: '移除 技能 20' }).waitFor()
  // Closes the list of skills, so that the Enter in the name field is free to send the dialog.
  await page.keyboard.press('Escape')

  await name.press('Enter')
  await page.getByText('伙伴信息已保存').waitFor()
  await dialog.waitFor({ state: 'detached' })
  // The focus goes back to the button that opened the dialog, where a keyboard user left off.
  await expect.poll(() => button('打开对话框').evaluate(opener => opener.matches(':focus'))).toBe(true)
})

it('takes days, times and values of one’s own', async () => {
  await open('forms')
  await field('开始日期').click()
  // The calendar must stay after the first day, or the second could not be chosen. It closes after
  // that, with the second day as the value.
  await page.getByRole('button', { name: /2月29日/ }).click()
  await page.getByRole('button', { name: /2月28日/ }).click()
  await page.getByRole('grid').waitFor({ state: 'detached' })
  await expect.poll(() => field('开始日期').textContent()).toBe('2024-02-28')
  await field('开始日期').click()
  await button('清除').click()
  await expect.poll(() => field('开始日期').textContent()).toBe('请选择日期')

  // Only the minutes are chosen. The hour 08 in the result was there before.
  await field('执行时间').click()
  await page.getByRole('listbox', { name: '分' }).getByRole('option', { name: '45' }).click()
  await button('确定').click()
  await expect.poll(() => field('执行时间').textContent()).toBe('08:45')

  // The offer to add the typed text stands before the existing tag that contains it.
  await field('标签').fill('发')
  await expect.poll(() => page.getByRole('option').allTextContents()).toEqual(['添加“发”', '发票'])
  // The Chinese comma separates two tags, so one Enter adds both 华北 and 华南.
  await field('标签').fill('华北，华南')
  await field('标签').press('Enter')
  await button('移除 华南').waitFor()
  // In the emptied field Backspace removes the last tag.
  await field('标签').press('Backspace')
  await button('移除 华南').waitFor({ state: 'detached' })
})

it('applies edited code only when it is confirmed', async () => {
  await open('forms')
  const inline = page.getByRole('textbox', { name: 'JavaScript代码' })
  await inline.waitFor()
  // Cancelling has to come first: once an edit is confirmed, the code contains the word and a
  // later cancel would prove nothing.
  for (const [answer, shown] of [
    ['取消', false],
    ['确定', true],
  ] as const) {
    await button('编辑').click()
    const editor = page.getByRole('dialog').getByRole('textbox', { name: 'JavaScript代码' })
    await editor.click()
    await page.keyboard.type('edited')
    // Escape belongs to the editor here. If it closed the dialog, the next click would find no
    // button.
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').getByRole('button', { name: answer }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    expect((await inline.textContent())?.includes('edited')).toBe(shown)
  }
})

it('shows outside documents without running or loading anything of theirs', async () => {
  // Holding back the document's content makes the browser report errors, which are expected in
  // this test.
  errors.allow(HELD_BACK_IN_FRAME)
  await open('pages')
  const mail = page.frameLocator('iframe[title="邮件"]')
  // The click also moves the focus into the frame, so that the Escape below is pressed there and
  // has to be passed on to the page.
  await mail.getByText('来自外部的邮件').click()
  // A picture that was not loaded has a natural width of 0.
  expect(await mail.getByRole('img').evaluate(picture => Reflect.get(picture, 'naturalWidth'))).toBe(0)
  await page.keyboard.press('Escape')
  await page.getByText('文档里按下了 Escape').waitFor()
})

it('never takes a key from an input method, and undo takes a chip whole', async () => {
  await open('composer')
  const composer = page.getByRole('region', { name: '消息输入' }).getByRole('textbox').first()
  // Playwright's keyboard cannot compose text, so the input method is played through the DevTools
  // protocol.
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  const chips = composer.locator('[data-mention-type]')

  await composer.click()
  await page.keyboard.type('看 @')
  await page.getByRole('option', { name: /客户名单/ }).waitFor()
  await compose('bao gao')
  // What the page sees of the Enter that ends a composition.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 })
  // Commits the composed word. 客户名单 does not contain 报告 and leaves the list, while the text still
  // holds the plain words: the Enter of the input method has chosen nothing.
  await keyboard.send('Input.insertText', { text: '报告' })
  await page.getByRole('option', { name: /客户名单/ }).waitFor({ state: 'detached' })
  await expect.poll(() => composer.textContent()).toBe('看 @报告')

  // This Enter is a real one and takes the remaining match as a chip.
  await page.keyboard.press('Enter')
  await chips.getByText('季度销售报告.pdf').waitFor()
  // A single undo removes the whole chip and brings back the typed text.
  await page.keyboard.press('Control+z')
  await chips.waitFor({ state: 'detached' })
  await expect.poll(() => composer.textContent()).toBe('看 @报告')
})

it('keeps line feeds when lines are emptied, and gives back what was not sent', async () => {
  await open('composer')
  const composer = page.getByRole('region', { name: '消息输入' }).getByRole('textbox').first()
  await composer.click()
  await page.keyboard.type('会失败')
  // Traced through: line feed, a, line feed, b; then one Backspace takes the b and the next the
  // second line feed. Enter sends “会失败”, a line feed and “a”.
  for (const key of ['Shift+Enter', 'a', 'Shift+Enter', 'b', 'Backspace', 'Backspace', 'Enter']) {
    await page.keyboard.press(key)
  }
  // Sending fails, so the same text has to return to the composer, with its line feed.
  await page.getByRole('alert').getByText('网络不可用，消息没有发出').waitFor()
  await expect.poll(() => composer.textContent()).toBe('会失败\na')
  // As dictation does it.
  await page.keyboard.insertText('，\n第三行')
  // The insertion lands at the end, so the caret stands behind the text that was given back, and
  // the line feed within the inserted text is kept.
  await expect.poll(() => composer.textContent()).toBe('会失败\na，\n第三行')
})
