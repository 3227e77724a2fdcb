/*
 * Runs small flows against a local site whose pages misbehave, and checks that each flow still
 * yields its rows and reports what went wrong. Every flow works in the same folder and Chrome
 * profile, and Chrome may outlive a run, so later tests meet the browser that earlier ones left.
 * Some tests also join that Chrome themselves, to crash a tab or to play the user beside the flow.
 * The build and the site have to be ready before the first flow starts.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { OptionType } from '../common/apps/task-document'
import { closeChrome, openChrome, releaseChrome } from '../platform/chrome/chrome-process'
import { endChrome, findChrome } from '../platform/chrome/running-chrome'
import type { FlowStep } from '../platform/cloud/seeds/apps/flow'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import { extract, field, runFlow, startFlow, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { build } from '../scripts/build.mjs'
import { endProcessesIn } from './processes'

vi.stubEnv('KORVANE_HEADLESS', '1')
await build({ only: ['node'] })
const site = await startSmallSite()
const folder = mkdtempSync(join(tmpdir(), 'korvane-trouble-'))
/**
 * Must be the profile that the flows use inside their folder, since the tests find the flows'
 * Chrome by this path.
 */
const profile = join(folder, 'profile')

// Chrome and the remaining processes end before the folder goes, because they may still hold files
// in it. The retries cover files that are let go late.
afterAll(async () => {
  const chrome = await findChrome(profile)
  if (chrome) await endChrome(chrome)
  site.close()
  endProcessesIn(folder)
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
})

const open = (links: string) => step(OptionType.OPEN_PAGE, { links })
const trouble = open(`${site.url}/trouble`)
const click = (xpath: string, more = {}) => step(OptionType.CLICK_ELEMENT, { xpath, ...more })
const title = extract(field('标题', '//h1'))
/**
 * Appended after a trouble: the row 详情1 proves that the steps behind it were still carried out.
 */
const detail = [open(`${site.url}/detail?n=1`), title]

it.each<[string, FlowStep[], string[], string]>([
  ['a script that never ends', [trouble, click('//*[@id="endless"]'), ...detail], ['详情1'], '没有反应'],
  [
    'a wish to print',
    [trouble, click('//*[@id="print"]'), extract(field('标题', '//*[@id="said"]'))],
    ['印完'],
    '打印',
  ],
  ['a download that breaks off', [open(`${site.url}/cut`), ...detail], ['详情1'], '“a.txt”下载失败：没有下载完'],
])('goes on after %s, and says what was not done', async (_trouble, steps, rows, warning) => {
  const run = await runFlow(folder, steps)
  expect(run.rows).toEqual(rows)
  // A trouble that was got over leaves the run a success, with exactly one warning.
  expect(run.receipt).toMatchObject({ status: 'success', warnings: [expect.stringContaining(warning)] })
  // Four small Latin letters in a row would mean that a raw English error reached the user. The
  // file name “a.txt” passes, as its longest run is three.
  expect(run.receipt.warnings.join()).not.toMatch(/[a-z]{4}/)
  expect(run.statuses.at(-1)).toMatchObject({ status: 2, extends: { content: run.receipt.warnings } })
})

it('waits as long as the author says for a site that is slow to answer, and tells of its error page', async () => {
  // The answer is an error page with status 503, and its heading is still extracted as a row. The
  // single warning names both the address and the status.
  const run = await runFlow(folder, [trouble, click('//a', { maxWaitTime: 30 }), title])
  expect(run.rows).toEqual(['Busy'])
  expect(run.receipt.warnings).toEqual([expect.stringMatching(/unhurried.*503/)])
})

const NEXT_PAGE = { loopType: 0, xpath: '//a[@id="next"]', exitElement: '//body' }
const isFirst = step(
  OptionType.IF_CONDITION,
  {},
  step(OptionType.CONDITION_BRANCH, { class: 3, value: '货1' }, click('//*[@id="missing"]')),
)
/**
 * The title is extracted before the branch with the missing element. In the expected titles each
 * item stands once, so the crash must neither lose nor repeat the one already read.
 */
const eachItem = step(
  OptionType.LOOP,
  { loopType: 1, xpath: '//li' },
  extract(field('标题', '/a', { relative: true })),
  isFirst,
)

it.each<[string, FlowStep[], string[]]>([
  ['/trouble', [trouble, click('//*[@id="missing"]'), ...detail], ['详情1']],
  [
    '/list',
    [open(`${site.url}/list`), step(OptionType.LOOP, NEXT_PAGE, eachItem, click('', { useLoop: true }))],
    ['货1', '货2', '货3', '货4', '货5', '货6'],
  ],
])('goes on in a new tab when that of %s crashes', async (path, steps, titles) => {
  const run = await startFlow(folder, steps)
  // The crash has to fall into the click step, so the test waits until a status mentions it.
  await vi.waitFor(() => expect(JSON.stringify(run.statuses)).toContain('点击'))
  // The same profile leads to the Chrome in which the flow is working, so its tab can be found by
  // address.
  const chrome = await openChrome({ executable: findChromium(), profile, maximized: true })
  const page = chrome.context.pages().find(tab => tab.url().endsWith(path)) ?? expect.fail()
  const devtools = await chrome.context.newCDPSession(page)
  // Not awaited, because a crashed page may never answer the command; a late rejection is
  // swallowed.
  devtools.send('Page.crash').catch(() => {})
  expect(await run.exitCode).toBe(0)
  expect(run.receipt()).toMatchObject({ outputs: { 标题: titles }, warnings: [expect.stringContaining('崩溃')] })
  await releaseChrome(chrome)
})

it('takes over a Chrome in which a page has said something since the last run', async () => {
  const late = await runFlow(folder, [trouble, click('//*[@id="late"]')])
  expect(late.receipt.warnings).toEqual([])
  // Gives the page time to act after the first run has ended, when no flow is attached to it.
  await new Promise(done => setTimeout(done, 2_000))
  const next = await runFlow(folder, detail)
  expect(next.rows).toEqual(['详情1'])
})

it('works beside the user, and leaves what is half typed', async () => {
  // A Chrome left by earlier tests would be joined instead of opened anew for the user.
  const found = await findChrome(profile)
  if (found) await endChrome(found)
  const chrome = await openChrome({ executable: findChromium(), profile, maximized: true, forUser: true })
  const [page = expect.fail()] = chrome.context.pages()
  // Without a listener Playwright dismisses dialogs by itself. This empty one leaves the alert
  // below standing while the next flow runs.
  chrome.context.on('dialog', () => {})
  await page.goto(`${site.url}/trouble`)
  await page.locator('input').fill('半句')
  const run = await runFlow(folder, detail, { file: { is_close_chrome: 1 } })
  expect(run.rows).toEqual(['详情1'])
  expect(await page.locator('input').inputValue()).toBe('半句')
  // The timer lets the evaluation return before the alert blocks the page.
  await page.evaluate('void setTimeout(() => alert("?"))')
  expect((await runFlow(folder, detail, { file: { is_close_chrome: 1 } })).rows).toEqual(['详情1'])
  // The flows asked for Chrome to be closed, yet only their own tabs are gone.
  expect(chrome.context.pages()).toEqual([page])
  await closeChrome(chrome)
  expect(await findChrome(profile)).toBeNull()
})
