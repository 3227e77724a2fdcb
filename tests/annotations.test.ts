/*
 * Walks through the notes on an answer in the workbench: marking a passage, writing, sending,
 * editing and deleting. Real mouse drags make the selections, and the marks are compared with the
 * places of the words. What was saved and sent is read from a region that the workbench prints as
 * JSON. The steps build on each other, since notes made early are edited, counted and deleted
 * later.
 */
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import type { MessageAnnotation } from '../common/sessions/message-annotation'
import { workbenchJourney } from './workbench-journey'

/**
 * The marked sentence runs from these words to the end of LAST_WORDS. They lie in different text
 * nodes or lines, so `passage` searches for each.
 */
const FIRST_WORDS = '主要原因是'
const LAST_WORDS = '销售同事看到'
/**
 * Kept as a selector because the scripts that run inside the page need it as well as the locators.
 */
const TURN = '[aria-label="带批注的回合"]'

const button = (scope: Page | Locator, name: string) => scope.getByRole('button', { name, exact: true })
const turn = (page: Page) => page.locator(TURN)
const island = (page: Page) => page.getByRole('dialog', { name: '追问' })
const note = (page: Page) => island(page).getByRole('textbox')
/**
 * Waits until the element has left the document, so a fading island does not count as gone.
 */
const islandGone = (page: Page) => page.locator('[data-dr-island-dialog]').waitFor({ state: 'detached' })
const toggle = (page: Page, name: string) => page.getByRole('checkbox', { name }).click()
const selected = (page: Page) => page.evaluate<string>('getSelection().toString()')

/** The field takes the focus a frame after it shows, and puts the caret at its end. */
const editedNote = (page: Page) => note(page).and(page.locator(':focus'))

/** What comes later than the words, and moves them. */
async function blocksDrawn(scope: Locator) {
  // A table cell, a diagram node and a formula stand for the blocks that are drawn late.
  for (const late of ['td', 'svg .node', '.katex']) await scope.locator(late).first().waitFor()
  // Reading the height forces a layout, which makes the browser request the fonts it needs.
  // `fonts.ready` could otherwise be settled before they are asked for.
  await scope.page().evaluate('document.body.offsetHeight, document.fonts.ready.then(() => {})')
}

/**
 * The annotations are keyed by message, here `answer`, and the key is missing as long as nothing
 * was saved.
 */
async function stored(page: Page): Promise<{ annotations: { answer?: MessageAnnotation[] }; sent: unknown[] }> {
  return JSON.parse(await page.getByRole('region', { name: '保存和发出的数据' }).innerText())
}

/** In the page: the range from the first words to the end of the last, in the turn or another scope. */
const passage = (first: string, last: string, scope = TURN) => `(() => {
  const texts = document.createTreeWalker(document.querySelector('${scope}'), NodeFilter.SHOW_TEXT)
  const range = new Range()
  while (!texts.nextNode().data.includes('${first}'));
  range.setStart(texts.currentNode, texts.currentNode.data.indexOf('${first}'))
  while (!texts.currentNode.data.includes('${last}')) texts.nextNode()
  range.setEnd(texts.currentNode, texts.currentNode.data.indexOf('${last}') + ${last.length})
  return range
})()`

/**
 * Drags from just inside the first rectangle of the passage to just inside the last. `beyond`
 * moves the end further right, past the words, as somebody does who lets go in the margin.
 */
async function drag(page: Page, first: string, last: string, beyond = 0) {
  // Pressing the mouse on text that is still selected would drag that text instead of starting a
  // selection.
  await page.evaluate('getSelection().removeAllRanges()')
  const [x1, y1, x2, y2] = await page.evaluate<[number, number, number, number]>(`(() => {
    const rects = [...${passage(first, last)}.getClientRects()]
    return [rects[0].left + 1, rects[0].top + 8, rects.at(-1).right - 1, rects.at(-1).top + 8]
  })()`)
  await page.mouse.move(x1, y1)
  await page.mouse.down()
  await page.mouse.move(x2 + beyond, y2, { steps: 3 })
  await page.mouse.up()
}

async function expectNothingOpens(page: Page) {
  // An island that is about to open needs a moment; counting at once would find none and prove
  // nothing.
  await page.evaluate('new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))')
  expect(await island(page).count()).toBe(0)
}

/** How many lines are marked, if the marks begin and end where the sentence does. */
const markedLines = (page: Page, scope = TURN) =>
  page.evaluate<number>(`{
    const words = [...${passage(FIRST_WORDS, LAST_WORDS, scope)}.getClientRects()]
    const marks = [...document.querySelectorAll('${scope} [data-dr-annotation-overlay] > div > div')].map(mark => mark.getBoundingClientRect())
    const meets = (place, side, grown) => marks.length > 0 && Math.abs(marks.at(place)[side] - words.at(place)[side] - grown) < 1
    meets(0, 'left', -4) && meets(0, 'top', -1) && meets(-1, 'right', 4) && meets(-1, 'top', -1) ? marks.length : 0
  }`)

async function writeFirstNote(page: Page) {
  await toggle(page, '保存会失败')
  await drag(page, FIRST_WORDS, LAST_WORDS)
  await island(page).waitFor()
  // Copying must still take the selected passage although the island is open.
  await page.keyboard.press('Control+C')
  await expect.poll(() => page.evaluate('navigator.clipboard.readText()')).toMatch(/^主要原因是.*同事看到$/)
  await button(page, '追问').click()
  // Spaces alone are no note, so saving stays disabled.
  await editedNote(page).fill('  ')
  expect(await button(page, '保存').isDisabled()).toBe(true)
  await note(page).fill('哪三家')

  const failures: string[] = []
  page.on('console', message => message.text().startsWith('Failed to store') && failures.push(message.text()))
  const devtools = await page.context().newCDPSession(page)
  // Key code 229 marks a key that belongs to the input method. Enter and Escape must then neither
  // save nor close. Each round commits one '？', so '哪三家' ends as '哪三家？？'.
  for (const key of ['Enter', 'Escape']) {
    await devtools.send('Input.imeSetComposition', { text: 'ke', selectionStart: 2, selectionEnd: 2 })
    await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, windowsVirtualKeyCode: 229 })
    await devtools.send('Input.insertText', { text: '？' })
  }
  await button(page, '更多提交操作').click()
  await page.getByRole('menuitem', { name: '保存并发送' }).click()
  await page.getByRole('menu').waitFor({ state: 'detached' })
  // The failed save must leave the text in the field and send nothing, though the action was to
  // save and send.
  await expect.poll(() => failures).toHaveLength(1)
  expect(await note(page).inputValue()).toBe('哪三家？？')
  await expect.poll(() => stored(page)).toEqual({ annotations: {}, sent: [] })

  // The first Escape leaves the field and gives the selection back; the second closes the island.
  await page.keyboard.press('Escape')
  await expect.poll(() => selected(page)).toMatch(/^主要原因是.*同事看到$/)
  await page.keyboard.press('Escape')
  await islandGone(page)
  await toggle(page, '保存会失败')

  await toggle(page, '保存很慢')
  await drag(page, FIRST_WORDS, LAST_WORDS)
  await button(page, '追问').click()
  await editedNote(page).fill('哪三家？')
  // The second Enter comes while the slow save is running and must not make a second note. The
  // count of two further down, after a block note is added, would show it.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await islandGone(page)
  await toggle(page, '保存很慢')
}

workbenchJourney('marks a passage, keeps the mark on its words and sends its note', 'annotations', async page => {
  // Nothing scrolls, which would close the small menu, and no island has to move away from an edge.
  await page.setViewportSize({ width: 1600, height: 1600 })
  // Late blocks would shift the words between measuring and dragging.
  await blocksDrawn(turn(page))

  await writeFirstNote(page)
  await expect.poll(() => markedLines(page)).toBe(3)
  await button(page, '接受并发送后续').waitFor()
  // The passage already has a note, so selecting it again must open nothing.
  await drag(page, FIRST_WORDS, LAST_WORDS)
  await expectNothingOpens(page)

  // The new paragraph pushes the words down. Three marked lines afterwards mean that the mark has
  // moved with them, since `markedLines` gives 0 when the edges do not fit.
  await toggle(page, '在前面加一段')
  await turn(page).getByText('先说结论').waitFor()
  await blocksDrawn(turn(page))
  await turn(page).getByText('逾期天数').click()
  await expect.poll(() => markedLines(page)).toBe(3)
  const chipPlace = await button(turn(page), '1').boundingBox()
  await drag(page, '通知负责', '销售。', 500)
  await island(page).waitFor()
  // The narrow column breaks the sentence into more lines and closes the open island. The chip's
  // place, taken before, tells whether the wide layout comes back exactly.
  await toggle(page, '窄栏')
  await islandGone(page)
  await expect.poll(() => markedLines(page)).toBeGreaterThan(3)
  await toggle(page, '窄栏')
  // The words get back there only when the diagram above them has its old size again.
  await expect.poll(() => button(turn(page), '1').boundingBox()).toEqual(chipPlace)

  await button(turn(page), '1').click()
  await button(page, '编辑').click()
  await editedNote(page).fill('哪三家客户？')
  await button(page, '更多提交操作').click()
  await page.getByRole('menuitem', { name: '保存并发送' }).click()
  await islandGone(page)
  // Taken from the page itself, so the expected text matches the rendered words, formulas and line
  // joins included.
  const selectedText = await page.evaluate(`${passage(FIRST_WORDS, LAST_WORDS)}.toString()`)
  await expect
    .poll(() => stored(page))
    .toMatchObject({
      annotations: { answer: [{ intent: 'comment' }] },
      sent: [{ messageId: 'answer', note: '哪三家客户？', selectedText }],
    })
  // A sent note shows 'i' in place of its number. Hovering tells its text, and a click opens
  // nothing by itself.
  await button(turn(page), 'i').hover()
  await page.getByRole('tooltip', { name: '哪三家客户？' }).waitFor()
  await button(turn(page), 'i').click({ force: true })
  await expectNothingOpens(page)
  await button(page, '打开').click()
  // Saving the sent note again makes it an unsent one, so its number returns.
  await button(page, '保存').click()
  await islandGone(page)
  await button(turn(page), '1').waitFor()

  const code = turn(page).locator('[data-dr-block-type="code"] code')
  // A second Shift-click takes the code block's note away again, so just the paragraph stays
  // marked. With the note on the passage that makes two.
  for (const target of [code, code, turn(page).getByText('先说结论')]) await target.click({ modifiers: ['Shift'] })
  await turn(page).locator('[data-dr-block-annotated]').waitFor()
  await expect.poll(async () => (await stored(page)).annotations.answer).toHaveLength(2)

  await button(page, 'Markdown').last().click()
  const view = page.getByRole('dialog', { name: 'Overlay' })
  await view.locator('[data-dr-block-annotated]').waitFor()
  await blocksDrawn(view)
  // The overlay has its own width, so the number of lines is open; above zero still means that the
  // edges fit.
  await expect.poll(() => markedLines(page, '[role="dialog"]')).toBeGreaterThan(0)
  await button(view, '1').click()
  expect(await note(page).inputValue()).toBe('哪三家客户？')
  await button(page, '删除').click()
  await islandGone(page)
  // Three clicks select the whole paragraph.
  await view.getByText('先说结论').click({ clickCount: 3 })
  await button(page, '追问').click()
  await editedNote(page).fill('不要了')
  // Each Escape takes back one layer: the field, the small menu, then the overlay. The overlay
  // must still be open after the second.
  await page.keyboard.press('Escape')
  await button(page, '追问').waitFor()
  await page.keyboard.press('Escape')
  await islandGone(page)
  expect(await view.getAttribute('data-state')).toBe('open')
  await page.keyboard.press('Escape')
  await view.waitFor({ state: 'detached' })
  // The array must have this one entry, so the passage's note is gone and the abandoned '不要了' was
  // not saved.
  await expect
    .poll(async () => (await stored(page)).annotations.answer)
    .toMatchObject([{ target: { selectors: [{ type: 'block' }] } }])
  // `dispatchEvent` returns false when a listener cancels the event. True shows that the closed
  // overlay no longer blocks scrolling.
  expect(await page.evaluate(`dispatchEvent(new WheelEvent('wheel', { cancelable: true }))`)).toBe(true)

  // While the answer is still being written, a selection must not offer a note.
  await toggle(page, '正在输出')
  await drag(page, FIRST_WORDS, LAST_WORDS)
  await expectNothingOpens(page)
})
