// Marks, the island and the document view, on the workbench.
import type { Locator, Page } from 'playwright-core'
import type { State, Step } from './state'

/**
 * Takes the last match, so a button in a layer added later to the page wins over an earlier one of
 * the same name. Passing a locator narrows the search, as for "2" in the dialog.
 */
const press = (page: Page | Locator, name: string) => page.getByRole('button', { name, exact: true }).last().click()

/**
 * Waits for a node of the diagram before it clicks. The triple click selects the whole paragraph,
 * and the button that then appears shows that the selection was noticed.
 */
async function select(page: Page, words: string) {
  const paragraph = page.getByText(words).first()
  await page.locator('[data-dr-block-type="mermaid"] svg .node').first().waitFor()
  await paragraph.click({ clickCount: 3 })
  await page.getByRole('button', { name: '追问' }).waitFor()
}

async function write(page: Page, words: string, note: string) {
  await select(page, words)
  await press(page, '追问')
  await page.getByRole('textbox', { name: '追问' }).fill(note)
}

const closed = (page: Page) => page.locator('[data-dr-island-dialog]').waitFor({ state: 'detached' })

/**
 * Leaves two notes by two ways, the menu of further actions and the save button. Each must have
 * closed before the next selection starts.
 */
async function mark(page: Page) {
  await write(page, '第三季度的回款', '和去年同期比呢？')
  await press(page, '更多提交操作')
  await page.getByRole('menuitem').click()
  await closed(page)
  await write(page, '从验收到回款', '是哪三家客户？')
  await press(page, '保存')
  await closed(page)
  await page
    .getByText('invoices', { exact: false })
    .first()
    .click({ modifiers: ['Shift'] })
}

const STATES: Record<string, Step> = {
  'annotations-menu': page => select(page, '从验收到回款'),
  'annotations-note': page => write(page, '从验收到回款', '是哪三家客户？'),
  'annotations-marks': mark,
  'annotations-document': async page => {
    await mark(page)
    await press(page, 'Markdown')
    await press(page.getByRole('dialog'), '2')
    await page.getByRole('button', { name: '编辑' }).waitFor()
  },
}

/**
 * Gives each step the same address, so a new state needs only an entry above.
 */
export const ANNOTATION_STATES: Record<string, State> = Object.fromEntries(
  Object.entries(STATES).map(([name, open]) => [name, { open, address: '/#/test?only=annotations' }]),
)
