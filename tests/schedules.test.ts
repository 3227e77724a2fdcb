/*
 * Lets a reminder and an app come due by the real clock, then kills the program and checks that a
 * restart repeats neither. The reminder is set by chat, the app task by a direct call that carries
 * a password. Sessions, run log and task list are polled until both have run. Their state before
 * the kill is then compared with that after the restart, and the files on disk are searched for
 * the password in between.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { APP_STATUS } from '../common/apps/run-log'
import type { Session } from '../common/sessions/session-types'
import type { ScheduledTaskPage } from '../common/workflows/scheduled-task'
import { AppDesk } from './app-desk'
import { answered, button, chatJourney, openPartner, say } from './chat'
import { untilNothingWrites } from './direct-chat'

const PASSWORD = 'correct-horse-battery'

/**
 * Searches the raw bytes, so databases and other binary files count too. Files whose folder path
 * contains "chrom" are left out.
 */
const filesHolding = (folder: string, text: string): string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.parentPath.includes('chrom'))
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter(path => readFileSync(path).includes(text))

chatJourney('runs a prompt and an app at their time, and not again after a crash', async (page, machine) => {
  let desk = new AppDesk(page, machine.cloud.url, machine.userData)
  const [partner = expect.fail()] = await desk.partners()
  const { wkpCode } = partner
  await page.goBack()
  await desk.bind(partner, ['shop-prices'])
  await openPartner(page)
  await say(page, '一分钟后提醒我')
  await answered(page, '定好了')
  const { data }: ScheduledTaskPage = await desk.invoke('scheduled-task:list', { wkpCode })
  const [{ nextRunTime } = expect.fail()] = data
  // The reminder's minute, unless that is about to begin.
  const due = new Date(Math.max(Date.parse(nextRunTime ?? ''), Date.now() + 70_000))
  // Two examples: with the reminder at 15:00 and the clock at 14:59:10, 70 seconds on is 15:00:20,
  // which gives "0 15 * * *". At 14:59:55 it is 15:01:05, which gives "1 15 * * *", so there is
  // still time to create the task.
  const cronExpr = `${due.getMinutes()} ${due.getHours()} * * *`
  const globalParams = [{ name: 'secret', value: PASSWORD, inputConfig: { controlType: 'password' } }]
  const app = { appCode: 'shop-prices', appName: '商品价格采集', paramsJson: JSON.stringify({ globalParams }) }
  await desk.invoke('scheduled-task:create', { ...app, wkpCode, cronExpr })
  await page.goBack()
  await page.getByText('下次定时').waitFor()

  const scheduledChats = async () => {
    const sessions: Session[] = await desk.invoke('ai:get-sessions', wkpCode)
    return sessions.filter(({ name }) => name === '定时任务：练习提醒')
  }
  await expect.poll(scheduledChats).toHaveLength(1)
  const [{ id } = expect.fail()] = await scheduledChats()
  await expect
    .poll(() => desk.invoke('ai:get-session', id))
    .toMatchObject({
      isProcessing: false,
      messages: [{ content: expect.stringContaining('喝杯水') }, { role: 'assistant' }],
    })
  // Reads `desk` at the time of the call, so after the restart the same helper asks the new
  // program.
  const runs = async () => (await desk.invoke('runlog-operation', { type: 'list' })).data
  await expect.poll(runs).toMatchObject([{ triggerType: 'scheduled', status: APP_STATUS.SUCCESS }])

  const lastRuns = async () => {
    const { data }: ScheduledTaskPage = await desk.invoke('scheduled-task:list', { wkpCode })
    // Fails while a task has no run behind it, so equal lists can't come from two tasks that never
    // ran. Sorting makes the order of the list irrelevant.
    return data.map(({ lastRunTime }) => lastRunTime ?? expect.fail('A task has not run.')).sort()
  }
  const before = await lastRuns()
  await machine.quit('SIGKILL')
  // The search reads the files themselves, so it has to wait until writing has ended after the
  // kill.
  await untilNothingWrites(machine)
  expect(filesHolding(machine.userData, PASSWORD)).toEqual([])
  const again = await machine.open()
  await button(again, '开始任务').waitFor()
  desk = new AppDesk(again, machine.cloud.url, machine.userData)
  // The sign-in scans at once, and a slot that runs is stamped before anything is awaited.
  await desk.invoke('auth:verified')
  expect(await lastRuns()).toEqual(before)
  expect(await runs()).toHaveLength(1)
})
