/*
 * Checks in a real page what a rendered answer may do: foreign content must load nothing unasked
 * and stay in its region, links go to the host, and copying gives back the source text. The
 * journeys open the same workbench group and look into the region that `answer` finds, while
 * `show` changes the sample. Results are read from the page's address, requests, markup and
 * clipboard.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { workbenchJourney } from './workbench-journey'

// What answers hold, in a real page: they are written by models, and models read mails and pages of strangers.
const journey = (name: string, walk: Parameters<typeof workbenchJourney>[2]) =>
  workbenchJourney(name, 'rich-content', walk)
const answer = (page: Page) => page.getByRole('region', { name: '回答正文' })
const show = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click()

journey('keeps a hostile answer in its box and silent', async (page, errors) => {
  const requests: string[] = []
  const address = page.url()
  await show(page, '外来内容')
  page.on('request', request => {
    // The page fetches parts of itself when it has time.
    if (!request.url().startsWith(`${PAGE_ORIGIN}/assets/`)) requests.push(request.url())
  })
  await answer(page).getByText('最后一段正常文字。').click()
  // A `focus` of null means that the active element lies outside the answer, so nothing in it has
  // drawn the keyboard to itself.
  const state = await page.evaluate(`({
    title: document.title,
    script: window.hacked,
    focus: document.activeElement.closest('[aria-label="回答正文"]'),
  })`)
  expect(state).toEqual({ title: 'Korvane', script: undefined, focus: null })

  // The clicks arrive only where nothing of the answer lies above.
  await answer(page).getByText('打开顶层').click()
  await page.getByRole('navigation', { name: '组件' }).getByRole('button', { name: '富文本' }).click()
  await answer(page).getByText('脚本链接').click()
  await answer(page).getByText('第一段正常文字。').click()
  expect(requests).toEqual([])
  expect(page.url()).toBe(address)

  // The aborted picture leaves an error in the console, which would otherwise fail the journey.
  errors.allow('net::ERR_FAILED (https://evil.example/')
  await page.route('https://evil.example/**', route => route.abort())
  // The wait begins before the click, or the request could pass before anyone listens.
  const picture = page.waitForRequest('https://evil.example/markdown.png?data=42')
  await answer(page).getByRole('button', { name: '网络图片' }).click()
  await picture
  // The reader has agreed to one host, and the others still wait.
  await answer(page).getByRole('button', { name: 'other.example' }).waitFor()
  // The listener from the beginning is still collecting, so this covers the time after the consent
  // too.
  expect(requests.filter(url => !url.startsWith('https://evil.example/'))).toEqual([])
})

journey('opens links through its host and never leaves the page', async page => {
  const address = page.url()
  await answer(page).getByRole('link', { name: 'README.md' }).click()
  await page.getByText('文件 README.md').waitFor()
  await answer(page).getByRole('link', { name: 'https://example.com/crm/q3' }).press('Enter')
  await page.getByText('网址 https://example.com/crm/q3').waitFor()
  expect(page.url()).toBe(address)
})

journey('ends a written answer as if it had been there at once', async page => {
  // An empty style attribute changes nothing that is seen, but would make two equal answers differ
  // as strings.
  const look = () => answer(page).evaluate(region => region.innerHTML.replaceAll(' style=""', ''))
  // The formulas and the colours of the code come later than the text.
  await answer(page).locator('.katex').nth(1).waitFor()
  await answer(page).locator('code span[style^="color"]').first().waitFor()
  // Taken after both waits, or the finished answer would be compared with a half-drawn one.
  const whole = await look()
  await page.getByRole('button', { name: '逐步写出' }).click()
  // The answer must differ first: without this, the next check could pass before the writing has
  // begun.
  await expect.poll(look).not.toBe(whole)
  await expect.poll(look).toBe(whole)
})

journey('copies long code to the byte, by button and by selection', async page => {
  await show(page, '长代码')
  const code = Array.from(
    { length: 1_000 },
    (_, line) => `const value${line} = compute(${line}, 'text') // ${line}`,
  ).join('\n')
  await answer(page).locator('code span[style^="color"]').first().waitFor()
  await answer(page).getByRole('button', { name: '复制代码' }).click()
  const copied = () => page.evaluate('navigator.clipboard.readText()')
  await expect.poll(copied).toBe(code)
  // The selection is read back as text, so a line that is missing from the document or a lost line
  // break shows here.
  const selected = await page.evaluate(`
    getSelection().selectAllChildren(document.querySelector('[aria-label="回答正文"] code'))
    String(getSelection())
  `)
  expect(selected).toBe(code)
})

journey('copies formulas as they were written, also half selected ones', async page => {
  await answer(page).locator('.katex').nth(1).waitFor()
  // The selection begins in the text before the first formula and ends inside the second, at its
  // equals sign. The copy is still expected to hold the whole second formula.
  await page.evaluate(`{
    const [first, second] = document.querySelectorAll('[aria-label="回答正文"] .katex-html')
    getSelection().setBaseAndExtent(first.closest('p').firstChild, 0, second.querySelector('.mrel'), 0)
  }`)
  await page.keyboard.press('ControlOrMeta+c')
  const formula = String.raw`r = \frac{1}{n}\sum_{i=1}^{n} s_i`
  // In the template, the third dollar sign before the brace opens the placeholder, and the two
  // before it are text, so the formula stands between two pairs of dollar signs.
  await expect
    .poll(() => page.evaluate('navigator.clipboard.readText()'))
    .toBe(`续签率按下面的公式计算，其中 $$n$$ 是到期客户数：\n\n$$${formula}$$`)
})
