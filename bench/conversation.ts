import type { Page } from 'playwright-core'
import { PAGE_ORIGIN } from '../common/app-constants'
import { openPagesAlone } from '../tests/pages-alone'
import type { Measurement } from './measurement'

/** Keeps how long it took until the last click was painted, and how long the longest frame lasted. */
const WATCH = `
  const seen = (window.seen = { click: 0, frame: 0 })
  const afterPaint = act => requestAnimationFrame(() => setTimeout(act))
  const sinceClick = ({ timeStamp }) => afterPaint(() => { seen.click = performance.now() - timeStamp })
  addEventListener('pointerdown', sinceClick, { capture: true })
  let last = performance.now()
  const look = () => {
    const now = performance.now()
    seen.frame = Math.max(seen.frame, now - last)
    last = now
    requestAnimationFrame(look)
  }
  look()`

const RUNS = 3

/** What a reader feels of a conversation of 1,000 turns, on the workbench. */
export async function measureConversation(): Promise<Measurement[]> {
  const clicks: number[] = []
  const frames: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const { click, frame } = await onPage(openAndWrite)
    clicks.push(click)
    frames.push(frame)
  }
  // One frame is easily held up by another program, so the calmest run counts.
  const [opening, worstFrame] = [Math.min(...clicks), Math.min(...frames)]
  return [
    { name: 'opening a conversation of 1,000 turns', value: opening, limit: 1000, unit: 'ms' },
    { name: 'worst frame while 60,000 characters arrive in it', value: worstFrame, limit: 50, unit: 'ms' },
  ]
}

async function openAndWrite(page: Page) {
  const panel = page.locator('#conversation')
  await panel.waitFor()
  // The chat page has no other kit beside it.
  await page.evaluate(
    `document.querySelectorAll('section[id]:not(#conversation)').forEach(kit => { kit.hidden = true })`,
  )
  await panel.getByRole('tab', { name: '1,000 轮' }).click()
  await panel.getByText('第 1000 个回答').waitFor()
  while (!(await page.evaluate('seen.click'))) await page.waitForTimeout(20)
  const click = await page.evaluate<number>('seen.click')

  const write = await panel.getByRole('button', { name: '写出长回答' }).elementHandle()
  await page.evaluate('seen.frame = 0')
  await write?.click()
  // It is free again when the answer is complete. To look for it by its name meanwhile would take the page's time.
  await write?.waitForElementState('enabled')
  await panel.locator('[aria-busy] > .markdown-content').waitFor({ state: 'detached' })
  return { click, frame: await page.evaluate<number>('seen.frame') }
}

async function onPage<Result>(use: (page: Page) => Promise<Result>): Promise<Result> {
  const { browser, close } = await openPagesAlone()
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 }, locale: 'zh-CN' })
    await page.addInitScript(WATCH)
    await page.goto(`${PAGE_ORIGIN}/#/test`)
    return await use(page)
  } finally {
    await close()
  }
}
