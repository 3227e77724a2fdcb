/*
 * One long journey works with a partner from two sides, the chat of its robot and the APIs of the
 * desktop page, and checks that both fit together. A sender is admitted by a code; then come
 * permissions, questions, overlapping messages, faulty lines and a second partner, and after the
 * sign-out a search for secrets in the files. The steps build on each other through the admission,
 * the session and the practice file, so their order matters.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { AiApi, WorkspaceSessionApi } from '../common/ipc/window'
import { LocalDingTalk } from '../platform/dingtalk/testing/local-dingtalk'
import { build } from '../scripts/build.mjs'
import { apiOf } from './bridge'
import { button, closeBy, openList, openPartner, openPartnerCode, PHONE, signIn } from './chat'
import { CONVERSATION_GONE } from './page-errors'
import { Machine } from './program'

it('lets an admitted person work with a partner through its robot', async () => {
  // `Machine` runs the program from `dist`, so the journey needs a fresh build first.
  await build()
  const dingTalk = await LocalDingTalk.start()
  onTestFinished(() => dingTalk.close())
  const machine = await Machine.create()
  // The variables are read when the program starts, so they must be set before `signIn`.
  machine.environment = { KORVANE_DINGTALK_URL: dingTalk.url }
  const page = await signIn(machine)
  await openPartner(page)
  const code = openPartnerCode(page)
  const partners = apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi')
  const sessions = apiOf<AiApi>(page, 'aiApi')
  const chats = async () => (await sessions.getSessions()).filter(({ source }) => source === 'dingtalk')
  const robot = dingTalk.addRobot()
  const { clientId, clientSecret } = robot
  // `config` is spread last and can replace the credentials. With only a `clientId`, another
  // robot's id is paired with this robot's secret, as the part about the second partner needs it.
  const save = (wkpCode: string, config: object) =>
    partners.upsertChannelConfig(wkpCode, {
      channelType: 'dingtalk',
      enabled: true,
      config: { clientId, clientSecret, ...config },
    })
  /** Says the texts at once, and gives so many replies. */
  const exchange = async (count: number, ...texts: string[]) => {
    // Only replies from here on count, and the number must fit exactly. They are joined by line
    // breaks, which is why the patterns over two replies carry the `s` flag.
    const before = robot.replies.length
    for (const text of texts) robot.say('小王', text)
    await expect.poll(() => robot.replies.slice(before)).toHaveLength(count)
    return robot.replies.slice(before).join('\n')
  }

  // The door.
  expect(await partners.getChannelState(code, 'dingtalk')).toEqual({ status: 'disconnected' })
  await save(code, {})
  const admission = /\d{6}/.exec(await exchange(1, '在吗'))?.[0] ?? ''
  expect(await chats()).toEqual([])
  // With a 0 appended, the code has seven digits and cannot match by chance. The failed attempt
  // must leave the true code usable for the next line.
  await expect(partners.admitSender(code, 'dingtalk', `${admission}0`)).rejects.toThrow('授权码无效或已过期')
  expect(await partners.admitSender(code, 'dingtalk', admission)).toEqual({ senderId: '小王', senderName: '小王' })
  await expect.poll(() => partners.getChannelState(code, 'dingtalk')).toEqual({ status: 'connected' })
  expect(await exchange(1, '在吗')).toContain('练习模型')
  await (await openList(page)).getByText('钉钉', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  const sessionId = (await chats())[0]?.id ?? ''

  // Permissions and questions.
  const file = join(machine.folder, 'home/korvane-practice.txt')
  expect(await exchange(1, '运行一条命令')).toContain('touch ~/korvane-practice.txt')
  // Two replies: the decision is confirmed first, and what the partner makes of it follows.
  expect(await exchange(2, 'B')).toMatch(/^已拒绝本次.*没有成功/s)
  expect(existsSync(file)).toBe(false)
  await exchange(1, '运行一条命令')
  const [asked] = await sessions.getPendingPermissions(sessionId)
  await sessions.respondToPermission(sessionId, asked?.requestId ?? '', true, false)
  await expect.poll(() => robot.replies.at(-1)).toContain('完成了')
  // The desktop has already settled the request, so "B" is an ordinary message again and no longer
  // a refusal.
  expect(await exchange(1, 'B')).toContain('我收到了：“B”')
  // Removed, so that the file can only be there later if the command has run again.
  rmSync(file)
  await exchange(1, '运行一条命令')
  expect(await exchange(2, 'C')).toMatch(/^已批准，并在本会话内记住.*完成了/s)
  expect(existsSync(file)).toBe(true)
  // The "C" is remembered in this session, so the command runs without another request.
  expect(await exchange(1, '运行一条命令')).toContain('完成了')
  expect(await exchange(1, '问我一个问题')).toContain('B. 详细的')
  // An answer that fits no option brings the question again and leaves it open, and the next line
  // then answers it in lower case.
  expect(await exchange(1, '随便')).toMatch(/^没有识别到有效答案。.*B\. 详细的/s)
  expect(await exchange(2, 'b')).toMatch(/^已收到，继续处理。.*您选了“详细的”/s)

  // Two messages at once, and one into an answer that is under way.
  expect(await exchange(2, '甲', '乙')).toMatch(/“甲”.*“乙”/s)
  // Eighty characters come before the last two, at a slow pace. That leaves time to say something
  // in between, and a reply with the ending shows that the long answer was not cut off.
  machine.cloud.switches.playModel('说久一点', [{ text: `${'很久'.repeat(40)}以前`, pace: 100 }])
  const earlier = robot.replies.length
  robot.say('小王', '说久一点')
  const lastMessage = async () => (await sessions.getSession(sessionId))?.messages.at(-1)?.content
  // The short interval catches the answer soon after its beginning, while it is still being
  // written.
  await expect.poll(lastMessage, { interval: 20 }).toContain('很久')
  robot.say('小王', '丙')
  await expect
    .poll(() => robot.replies.slice(earlier))
    .toEqual(['以前', '“丙”'].map(text => expect.stringContaining(text)))

  // A new session knows nothing of the "C": it left no rule.
  machine.allowErrors(CONVERSATION_GONE)
  await sessions.deleteSession(sessionId)
  expect(await exchange(1, '运行一条命令')).toContain('需要远程审批')
  // The request for permission is still open here; stopping it on the desktop must be told in the
  // chat.
  await sessions.cancelProcessing((await chats())[0]?.id ?? '')
  await expect.poll(() => robot.replies.at(-1)).toBe('已在桌面端停止。')

  // A bad line.
  robot.sendRaw('{')
  robot.sendCallback('no JSON')
  robot.dropSocket()
  await expect.poll(() => robot.isConnected).toBe(true)
  // One reply is expected although the message comes twice. The second exchange would also notice
  // a late double of the first.
  robot.sendsTwice = true
  expect(await exchange(1, '丁')).toContain('“丁”')
  expect(await exchange(1, '戊')).toContain('“戊”')

  // Another partner's wrong secret harms nobody.
  machine.cloud.switches.addPartners(PHONE, 1)
  await page.goBack()
  await page.reload()
  await page.getByText('钉钉', { exact: true }).waitFor()
  const codes = (await partners.list()).map(({ wkpCode }) => wkpCode)
  const otherCode = codes.find(other => other !== code) ?? ''
  // The id of a new robot with the secret of the first one.
  await save(otherCode, { clientId: dingTalk.addRobot().clientId })
  await expect
    .poll(() => partners.getChannelState(otherCode, 'dingtalk'))
    .toEqual({ status: 'error', error: expect.stringContaining('Client Secret') })
  // An empty list takes the admission back: the robot stays connected, but the same sender is
  // asked for a code again.
  await save(code, { allowedSenders: [] })
  await expect.poll(() => partners.getChannelState(code, 'dingtalk')).toEqual({ status: 'connected' })
  expect(await exchange(1, '还在吗')).toContain('授权码')

  await page.getByRole('button', { name: '账号与设置' }).click()
  await page.getByRole('menuitem', { name: '退出登录' }).click()
  await closeBy(page, () => button(page, '退出').click())
  await expect.poll(() => robot.isConnected).toBe(false)
  await machine.quit()
  // Searched after the program has ended, when it writes no more. Files are compared as bytes, so
  // binary ones count too, and paths with `chromium` are left out.
  const telling = readdirSync(machine.userData, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.parentPath.includes('chromium'))
    .map(entry => join(entry.parentPath, entry.name))
    .filter(path => [clientSecret, 'sendBySession', 'ticket='].some(secret => readFileSync(path).includes(secret)))
  expect(telling).toEqual([])
})
