/*
 * Drives the running program through Playwright to time how its flow editor copes with a flow of
 * 1,000 steps. Each timing is taken by a script inside the page, which leaves its promise in
 * `window.drawn` for a second call to collect, so only one wait can be pending at a time. Opening
 * is compared with a flow of ten steps, while typing, adding and deleting are timed in one long
 * flow that stays open.
 */
import type { Page } from 'playwright-core'
import { OptionType } from '../common/apps/task-document'
import type { FlowStep } from '../platform/cloud/seeds/apps/flow'
import { AppDesk } from '../tests/app-desk'
import { card, panel, visitEditor } from '../tests/flow-editor'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { runProgram } from './running-program'

const ROUNDS = 7

const step = (option: OptionType, ...steps: FlowStep[]): FlowStep => ({ option, steps })
const click = () => step(OptionType.CLICK_ELEMENT)

/** Ten steps, with a condition in a loop and a loop in one of its branches. */
const tenSteps = (): FlowStep[] => [
  step(OptionType.INPUT_TEXT),
  step(
    OptionType.LOOP,
    click(),
    step(
      OptionType.IF_CONDITION,
      step(OptionType.CONDITION_BRANCH, step(OptionType.LOOP, click())),
      step(OptionType.CONDITION_BRANCH, click()),
    ),
  ),
  click(),
]

/**
 * The count includes nested steps, so it should be a multiple of ten: 1,000 gives 100 groups,
 * which are only 400 steps at the top level.
 */
export const longFlow = (steps: number): FlowStep[] => Array.from({ length: steps / 10 }, tenSteps).flat()

/** From the next event of this kind until the frame after it has been drawn. */
async function untilDrawn(page: Page, event: string, act: () => Promise<unknown>): Promise<number> {
  // `void` keeps `evaluate` from waiting for the promise, so the listener is in place before `act`
  // runs. The frame callback runs before painting, and the timeout inside it lets the frame be
  // painted first.
  await page.evaluate(`void (window.drawn = new Promise(done => addEventListener('${event}', () => {
    const began = performance.now()
    requestAnimationFrame(() => setTimeout(() => done(performance.now() - began)))
  }, { capture: true, once: true })))`)
  await act()
  return page.evaluate('window.drawn')
}

async function repeated(measure: () => Promise<number>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) times.push(await measure())
  return median(times)
}

export const measureFlowEditor = (): Promise<Measurement[]> =>
  inTemporaryFolder(async folder => {
    const { page, cloud, quit } = await runProgram(folder)
    try {
      const desk = new AppDesk(page, cloud.url, folder)
      // Counts from the change of address to the first node on the page, looking again in every
      // frame. A node left over from an earlier editor would end the wait at once.
      const open = async (appCode: string) => {
        await page.evaluate(`void (window.drawn = new Promise(done => addEventListener('popstate', () => {
          const began = performance.now()
          const look = () => document.querySelector('[data-node-index]') ? setTimeout(() => done(performance.now() - began)) : requestAnimationFrame(look)
          look()
        }, { once: true })))`)
        await visitEditor(page, appCode)
        return page.evaluate<number>('window.drawn')
      }
      const openAndLeave = async (appCode: string) => {
        const time = await open(appCode)
        // Leaving the editor takes its nodes away, so the next round cannot find old ones.
        await page.getByRole('button', { name: '返回' }).click()
        await page.getByRole('button', { name: '开始任务' }).first().waitFor()
        return time
      }
      const short = await desk.publish('短', longFlow(10))
      const long = await desk.publish('长', longFlow(1000))
      const opening = (await repeated(() => openAndLeave(long))) / (await repeated(() => openAndLeave(short)))

      await open(long)
      await card(page, '输入文字').first().click()
      // The key presses go to whatever has the focus, so the field must have it before the rounds
      // begin.
      await panel(page).getByRole('textbox', { name: '操作名称' }).focus()
      const keystroke = await repeated(() => untilDrawn(page, 'keydown', () => page.keyboard.press('a')))
      // Only the click on the menu item is timed; opening the menu happens before the listener is
      // set.
      const chosen = (name: string) => untilDrawn(page, 'click', () => page.getByRole('menuitem', { name }).click())
      const adding = await repeated(async () => {
        await page.getByRole('button', { name: '插入流程节点' }).last().click()
        return chosen('移动鼠标')
      })
      const deleting = await repeated(async () => {
        await card(page, '移动到元素').first().click({ button: 'right' })
        return chosen('删除')
      })
      return [
        { name: 'flow of 1,000 steps: a keystroke in a form', value: keystroke, limit: 50, unit: 'ms' },
        { name: 'flow of 1,000 steps: adding a step', value: adding, limit: 200, unit: 'ms' },
        { name: 'flow of 1,000 steps: deleting a step', value: deleting, limit: 200, unit: 'ms' },
        { name: 'flow of 1,000 steps: opening, against 10 steps', value: opening, limit: 3, unit: 'times' },
      ]
    } finally {
      await quit()
    }
  })
