/*
 * Signs in, out and up against a cloud that can be slowed, stopped or made to forget logins. Each
 * test gets a fresh `Machine`, whose user data outlives `quit`, so a later `open` shows what the
 * program remembers. Faults and holds are set before the step that runs into them, since the
 * answer could otherwise be there already. Besides the normal way in, the tests cover lost
 * connections, the keyboard alone, expired logins and what is left on disk.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { build } from '../scripts/build.mjs'
import { button, closeBy, composer, openPartner, PHONE, signIn } from './chat'
import { Machine } from './program'

let machine: Machine

beforeAll(() => build())
beforeEach(async () => {
  machine = await Machine.create()
})

const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const frame = (page: Page) => page.getByRole('navigation', { name: '主导航' })
const signInForm = (page: Page) => page.getByRole('heading', { name: '登录' })
/**
 * Takes the first entry of the inbox as the latest code, and fails at once if nothing was sent.
 */
const newestCode = () => machine.cloud.inbox.read()[0]?.code ?? expect.fail('No code was sent.')

it('lets a newcomer in by code, finds the login again, waits for the cloud and notices an expired login', async () => {
  let page = await signIn(machine)
  await page.getByRole('heading', { name: '我的数字伙伴' }).waitFor()

  await machine.quit()
  // The program is opened inside the callback, while the cloud is away, so it has a stored login
  // and nobody to check it with. The retry comes after the callback, when the cloud is back.
  await machine.restartCloud(async () => {
    page = await machine.open()
    await page.getByText('无法连接服务，请检查网络后重试。').waitFor()
  })
  await button(page, '重试').click()
  await frame(page).waitFor()

  machine.expireLogins()
  await page.reload()
  await signInForm(page).waitFor()
})

it('says what a slow cloud is awaited for, and confirms a login whose code is used up', async () => {
  const { switches } = machine.cloud
  machine.allowErrors('无法验证', 'Fetch user info error', 'busy')
  // Just the first request is refused. By then the code has been used, so the second click on the
  // button has to get in without a new one.
  switches.setFault('/user/info', { refuse: 'busy', times: 1 })
  const page = await signIn(machine)
  await page.getByText('无法验证登录信息，请检查网络后重试').waitFor()
  const release = switches.hold('/user/info')
  await button(page, '登录').click()
  await page.getByText('服务响应较慢，还在登录…').waitFor()
  release()
  await frame(page).waitFor()

  // The same request is held again, now after a reload: the page has to name the connection, not
  // the signing in, as what it waits for.
  const answer = switches.hold('/user/info')
  await page.reload()
  await page.getByText('正在连接服务…').waitFor()
  answer()
  await frame(page).waitFor()
})

it('is worked by keyboard alone, from signing in to signing out', async () => {
  const page = await machine.open()
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  /** What lies between changes while the page loads, so nobody can count the steps. */
  const goTo = (control: Locator, key = 'Tab') =>
    expect
      .poll(async () => {
        // Each round presses once and then looks, so it stops on the first hit. A control that has
        // the focus already is left first and must be reached again.
        await press(key)
        return control.evaluate(element => element.matches(':focus'))
      })
      .toBe(true)

  await signInForm(page).waitFor()
  // Counts on the focus being right behind the tabs when the form appears: one step back reaches
  // them, and the arrow picks the next one.
  await press('Shift+Tab', 'ArrowRight')
  await page.getByRole('tab', { name: '手机验证码登录', selected: true }).waitFor()
  await press('Tab')
  await page.keyboard.type(PHONE)
  await press('Tab', 'Tab', 'Enter')
  await page.getByText('验证码已发送到您的手机').waitFor()
  await page.getByText('验证码会显示在浏览器的新窗口中').waitFor()
  // Nothing moves the focus here, so the field for the code must have taken it by itself after the
  // sending.
  await page.keyboard.type(newestCode())
  await press('Enter')

  await goTo(button(page, '开始任务'))
  await press('Enter')
  await composer(page).waitFor()
  await goTo(page.getByRole('button', { name: '账号与设置' }))
  await press('Enter')
  // Within the menu the arrow keys move the focus, not Tab.
  await goTo(page.getByRole('menuitem', { name: '退出登录' }), 'ArrowDown')
  await press('Enter')
  await goTo(button(page, '退出'))
  await closeBy(page, () => press('Enter'))
  await machine.quit()
  // A new start must not find the login that was just given up.
  await signInForm(await machine.open()).waitFor()
})

it('signs out when the login expires, whether the page or the main process notices it', async () => {
  let page = await signIn(machine)
  await openPartner(page)
  await page.keyboard.type('还没说完')
  await frame(page).getByText('数字伙伴').click()
  await button(page, '创建').click()
  await field(page, '数字伙伴名称').fill('周报')
  // Listens before the login expires, so the closing can't be missed. Nobody clicks in the dialog
  // in this half, so the window has to close on its own.
  const unanswered = page.waitForEvent('close')
  machine.expireLogins()
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: '登录已过期' }).waitFor()
  await unanswered
  await machine.quit()

  page = await signIn(machine)
  await openPartner(page)
  // The half-typed message was never sent and has to outlast the forced sign-out, the restart and
  // the new sign-in.
  await expect.poll(() => composer(page).innerText()).toBe('还没说完')
  // This time the dialog's five seconds never end, so only its button can close the window.
  await page.evaluate(`{
    const start = setTimeout
    setTimeout = (work, delay, ...rest) => (delay === 5000 ? 0 : start(work, delay, ...rest))
  }`)
  machine.expireLogins()
  // The call is made just to run into the expired login; its own failure is of no interest and is
  // dropped.
  await page.evaluate("aiApi.ensureManagedLlmConnection('test').catch(() => {})")
  await closeBy(page, () =>
    page.getByRole('dialog', { name: '登录已过期' }).getByRole('button', { name: '确认' }).click(),
  )
})

it('remembers a password without leaving it or the login in clear anywhere', async () => {
  const password = 'Kranich-Abend-4711'
  let page = await machine.open()
  await button(page, '立即注册').click()
  await field(page, '用户名').fill('林晓雨')
  await field(page, '邮箱').fill('lin@example.com')
  await button(page, '获取验证码').click()
  await page.getByText('验证码已发送到您的邮箱').waitFor()
  await page.keyboard.type(newestCode())
  await field(page, '密码').fill(password)
  await button(page, '注册').click()

  await signInForm(page).waitFor()
  // Filled in by the program after the registration, so it is polled until it arrives.
  await expect.poll(() => field(page, '密码').inputValue()).toBe(password)
  await page.getByRole('checkbox', { name: '记住密码' }).click()
  await button(page, '登录').click()
  await frame(page).waitFor()
  const { token } = await page.evaluate<{ token: string }>("genericChannelBridge.invoke('auth:get-profile')")
  expect(token).toBeTruthy()

  // Files are read after the program has quit, when what it writes on closing is there as well.
  await machine.quit()
  const files = await readdir(machine.userData, { recursive: true, withFileTypes: true })
  for (const file of files.filter(file => file.isFile())) {
    const content = await readFile(join(file.parentPath, file.name))
    for (const secret of [password, token]) expect(content.includes(secret), file.name).toBe(false)
    // In UTF-16 each of these letters takes two bytes, 'K' being 4b 00, so the search for the
    // plain text above would not find it.
    expect(content.includes(Buffer.from(password, 'utf16le')), file.name).toBe(false)
  }

  // With the login expired the program has to show the form, where the remembered fields can be
  // read.
  machine.expireLogins()
  page = await machine.open()
  await expect.poll(() => field(page, '密码').inputValue()).toBe(password)
  await expect.poll(() => field(page, '手机号或者邮箱').inputValue()).toBe('lin@example.com')
})
