import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { build } from '../scripts/build.mjs'
import { Machine } from './program'

export const PHONE = '13800138000'

/** A newcomer with the partner that comes with the account. */
export const chatJourney = (name: string, walk: (page: Page, machine: Machine) => Promise<void>) =>
  it(name, async () => {
    await build()
    const machine = await Machine.create()
    const page = await signIn(machine)
    await openPartner(page)
    await walk(page, machine)
  })

export async function signIn(machine: Machine, phone = PHONE): Promise<Page> {
  const page = await machine.open()
  await page.getByRole('tab', { name: '手机验证码登录' }).click()
  await page.getByRole('textbox', { name: '手机号' }).fill(phone)
  await button(page, '获取验证码').click()
  await page.getByText('验证码已发送到您的手机').waitFor()
  await page.keyboard.type(machine.cloud.inbox.read()[0]?.code ?? expect.fail('No code was sent.'))
  await page.keyboard.press('Enter')
  return page
}

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Does what closes the window, which may be gone before Chromium has confirmed the click or key. */
export async function closeBy(page: Page, action: () => Promise<void>) {
  const closed = page.waitForEvent('close')
  await action().catch(error => expect(String(error)).toContain('has been closed'))
  await closed
}

/** From the list of partners. */
export async function openPartner(page: Page, place = 0) {
  await button(page, '开始任务').nth(place).click()
  await composer(page).waitFor()
}

/** Of the partner whose chat is open. */
export const openPartnerCode = (page: Page): string => /ai-workspaces\/([^/]+)\/chat/.exec(page.url())?.[1] ?? ''

/** Where messages are written. */
export const composer = (page: Page) => page.getByRole('region', { name: '消息输入' }).getByRole('textbox')

export async function say(page: Page, text: string) {
  await composer(page).fill(text)
  await page.keyboard.press('Enter')
}

/** All that was said, by both sides. */
export const conversation = (page: Page) => page.getByRole('region', { name: '对话内容' })

/** Waits for an answer and the end of its turn. */
export async function answered(page: Page, text: string | RegExp) {
  await conversation(page).getByText(text).last().waitFor()
  await button(page, '发送').waitFor()
  await page.locator('[aria-busy] > .markdown-content').first().waitFor({ state: 'detached' })
}

/** The model answers nothing until the returned function is called, so a turn lasts as long as the journey needs it. */
export const holdModel = (machine: Machine) => machine.cloud.switches.hold('/messages')

/** Asks for an answer that outlasts any journey, and waits for its beginning. */
export async function beginEndlessAnswer(page: Page, machine: Machine) {
  machine.cloud.switches.playModel('一直说', [{ text: '从前有一座**山**，山里有一条小路。'.repeat(1_000), pace: 120 }])
  await say(page, '一直说')
  await conversation(page).getByText('从前有一座山').waitFor()
}

/** All that the conversation shows but its times: that of an answer is its beginning at first, and its end later on. */
export const readWithoutTimes = async (page: Page) => (await conversation(page).innerText()).replace(/\d\d:\d\d/g, '')

/** The one above the conversation; another stands beside the composer. */
export const newConversation = (page: Page) => button(page, '开始新任务').first()

/** The files that go out with the next message. */
export const waiting = (page: Page) => page.getByRole('list', { name: '待上传文件' }).getByRole('listitem')

/** As the system drops files: onto the composer's text, where a path could end up as words. */
export async function drop(page: Page, files: string[], meanwhile = () => {}) {
  const { x, y } = (await composer(page).boundingBox()) ?? expect.fail('There is no composer.')
  const devtools = await page.context().newCDPSession(page)
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    devtools.send('Input.dispatchDragEvent', {
      type,
      x: x + 40,
      y: y + 20,
      data: { items: [], files, dragOperationsMask: 1 },
    })
  await drag('dragEnter')
  await drag('dragOver')
  const overlay = page.getByRole('status', { name: '松开以上传文件' })
  await overlay.waitFor()
  await drag('dragOver')
  meanwhile()
  await drag('drop')
  await overlay.waitFor({ state: 'detached' })
}

/** The partner's conversations. */
export async function openList(page: Page) {
  await button(page, '任务列表').click()
  return page.getByRole('dialog', { name: '任务列表' })
}
