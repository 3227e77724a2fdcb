/*
 * Opens delivered files from their cards and checks what the user then meets: the preview dialog,
 * the clipboard, the notices and the context menu. The journeys find a card by its exact button
 * name, act on it, and wait for the visible result before the next step.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { HELD_BACK_IN_FRAME } from './page-errors'
import { workbenchJourney } from './workbench-journey'

const card = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const copiedText = (page: Page) => page.evaluate('navigator.clipboard.readText()')

workbenchJourney('a delivered file opens in the view of its kind', 'artifacts', async page => {
  const preview = page.getByRole('dialog')

  await card(page, '打开 第三季度回顾.md').press('Enter')
  await preview.getByRole('cell', { name: '华东' }).waitFor()
  // The conclusion stands near the top of the text, so its top edge turns negative only when the
  // End key has scrolled the preview, with no click into it first.
  await page.keyboard.press('End')
  const conclusion = preview.getByText('结论：')
  await expect.poll(() => conclusion.evaluate(text => text.getBoundingClientRect().top < 0)).toBe(true)
  await preview.getByRole('button', { name: '复制' }).click()
  await page.getByText('已复制 Markdown 内容').waitFor()
  expect(await copiedText(page)).toMatch(/^# 第三季度回顾/)
  await page.keyboard.press('Escape')
  await preview.waitFor({ state: 'detached' })
  // Polled, because focus may return to the opening card a moment after the dialog is gone.
  await expect.poll(() => card(page, '打开 第三季度回顾.md').evaluate(opener => opener.matches(':focus'))).toBe(true)

  await card(page, '打开 残缺.json').click()
  // Broken JSON brings an alert, and its raw text can still be read below.
  await preview.getByRole('alert').getByText('JSON').waitFor()
  await preview.getByText('"orders"').waitFor()
  await page.keyboard.press('Escape')

  await card(page, '预览 缺少的图片.png').click()
  await preview.getByText('工作台没有这个文件').waitFor()
  await page.keyboard.press('Escape')

  await card(page, '打开 客户名单.xlsx').click()
  await preview.getByRole('button', { name: '在本地打开' }).first().click()
  await page.getByRole('region', { name: '通知' }).getByText('工作台没有这个文件').waitFor()
})

workbenchJourney(
  'a delivered page runs no script, and only its button closes it',
  'artifacts',
  async (page, errors) => {
    // Allowed before the card is opened, so that errors raised while the frame loads are already
    // covered.
    errors.allow(HELD_BACK_IN_FRAME)
    const preview = page.getByRole('dialog')
    await card(page, '打开 门店巡检结果.html').click()
    const delivered = page.frameLocator('iframe[title="门店巡检结果.html"]')
    // The click moves the focus into the frame, so Escape is pressed there. The copy button can be
    // used next only if the dialog has stayed open.
    await delivered.getByText('共 12 家门店').click()
    await page.keyboard.press('Escape')
    await preview.getByRole('button', { name: '复制' }).click()
    await page.getByText('已复制 HTML').waitFor()
    expect(await copiedText(page)).not.toContain('<base')
    await preview.getByRole('button', { name: '关闭', exact: true }).click()
    await preview.waitFor({ state: 'detached' })
  },
)

workbenchJourney('the menu of a file says what went wrong', 'artifacts', async page => {
  await card(page, '打开 sum.py').click({ button: 'right' })
  await page.getByRole('menuitem', { name: '添加到知识库' }).click()
  await page.getByText('知识库已满').waitFor()

  await page.getByRole('listitem').filter({ hasText: '正在生成.png' }).click({ button: 'right' })
  const entries = page.getByRole('menuitem')
  // The check below holds for an empty list too, so at least one entry must be there first.
  await entries.first().waitFor()
  expect(await entries.evaluateAll(all => all.every(entry => entry.ariaDisabled === 'true'))).toBe(true)
})
