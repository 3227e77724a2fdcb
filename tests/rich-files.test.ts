/*
 * Three journeys go through blocks that are more than text: a large table, previews of pages,
 * pictures and documents, and foreign blocks in a frame. The first two open blocks in the full
 * window with `openFull` and work in its dialog. The table is followed into the XML of its
 * download, and the foreign blocks are judged by what they leave behind in the title, the globals,
 * the requests and the address.
 */
import { readFile } from 'node:fs/promises'
import { strFromU8, unzipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { HELD_BACK_IN_FRAME } from './page-errors'
import { workbenchJourney } from './workbench-journey'

const block = (page: Page, text: string) => page.getByRole('figure').filter({ hasText: text }).first()

/**
 * The result is a locator, which looks the dialog up anew at each use. One value therefore serves
 * for several dialogs in turn, provided that the one before has gone.
 */
async function openFull(page: Page, text: string) {
  await block(page, text).hover()
  await block(page, text).getByRole('button', { name: '全屏查看' }).click()
  return page.getByRole('dialog')
}

workbenchJourney('a table of 5,000 rows sorts, groups and leaves as a workbook', 'tables', async (page, errors) => {
  // One of the group's tables is broken.
  errors.allow('Not a column or a row')
  await block(page, '全年订单').getByRole('cell', { name: '第 2 单' }).waitFor()
  const table = await openFull(page, '全年订单')
  // Keys reach nothing of the page below.
  await page.keyboard.press('Tab')
  await table.locator(':focus').waitFor()
  await table.getByRole('button', { name: '金额' }).click()
  await table.getByRole('button', { name: '金额' }).click()
  // Row 0 is the header, so this is the first order shown. The second press has turned the sorting
  // round: rising amounts would begin with 0.
  await table.getByRole('row').nth(1).getByRole('cell', { name: '$99,972' }).waitFor()
  await table.getByRole('button', { name: '表格控制' }).click()
  await page.getByRole('menuitem', { name: '分组依据' }).press('ArrowRight')
  await page.getByRole('menuitemcheckbox', { name: '大区' }).click()
  await page.keyboard.press('Escape')
  const groups = table.getByRole('button', { name: /^大区: .+ \(1000\)$/ })
  for (let group = 0; group < 5; group++) await groups.nth(group).click()
  // The name holds characters that have a meaning in markup, and must still show as plain text.
  await groups.filter({ hasText: 'R&D <测试>' }).waitFor()

  await table.getByRole('button', { name: '导出表格' }).click()
  // Waiting starts before the click that sets off the download, so that the event cannot be
  // missed.
  const download = page.waitForEvent('download')
  await page.getByRole('menuitem', { name: '下载为 XLSX' }).click()
  const workbook = await download
  expect(workbook.suggestedFilename()).toBe('全年订单.xlsx')
  const parts = unzipSync(await readFile(await workbook.path()))
  const sheet = strFromU8(parts['xl/worksheets/sheet1.xml'] ?? new Uint8Array())
  const amounts = [...sheet.matchAll(/<c r="C\d+" s="1" t="n"><v>(\d+)</g)].map(([, value]) => Number(value))
  // The file keeps the order of the source, whatever the sorting and grouping on the screen. The
  // amounts run 0, 7919, 15838 and wrap at 100,000: index 13 gives 102,947 and so 2,947.
  expect(amounts).toEqual(Array.from({ length: 5_000 }, (_, index) => (index * 7_919) % 100_000))
  // The page's own parser is as strict as a spreadsheet program.
  const read = `new DOMParser().parseFromString(${JSON.stringify(sheet)}, 'application/xml')`
  // 5,000 orders and the header. Broken XML puts a `parsererror` into the parsed document, which
  // the selector counts as well.
  expect(await page.evaluate(`${read}.querySelectorAll('row, parsererror').length`)).toBe(5_001)

  // One press is enough, also while a button shows its name.
  await table.getByRole('button', { name: '表格控制' }).hover()
  await page.getByRole('tooltip').waitFor()
  await page.keyboard.press('Escape')
  await table.waitFor({ state: 'detached' })
})

workbenchJourney('pages, pictures and documents open over the window', 'file-previews', async (page, errors) => {
  errors.allow(HELD_BACK_IN_FRAME)
  // A picture and a document that are none, a missing page, and a fence that is cut off.
  for (const text of [
    'Failed to load image files',
    'PDF 渲染失败',
    '没有这个文件：/work/missing.html',
    '{ "src": "/work/ch',
  ])
    await page.getByText(text, { exact: true }).waitFor()

  const view = await openFull(page, '九月对账单')
  // The click moves the keyboard focus into the frame, and Escape has to close the dialog from
  // there too.
  await view.frameLocator('iframe').getByText('附上本月的对账明细').click()
  await page.keyboard.press('Escape')
  await view.waitFor({ state: 'detached' })

  await page.getByRole('img', { name: 'chart.png' }).click()
  await view.getByRole('img', { name: 'chart.png' }).waitFor()
  await page.keyboard.press('Escape')
  await view.waitFor({ state: 'detached' })

  await openFull(page, '季度报告')
  await view.getByText('季度报告第1页').waitFor()
  // The region of a page is found by its number, and its text is waited for separately, after the
  // scrolling has brought it into view.
  await view.getByRole('region', { name: '500', exact: true }).scrollIntoViewIfNeeded()
  await view.getByText('季度报告第500页').waitFor()
  await view.getByRole('button', { name: 'https://example.com/report' }).last().click()
  await page.getByText('网址 https://example.com/report').waitFor()
})

workbenchJourney('hostile blocks stay in their place and silent', 'hostile-blocks', async (page, errors) => {
  // The page's own policy objects as early as the document is parsed.
  errors.allow(HELD_BACK_IN_FRAME, /^(Setting the document's base URI|Executing inline event handler)/, '/picture.png')
  const requests: string[] = []
  // The route notes a request before it aborts it, so an unwanted one shows in the list below but
  // does not reach the network.
  await page.route(/evil\.example/, route => {
    requests.push(route.request().url())
    return route.abort()
  })
  const address = page.url()
  const outside = page.getByRole('region', { name: '外来的块' }).frameLocator('iframe')
  for (const name of ['脚本链接', '图中链接', '程序的页面', '空链接', '文中位置'])
    await outside.getByText(name, { exact: true }).click()
  await outside.getByRole('button', { name: '发送' }).click()
  // The blocks are opened by keyboard this time. Each dialog must be gone before the next button
  // gets the focus, since it would lie over the page.
  for (const button of await page.getByRole('button', { name: '全屏查看' }).all()) {
    await button.focus()
    await button.press('Enter')
    await page.getByRole('dialog').getByRole('button', { name: '关闭 (Esc)' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  // Playwright clicks an element only where it receives the pointer, so these two clicks fail if a
  // block has spread over the text around it.
  await page.getByText('第一段正常文字。').click()
  await page.getByText('最后一段正常文字。').click()
  // `{}.polluted` has a value only if something was written to the prototype that all plain
  // objects share.
  const traces = await page.evaluate(`[document.title, window.hacked, {}.polluted]`)
  expect(traces).toEqual(['Korvane', undefined, undefined])
  expect(requests).toEqual([])
  expect(page.url()).toBe(address)
})
