/*
 * Starts the real program, equips one partner with apps, skills and schedules and leaves another
 * bare. It first compares how long it takes to enter the chat of each. Then it stays in the full
 * partner's chat and compares keys typed with the sidebar open and closed, while an answer streams
 * in and an app writes its log. Both results are ratios, so the speed of the machine largely
 * cancels out. The steps build on each other: the keys need the page that the last entry has left
 * open.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { OptionType } from '../common/apps/task-document'
import type { BusinessWorkspace } from '../common/apps/workspace-apps'
import { AppDesk } from '../tests/app-desk'
import { type Measurement, median } from './measurement'
import { type RunningProgram, runProgram } from './running-program'

/**
 * These numbers also stand in the names of the buttons clicked below, such as `应用 50`, so `equip`
 * has to create exactly as many.
 */
const [APPS, SKILLS, SCHEDULES] = [50, 100, 40]
const ENTRIES = 15
const KEYS = 40
/** The answer has to go on while the keys are measured. */
const MODEL_PACE_MS = 30
/**
 * Also pasted between single quotes into scripts for the page, so it must not contain a single
 * quote itself.
 */
const COMPOSER = '[aria-label="消息输入"] [contenteditable="true"]'

/** The chat page of a partner that can do much, against one that can do nothing, in the real program. */
export async function measureCapabilities(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), 'korvane-capabilities-'))
  const program = await runProgram(folder, 2, {}, MODEL_PACE_MS)
  try {
    const { page, cloud } = program
    // Playwright would give up after 30 seconds by default.
    page.setDefaultTimeout(120_000)
    const desk = new AppDesk(page, cloud.url, join(folder, 'user'))
    const [full, bare] = await desk.partners(2)
    if (!full || !bare) throw new Error('There are no two partners.')
    const appCode = await equip(program, desk, full, folder)

    const entries: Record<'full' | 'bare', number[]> = { full: [], bare: [] }
    // The two take turns, so that a slow spell of the machine touches both lists. The full partner
    // comes second, which leaves its chat open for the keys.
    for (let run = 0; run < ENTRIES; run++) {
      entries.bare.push(await enter(page, bare))
      entries.full.push(await enter(page, full))
    }

    // The answer has to be laid down before the message with the same words is sent.
    cloud.switches.playModel('写长文', [{ text: '本周共巡检十二家门店。\n\n'.repeat(2000) }])
    await page.locator(COMPOSER).fill('写长文')
    await page.keyboard.press('Enter')
    const taskId = await desk.start(full, appCode)
    const keys: Record<'open' | 'closed', number[]> = { open: [], closed: [] }
    const sidebar = page.getByRole('button', { name: '右侧栏' })
    // Each pass types with the sidebar open, closes it, types again and opens it for the next
    // pass. Two passes of 40 keys give 80 times for either state.
    for (let run = 0; run < 2; run++) {
      for (const name of [`应用 ${APPS}`, `技能 ${SKILLS}`, '连接器 ', `值守任务 ${SCHEDULES}`]) {
        await page.getByRole('button', { name: new RegExp(`^${name}`) }).click()
      }
      await page.getByText('本周共巡检').first().waitFor()
      keys.open.push(...(await type(page)))
      await sidebar.click()
      keys.closed.push(...(await type(page)))
      await sidebar.click()
    }
    // Checked after the last key: had the app or the answer ended earlier, some keys would have
    // been timed beside an idle page and the ratio would say too little.
    const run = await desk.result(taskId)
    if (run?.status !== 'running') throw new Error(`The app did not outlast the keys: ${run?.status}`)
    if (!(await page.getByRole('button', { name: '停止生成' }).isVisible()))
      throw new Error('The answer did not outlast the keys.')
    return [
      {
        name: `entering a partner with ${APPS} apps, ${SKILLS} skills, ${SCHEDULES} schedules`,
        value: median(entries.full) / median(entries.bare),
        limit: 1.2,
        unit: 'times',
      },
      {
        name: 'a key beside an answer, an app’s log and four open cards',
        value: median(keys.open) / median(keys.closed),
        limit: 1.2,
        unit: 'times',
      },
    ]
  } finally {
    // The program has to be gone before its folder is. Files that are let go late make the removal
    // fail at first, hence the retries.
    await program.quit()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}

/** Answers the code of an app that writes its log for minutes. */
async function equip({ page, cloud }: RunningProgram, desk: AppDesk, partner: BusinessWorkspace, folder: string) {
  const { wkpCode } = partner
  const url = `${cloud.url}/practice/news`
  const step = { option: OptionType.OPEN_PAGE, title: '打开网页', parameters: { url, links: url, wait: 0.2 } }
  // The long app comes first, because the code at index 0 is the one returned and started. Its 300
  // steps are clones, so none shares its parameters with another.
  const appCodes = [
    await desk.publish(
      '长跑',
      Array.from({ length: 300 }, () => structuredClone(step)),
    ),
  ]
  // The length of the list names the next app, from `应用1` to `应用49`, which makes 50 with the long
  // one.
  while (appCodes.length < APPS) appCodes.push(await desk.publish(`应用${appCodes.length}`, [step]))
  await desk.bind(partner, appCodes)

  await page.evaluate(`digitalHumanTemplateApi.getBuilderSnapshot('${wkpCode}')`)
  for (let number = 0; number < SKILLS; number++) {
    const sourcePath = join(folder, `skill-${number}`)
    await mkdir(sourcePath)
    await writeFile(join(sourcePath, 'SKILL.md'), `---\nname: skill-${number}\ndescription: 一种做法\n---\n\n照做。\n`)
    // `JSON.stringify` turns the path into a valid literal for the page's script, backslashes of
    // Windows included.
    await page.evaluate(`digitalHumanTemplateApi.importSkill(${JSON.stringify({ wkpCode, sourcePath })})`)
  }
  for (let number = 0; number < SCHEDULES; number++) {
    const target = { targetType: 'prompt', appCode: 'prompt', appName: '提示词', paramsJson: '{"prompt":"你好"}' }
    const task = { ...target, wkpCode, taskName: `任务${number}`, cronExpr: '0 9 * * *', enabled: 0 }
    // A refusal comes back as a value. Without the throw, the partner would quietly have fewer
    // schedules than the measurement names.
    const { success, error } = await desk.invoke('scheduled-task:create', task)
    if (!success) throw new Error(error)
  }
  return appCodes[0] ?? ''
}

/** From the list of partners until the composer has drawn a key. */
async function enter(page: Page, { wkpCode }: BusinessWorkspace): Promise<number> {
  // Going back to the list first makes each entry start from the same page. The button shows that
  // the list has been drawn.
  await page.evaluate(`location.hash = '#/ai-workspaces'`)
  await page.getByRole('button', { name: '开始任务', exact: true }).first().waitFor()
  // The clock runs inside the page, so the way between this process and the browser does not
  // count. The second of rest lets the list's own work settle before the start. `frame` sets a
  // timer from within an animation frame, which normally fires after that frame is painted; the
  // composer is looked for once per frame.
  return page.evaluate<number>(`(async () => {
    const frame = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
    await new Promise(resolve => setTimeout(resolve, 1000))
    const start = performance.now()
    location.hash = '#/ai-workspaces/${wkpCode}/chat'
    while (!document.querySelector('${COMPOSER}')) await frame()
    document.querySelector('${COMPOSER}').focus()
    document.execCommand('insertText', false, 'a')
    await frame()
    return performance.now() - start
  })()`)
}

/** Each from the key to the frame that shows it. */
async function type(page: Page): Promise<number[]> {
  // `insertText` writes where the focus is, so the composer has to be clicked before the loop.
  await page.locator(COMPOSER).click()
  return page.evaluate<number[]>(`(async () => {
    const times = []
    while (times.length < ${KEYS}) {
      const start = performance.now()
      document.execCommand('insertText', false, 'a')
      await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
      times.push(performance.now() - start)
    }
    return times
  })()`)
}
