/*
 * Drives the program through its chat in two journeys and compares what the page shows with what
 * direct invokes on AppDesk report. Both start with withApps, which binds apps to a partner before
 * its conversation is opened. The second journey kills the program, so it goes on with a new
 * AppDesk, built from the reopened page over the same userData.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { RunLogPage } from '../common/apps/run-log'
import type { Session } from '../common/sessions/session-types'
import type { WorkflowRun } from '../common/workflows/workflow-run'
import { AppDesk } from './app-desk'
import { button, chatJourney, conversation, openPartner, say } from './chat'
import type { Machine } from './program'

async function withApps(page: Page, machine: Machine, appCodes: string[]) {
  const desk = new AppDesk(page, machine.cloud.url, machine.userData)
  // The default is evaluated only for an undefined element, so an empty list fails here and not at
  // some later access.
  const [partner = expect.fail()] = await desk.partners()
  await page.goBack()
  await desk.bind(partner, appCodes)
  await openPartner(page)
  return { desk, partner }
}

async function runsOf(desk: AppDesk, wkpCode: string): Promise<WorkflowRun[]> {
  // Runs are looked up through the first session alone; one started in another session would not
  // be counted.
  const [session]: Session[] = await desk.invoke('ai:get-sessions', wkpCode)
  return desk.invoke('workspace-bridge:list-workflow-runs-by-session', session?.id)
}

const told = async (page: Page, text: string | RegExp, times = 1) => {
  // The count must match exactly, so a reply that appears twice fails like one that never comes.
  await expect.poll(() => conversation(page).getByText(text).count()).toBe(times)
  await button(page, '发送').waitFor()
}

const runLogs = (desk: AppDesk): Promise<RunLogPage> => desk.invoke('runlog-operation', { type: 'list' })

chatJourney('runs an app, and a chain of two as often as it is asked to', async (page, machine) => {
  const { desk, partner } = await withApps(page, machine, ['link-list', 'page-check'])
  const { wkpCode, ownerDir } = partner
  await say(page, '运行应用')
  await told(page, /应用运行完了：提取 \d+ 行数据/)

  await say(page, '运行工作流')
  await told(page, '工作流完成了：网页链接清单 → 网页巡检')
  const [run = expect.fail()] = await runsOf(desk, wkpCode)
  const [links, checked] = run.steps.map(({ outputs }) => outputs)
  // Two missing outputs would also be equal, so the count must first prove that there are links to
  // compare.
  expect(links?.count).toBeGreaterThan(1)
  expect(checked?.网址).toEqual(links?.地址)
  const [{ worksetId } = expect.fail()] = run.steps[0]?.receipt?.stagedOutputs ?? []
  const { revisions } = await desk.invoke('workspace-content:history', { sessionId: run.sessionId, worksetId })
  expect(revisions).toHaveLength(3)
  const profile = join(machine.userData, 'workspaces', ownerDir ?? '', 'chromeUserData')
  // The ww flag keeps ps from cutting long command lines, which could hide the profile path.
  const processes = () => execFileSync('ps', ['-eww', '-o', 'args'], { encoding: 'utf8', maxBuffer: 2 ** 26 })
  await expect.poll(() => processes().includes(profile)).toBe(false)

  await say(page, '运行工作流')
  await expect.poll(() => runsOf(desk, wkpCode)).toHaveLength(2)
})

chatJourney('counts the dead one of three addresses, and repeats nothing after a crash', async (page, machine) => {
  const { desk, partner } = await withApps(page, machine, ['shop-prices', 'link-list', 'page-check'])
  const shop = `${machine.cloud.url}/practice/shop`
  await say(page, `运行工作流：用商品价格采集看看 ${shop} http://127.0.0.1:59/gone ${shop}?page=2`)
  await told(page, '一共 3 项，失败 1 项')

  // Without a request handler the server takes a request and never answers it, so the app is still
  // waiting when the kill comes. Port 0 lets the system pick a free port.
  const silent = createServer().listen(0, '127.0.0.1')
  await once(silent, 'listening')
  try {
    // The listener is set before the app starts, or a quick request could be missed.
    const asked = once(silent, 'request')
    const [{ sessionId } = expect.fail()] = await runsOf(desk, partner.wkpCode)
    const runParams = { urls: [`http://127.0.0.1:${(silent.address() as AddressInfo).port}/`] }
    await desk.invoke('workspace-bridge:run-app', { ...partner, appCode: 'page-check', sessionId, runParams })
    await asked
    await machine.quit('SIGKILL')

    const again = new AppDesk(await machine.open(), machine.cloud.url, machine.userData)
    const answers = async () => {
      const { messages }: Session = await again.invoke('ai:get-session', sessionId)
      return messages.filter(({ content }) => content.startsWith('工作流没有成功'))
    }
    await expect.poll(answers).toHaveLength(1)
    expect((await runsOf(again, partner.wkpCode)).map(({ status }) => status)).toEqual(['failed', 'completed'])
    expect((await runLogs(again)).totalCount).toBe(4)
  } finally {
    // close() alone would leave the unanswered connection open.
    silent.close().closeAllConnections()
  }
})
