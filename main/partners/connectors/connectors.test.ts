/*
 * Drives the connector service through installation, sign-in, skill switching and the context
 * given before a turn, and checks the parsers of vendor output on their own. Each service test
 * opens its own service in a temporary folder, steers the vendors' programs with `vendors.set`,
 * and then reads what was recorded: commands run, pages opened, packages installed and skills
 * enabled. The folder is removed when the test finishes.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { VendorState } from '../../../platform/connectors/testing/vendor-stand-ins'
import { runCliProcess } from './cli-process'
import { extractUrls, isTrustedAuthorizationUrl, parseLastJsonObject } from './connector-output'
import { openConnectors } from './testing'

function open(...options: Parameters<typeof openConnectors>) {
  const connectors = openConnectors(...options)
  onTestFinished(connectors.remove)
  return connectors
}

/**
 * The JSON list sits between two leading lines and one closing line of the context block, so those
 * three are cut off before parsing.
 */
const entriesOf = (block: string) => JSON.parse(block.split('\n').slice(2, -1).join('\n'))

it('installs, signs in, brings the skills and switches them', async () => {
  const { folder, service, vendors, skills, opened, installed } = open()
  vendors.set({ splitsUrl: true, textAroundJson: true })
  // A folder without a SKILL.md isn't an installed skill. This one also isn't empty, so the
  // installation has to clear it before the whole skill can move in.
  mkdirSync(join(folder, '.agents/skills/lark-doc/left-over'), { recursive: true })
  expect(entriesOf(await service.getRuntimeContext('W1'))).toMatchObject(Array(2).fill({ status: 'not-installed' }))
  await expect(service.setEnabled('W1', 'feishu', true)).rejects.toThrow('请先完成飞书授权')
  // Neither reading the context nor the refused switch has run a vendor's program.
  expect(vendors.commands).toEqual([])

  // The DingTalk package has no version, so it waits for the user.
  await service.prepareInBackground()
  expect([installed, opened]).toEqual([['@larksuite/cli@1.0.78'], []])
  expect(readFileSync(join(folder, '.agents/skills/lark-doc/references/search.md'), 'utf8')).toBe('# 搜索\n')

  // Two authorisations of one connector at the same time share one run: the list below holds
  // Feishu's two pages once, not twice.
  const views = await Promise.all(['feishu', 'feishu'].map(id => service.authorize('W1', id)))
  views.push(await service.authorize('W1', 'dingtalk'))
  expect(views).toMatchObject(Array(3).fill({ status: 'connected' }))
  expect(opened).toEqual([
    'https://open.feishu.cn/page/cli?code=one-time',
    'https://accounts.feishu.cn/device?code=one-time',
    'https://login.dingtalk.com/oauth2/auth?code=one-time',
  ])
  expect(skills.enabled).toEqual(['own', 'lark-calendar', 'lark-doc', 'dws'])
  expect(await service.setEnabled('W1', 'feishu', false)).toMatchObject({ status: 'ready', skillInstalled: true })
  // Switching Feishu off takes out both of its skills and leaves the user's own and DingTalk's.
  expect(skills.enabled).toEqual(['own', 'dws'])
  vendors.set({ dingtalkSignedIn: false })
  const [dingtalk] = entriesOf(await service.getRuntimeContext('W1'))
  // Losing the sign-in doesn't switch the connector off: it stays enabled and asks for
  // authorisation.
  expect(dingtalk).toMatchObject({ status: 'needs-auth', enabled: true, authentication: 'needs_auth' })
})

// The first host merely ends in the letters of the vendor's domain, and the second address isn't
// https, so neither may open. In the second case the vendor's own message is shown with words in
// place of its address.
it.each<[VendorState, string]>([
  [{ loginUrl: 'https://evildingtalk.com/?code=1' }, '没有获取到授权页面，请重试；若仍未打开，请查看运行日志'],
  [{ loginUrl: 'http://login.dingtalk.com/?code=1', refusesLogin: true }, '请在浏览器中打开 授权页面'],
  [{ crashesAt: 'auth login' }, '钉钉授权未完成'],
  [{ crashesAt: 'skill setup' }, '钉钉能力说明安装失败'],
])('opens no page for %j, and says why without an address', async (state, error) => {
  const { service, vendors, opened } = open()
  vendors.set(state)
  expect(await service.authorize('W1', 'dingtalk')).toMatchObject({ status: 'failed', installed: true, error })
  expect(opened).toEqual([])
})

it('fails when the browser cannot be opened', async () => {
  const { service } = open({ openExternal: () => Promise.reject(new Error('没有浏览器')) })
  expect(await service.authorize('W1', 'dingtalk')).toMatchObject({ error: '没有浏览器' })
})

it('writes no skill at all when one has a path that leads out', async () => {
  const { folder, service, vendors } = open()
  // The path begins with the right skill name and then climbs out. Everything exported so far lies
  // in the staging folder, which is removed on failure, so just the empty `skills` folder remains.
  vendors.set({ extraSkillPath: 'lark-doc/../../escaped.md' })
  expect(await service.authorize('W1', 'feishu')).toMatchObject({ error: 'lark-doc能力目录包含无效路径' })
  expect(readdirSync(join(folder, '.agents'), { recursive: true })).toEqual(['skills'])
})

it('lets turns go on past a hanging program, whose child ends too, and past unreadable skills', async () => {
  const { folder, service, vendors, skills } = open({
    // Only the status check gets the shorter limit; installation and sign-in keep the service's
    // own.
    runProcess: (command, args, options) =>
      runCliProcess(command, args, args.includes('status') ? { ...options, timeoutMs: 8_000 } : options),
  })
  await service.authorize('W1', 'feishu')
  vendors.set({ hangsAt: 'auth status' })
  const before = vendors.commands.length
  for (let turn = 0; turn < 3; turn++) {
    const [, feishu] = entriesOf(await service.getRuntimeContext('W1'))
    expect(feishu).toMatchObject({ status: 'failed', authenticated: null, authentication: 'unknown' })
  }
  // Three turns led to one status command: a failed check is remembered, so a hanging program
  // holds up one turn and not each of them.
  expect(vendors.commands.slice(before)).toEqual(['lark-cli auth status --json --verify'])
  // Ended processes may take a moment to leave the process list, hence the polling.
  await expect.poll(() => processesIn(folder), { timeout: 15_000 }).toEqual([])

  skills.enabled = ['own']
  const [, unused] = entriesOf(await service.getRuntimeContext('W1'))
  expect(unused).toMatchObject({ status: 'unknown', enabled: false, authentication: 'unknown' })
  // With none of Feishu's skills enabled its program isn't asked at all, so the count hasn't
  // grown.
  expect(vendors.commands).toHaveLength(before + 1)

  vendors.set({ hangsAt: '' })
  // The getter throws on reading. The context then becomes empty instead of failing the turn.
  Object.defineProperty(skills, 'all', { get: () => expect.fail('unreadable') })
  expect(await service.getRuntimeContext('W1')).toBe('')
})

/**
 * Looks through Linux's /proc for command lines that mention the test's folder. An entry whose
 * command line can't be read, such as a process that has just ended, counts as no match.
 */
const processesIn = (folder: string) =>
  readdirSync('/proc').filter(id => {
    try {
      return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(folder)
    } catch {
      return false
    }
  })

// Closing brackets and full stops aren't part of an address, and a complete verification address
// displaces the plain one. In the last case the vendor's domain stands in the user part, in a
// longer host name and in the path, none of which makes it the host.
it.each([
  [
    '打开 (https://a.feishu.cn/x?y=1) 或 https://dingtalk.com/b。',
    ['https://a.feishu.cn/x?y=1', 'https://dingtalk.com/b'],
  ],
  [
    '{"verification_uri":"https://feishu.cn/a","verification_uri_complete":"https://feishu.cn/b"}',
    ['https://feishu.cn/b'],
  ],
  ['https://feishu.cn@evil.com/ https://feishu.cn.evil.com/ https://evil.com/.feishu.cn https://.', []],
])('finds the vendors’ pages in %s', (line, pages) => {
  expect(extractUrls(line).filter(isTrustedAuthorizationUrl)).toEqual(pages)
})

// The last whole object wins, so `{"a":2}` is taken although broken braces surround it. A list
// isn't an answer.
it.each([
  ['{notice}\n{"a":1}\r\n{"a":2}\r\nbye {}}', { a: 2 }],
  ['[1]', undefined],
])('finds the answer in %j', (text, answer) => {
  expect(parseLastJsonObject(text)).toEqual(answer)
})
