import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { build } from '../scripts/build.mjs'
import { Machine } from './program'

let machine: Machine

beforeAll(() => build(), 120_000)
beforeEach(async () => {
  machine = await Machine.create()
})
afterEach(async () => {
  await machine.remove()
  expect(machine.errors).toEqual([])
})

const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const frame = (page: Page) => page.getByRole('navigation', { name: '主导航' })
const signInForm = (page: Page) => page.getByRole('heading', { name: '登录' })
const newestCode = () => machine.cloud.inbox.read()[0]?.code ?? expect.fail('No code was sent.')

it('lets a newcomer in by code, finds the login again, waits for the cloud and notices an expired login', async () => {
  let page = await machine.open()
  await page.getByRole('tab', { name: '手机验证码登录' }).click()
  await field(page, '手机号').fill('13800138000')
  await button(page, '获取验证码').click()
  await page.getByText('验证码已发送到您的手机').waitFor()
  // The cursor waits in the code's field.
  await page.keyboard.type(newestCode())
  await page.keyboard.press('Enter')
  await frame(page).waitFor()

  await machine.quit()
  await machine.restartCloud(async () => {
    page = await machine.open()
    await page.getByText('无法连接服务，请检查网络后重试。').waitFor()
  })
  await button(page, '重试').click()
  await frame(page).waitFor()

  machine.cloud.switches.expireLogins()
  await page.reload()
  await signInForm(page).waitFor()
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
  await expect.poll(() => field(page, '密码').inputValue()).toBe(password)
  await page.getByRole('checkbox', { name: '记住密码' }).click()
  await button(page, '登录').click()
  await frame(page).waitFor()
  const { token } = await page.evaluate<{ token: string }>("genericChannelBridge.invoke('auth:get-profile')")
  expect(token).toBeTruthy()

  await machine.quit()
  const files = await readdir(machine.userData, { recursive: true, withFileTypes: true })
  for (const file of files.filter(file => file.isFile())) {
    const content = await readFile(join(file.parentPath, file.name))
    for (const secret of [password, token]) expect(content.includes(secret), file.name).toBe(false)
    expect(content.includes(Buffer.from(password, 'utf16le')), file.name).toBe(false)
  }

  machine.cloud.switches.expireLogins()
  page = await machine.open()
  await expect.poll(() => field(page, '密码').inputValue()).toBe(password)
  expect(await field(page, '手机号或者邮箱').inputValue()).toBe('lin@example.com')
})
