import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import type { AiApi } from '../common/ipc/window'
import { startScriptedMessagesServer } from '../platform/agent-program/testing/scripted-messages-server'
import { VendorStandIns } from '../platform/connectors/testing/vendor-stand-ins'
import { build } from '../scripts/build.mjs'
import { apiOf } from './bridge'
import { answered, button, openPartner, openPartnerCode, PHONE, say, signIn } from './chat'
import { DirectChat, processesOf } from './direct-chat'
import { Machine } from './program'

async function createMachine(): Promise<Machine> {
  await build()
  return Machine.create()
}

/**
 * Opens the list of connectors and returns the element around the name, so that callers find the
 * button or switch of this connector and not of a neighbour.
 */
async function feishuRow(page: Page) {
  await button(page, '更多功能').click()
  await page.getByRole('dialog').getByRole('button', { name: '连接器', exact: true }).click()
  return page.getByText('飞书', { exact: true }).locator('..')
}

it('works on while the programs cannot be installed, and says why when asked', async () => {
  const machine = await createMachine()
  let requests = 0
  let isRefusing = false
  const registry = createServer((_request, response) => {
    // While not refusing, the server counts the request but leaves it unanswered, so an
    // installation hangs instead of failing. Later the 503 ends it at once.
    requests++
    if (isRefusing) response.writeHead(503).end()
  })
  await once(registry.listen(0, '127.0.0.1'), 'listening')
  const model = await startScriptedMessagesServer(...Array.from({ length: 10 }, () => '好的。'))
  onTestFinished(() => {
    registry.close()
    return model.close()
  })
  const KORVANE_NPM_REGISTRY = `http://127.0.0.1:${(registry.address() as AddressInfo).port}`
  machine.environment = { KORVANE_NPM_REGISTRY, KORVANE_CONNECTOR_PREPARE: '1' }
  const installers = () => processesOf(machine).filter(command => command.includes('npm'))

  let page = await signIn(machine)
  await openPartner(page)
  await DirectChat.withModel(page, machine, model.url)
  // Nobody has asked for a connector yet; with the preparing setting the program starts to install
  // by itself.
  await expect.poll(() => requests).toBeGreaterThan(0)
  await say(page, '在吗')
  await answered(page, '好的。')
  // Requests without tools are passed over, and the first that has them must already tell the
  // model that the programs are missing.
  expect(model.requests.find(({ toolNames }) => toolNames.length > 0)?.lastText).toContain('"not-installed"')
  expect(installers()).not.toEqual([])
  await machine.quit()
  // The installers still wait for the silent registry, so they would live on if quitting did not
  // end them too.
  await expect.poll(installers).toEqual([])

  requests = 0
  isRefusing = true
  // The preparing setting is left out this time, so the count has to stay at 0 until the button is
  // pressed.
  machine.environment = { KORVANE_NPM_REGISTRY }
  page = await machine.open()
  await openPartner(page)
  await say(page, '还在吗')
  await answered(page, '好的。')
  const row = await feishuRow(page)
  expect(requests).toBe(0)
  await row.getByRole('button', { name: '去授权' }).click()
  await page.getByText('飞书连接程序安装失败，请检查网络后重试（E503）').first().waitFor()
  expect(await (await feishuRow(page)).getByRole('button', { name: '去授权' }).isEnabled()).toBe(true)
})

it('signs in to Feishu once for two partners', async () => {
  const machine = await createMachine()
  const vendors = new VendorStandIns(join(machine.folder, 'packages'), join(machine.folder, 'home'))
  vendors.set({ feishuConfigured: true })
  const [programs, opened] = [join(machine.folder, 'bin'), join(machine.folder, 'opened.txt')]
  mkdirSync(programs)
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 })
  machine.environment = { ...vendors.settings, PATH: programs + delimiter + process.env.PATH }
  const page = await signIn(machine)
  await button(page, '开始任务').waitFor()
  machine.cloud.switches.addPartners(PHONE, 1)
  await page.reload()
  await button(page, '开始任务').nth(1).waitFor()
  const list = page.url()

  const codes: string[] = []
  // The place in the list selects the partner: place 0 has to authorize, while place 1 finds the
  // sign-in done and only enables it.
  for (const [place, action] of ['去授权', '启用'].entries()) {
    await page.goto(list)
    await openPartner(page, place)
    codes.push(openPartnerCode(page))
    await (await feishuRow(page)).getByRole('button', { name: action }).click()
    await page.getByText('飞书已连接').last().waitFor()
  }
  // One line in the opener's notes means that the second partner did not send the user to the
  // sign-in page again.
  expect(readFileSync(opened, 'utf8')).toBe('https://accounts.feishu.cn/device?code=one-time\n')
  expect(vendors.commands.filter(command => command.includes('auth login'))).toHaveLength(1)
  const api = apiOf<AiApi>(page, 'aiApi')
  const states = () => Promise.all(codes.map(async code => (await api.listConnectors(code))[1]?.status))
  await expect.poll(states).toEqual(['connected', 'connected'])

  await say(page, '运行命令：command -v lark-cli')
  await answered(page, 'node_modules/.bin/lark-cli')
  // The page still shows the second partner, so only its state falls back to ready and the first
  // stays connected.
  await (await feishuRow(page)).getByRole('switch').click()
  await expect.poll(states).toEqual(['connected', 'ready'])
})
