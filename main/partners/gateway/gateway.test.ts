/*
 * Runs the gateway against a local DingTalk server and a partner database, with scripted sessions.
 * A test speaks as a chat user through `write`, `robot.say` or `robot.ask`, plays the session's
 * side with `tell`, and reads what reached the chat from `robot.replies`, which grows over the
 * whole test. `beforeEach` builds all of it anew, so session ids begin at `s1` each time, and
 * `tell` speaks for `s1` unless an event names another session. Messages and replies arrive
 * asynchronously, hence the polling.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pushes } from '../../../common/ipc/channels/pushes'
import type { PermissionRequest, UserInputRequest } from '../../../common/sessions/session-requests'
import type { Session } from '../../../common/sessions/session-types'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { LocalDingTalk, type LocalRobot } from '../../../platform/dingtalk/testing/local-dingtalk'
import { createSessionEventBridge } from '../../desktop/session-event-bridge'
import { openPartners } from '../testing'
import { GatewayService } from './gateway-service'
import type { GatewaySessions } from './gateway-session-bridge'

let partners: Awaited<ReturnType<typeof openPartners>>
let dingTalk: LocalDingTalk
let robot: LocalRobot
let gateway: GatewayService
/**
 * Called again after a `gateway.stop()`, it plays a restart of the program: a new service over the
 * same database and the same scripted sessions.
 */
let startGateway: () => Promise<void>
let openPermissions: PermissionRequest[]
let openQuestions: UserInputRequest | null
let sessions: ReturnType<typeof scriptedSessions>

/** Its turns are played by the test, through `tell`. */
function scriptedSessions() {
  // Ids follow the order of creation, so `s1` after a restart means the old session was found, and
  // `s3` that a third one was made.
  let count = 0
  return {
    createSession: vi.fn(async () => ({ id: `s${++count}` }) as Session),
    // A path for any id, so the bridge never takes a stored session for a deleted one.
    getSessionPath: () => '/session',
    sendMessage: vi.fn(async (_id: string, _text: string) => {}),
    cancelProcessing: vi.fn(async () => {}),
    getPendingPermissions: () => openPermissions,
    respondToPermission: vi.fn(() => openPermissions.shift() !== undefined),
    getPendingUserInputRequest: () => openQuestions,
    respondToUserInput: vi.fn(() => {
      openQuestions = null
      return true
    }),
  } satisfies GatewaySessions
}

/**
 * The events go out in one go, without a wait between them, so a `complete` and an `auth_request`
 * fall into the same tick.
 */
function tell(...events: object[]) {
  const sink = createSessionEventBridge()
  for (const event of events) sink(pushes.sessionEvent.channel, { to: 'all' }, { sessionId: 's1', ...event })
}

/**
 * Resolves with the session id once the text has reached `sendMessage`. Use a text that differs
 * from the one before, or the poll matches the earlier call at once. Answers to prompts go through
 * `robot.say` or `robot.ask` instead, since they never get to `sendMessage`.
 */
async function write(sender: string, text: string, group?: string): Promise<string> {
  robot.say(sender, text, group)
  await expect.poll(() => sessions.sendMessage.mock.lastCall?.[1]).toBe(text)
  return sessions.sendMessage.mock.lastCall?.[0] ?? ''
}

const replies = () => expect.poll(() => robot.replies)

beforeEach(async () => {
  partners = await openPartners()
  installDesktopShell(createInMemoryShell({ userData: partners.folder }))
  dingTalk = await LocalDingTalk.start()
  vi.stubEnv('KORVANE_DINGTALK_URL', dingTalk.url)
  robot = dingTalk.addRobot()
  // `unknown` is on the list, yet the test of the codes expects that sender to get neither a
  // session nor a code.
  const config = {
    clientId: robot.clientId,
    clientSecret: robot.clientSecret,
    allowedSenders: ['ann', 'bob', 'unknown'],
  }
  partners.service.upsertChannelConfig('W1', { channelType: 'dingtalk', enabled: true, config })
  openPermissions = []
  openQuestions = null
  sessions = scriptedSessions()
  const workspace = { id: 'W1', name: 'One', slug: 'one', rootPath: '/one', createdAt: 1 }
  startGateway = async () => {
    const services = { ...partners.service, ensureSessionWorkspace: async () => workspace }
    gateway = new GatewayService(sessions, services, partners.database)
    await gateway.start()
  }
  await startGateway()
})

// The clock comes back first, and the gateway stops before the server closes, so no channel is
// left to reconnect to it.
afterEach(async () => {
  vi.useRealTimers()
  await gateway.stop()
  dingTalk.close()
  partners.remove()
})

const answer = (text: string) => ({ type: 'text_complete', text })
const complete = { type: 'complete' }
/**
 * Opens the next turn on the same pending reply, which would otherwise ignore events after its
 * last word.
 */
const next = { type: 'user_message', status: 'processing' }

// In order: a turn without text gets the stock phrase; the last text that isn't intermediate wins;
// a plan speaks at once, and its `complete` adds nothing; a request to sign in still gets ahead of
// the `complete` before it, which waits a microtask; a failed turn and the queued one after it
// each have their own reply.
it.each([
  [[complete], ['已完成。']],
  [[answer('初稿'), answer('定稿'), { ...answer('稍等'), isIntermediate: true }, complete], ['定稿']],
  [[{ type: 'plan_submitted' }, complete], ['计划已提交，请在 Korvane 桌面端确认。']],
  [[complete, { type: 'auth_request' }], [expect.stringContaining('桌面端完成认证')]],
  [
    [{ type: 'typed_error', error: { message: '超额' } }, next, answer('第二个'), complete],
    ['处理失败：超额', '第二个'],
  ],
])('ends the turn %j with its own words', async (events, expected) => {
  await write('ann', '你好')
  tell(...events)
  await replies().toEqual(expected)
  // A later turn at the desktop is none of the chat's business.
  tell(answer('桌面'), complete)
  await write('ann', '再来')
  tell(answer('好'), complete)
  await replies().toEqual([...expected, '好'])
})

// Joining the replies with line breaks gives back the whole text only if it was split at line
// ends. The 900 lines come to about 12,500 characters.
it('says a long answer in several messages, without losing a line', async () => {
  const lines = Array.from({ length: 900 }, (_, number) => `${number}. 这一行说的是价格`)
  await write('ann', '你好')
  tell(answer(lines.join('\n')), complete)
  await expect.poll(() => robot.replies.join('\n')).toBe(lines.join('\n'))
})

it('closes a long block of code at the end of each message, and opens it again in the next', async () => {
  await write('ann', '写代码')
  tell(answer(`这里：\n\`\`\`ts\n${'let a = 1\n'.repeat(900)}\`\`\`\n好了`), complete)
  await replies().toHaveLength(3)
  // The class without backticks proves that the middle message is a single block, opened and
  // closed once.
  const isCode = expect.stringMatching(/^```ts\n[^`]*\n```$/)
  expect(robot.replies).toEqual([expect.stringMatching(/```$/), isCode, expect.stringMatching(/^```ts[^`]*```\n好了$/)])
})

it('never lets a reply approve a request that the chat has not seen', async () => {
  await write('ann', '你好')
  openPermissions = ['one', 'two', 'three'].map(id => ({
    requestId: id,
    command: id,
    toolName: 'Bash',
    description: '',
  }))
  // Two events, but one prompt: the next request is shown only when the one before is dealt with.
  tell({ type: 'permission_request' }, { type: 'permission_request' })
  await replies().toEqual([expect.stringContaining('one')])
  // Request `one` is settled elsewhere, so the `A` that follows is meant for something no longer
  // open. It must not count for `two`, which the chat sees only afterwards.
  openPermissions.shift()
  robot.say('ann', 'A')
  await replies().toEqual([expect.anything(), '当前权限请求已失效。', expect.stringContaining('two')])
  expect(sessions.respondToPermission).not.toHaveBeenCalled()
  robot.say('ann', 'A')
  await expect.poll(() => robot.replies.at(-1)).toContain('three')
  expect(sessions.respondToPermission).toHaveBeenCalledExactlyOnceWith('s1', 'two', true, false, { scope: 'session' })
})

it('asks questions one by one, and forgets those that outlive their turn', async () => {
  const questions = ['a', 'b'].map(id => ({ id, question: id, type: 'text' as const, required: true }))
  const ask = async () => {
    openQuestions = { requestId: 'q', sessionId: 's1', questions, createdAt: '', expiresAt: '' }
    tell({ type: 'user_input_request' })
    await expect.poll(() => robot.replies.at(-1)).toContain('1/2.')
  }
  await write('ann', '你好')
  await ask()
  expect(await robot.ask('ann', '甲')).toContain('2/2.')
  expect(await robot.ask('ann', '乙')).toBe('已收到，继续处理。')
  expect(sessions.respondToUserInput.mock.lastCall).toMatchObject([
    's1',
    'q',
    { answers: [{ text: '甲' }, { text: '乙' }] },
  ])
  await ask()
  expect(await robot.ask('ann', '跳过')).toBe('已取消补充信息，继续处理。')
  await ask()
  openQuestions = null
  // The error makes the reply drop its prompts. `next` is needed for the proof: it reopens the
  // turn, so the new message is offered to the prompts again and must pass through them to the
  // session.
  tell({ type: 'error', error: '断了' }, next)
  await write('ann', '新的消息')
})

it('tells who waited for an answer that the program has ended, and goes on in the same session', async () => {
  await write('ann', '你好')
  await gateway.stop()
  await startGateway()
  await replies().toEqual([expect.stringContaining('退出了')])
  expect(await write('ann', '做到哪了')).toBe('s1')
  tell(answer('一半'), complete)
  await replies().toHaveLength(2)
  // The answer has settled the debt, so this restart has nothing to tell and the replies stay at
  // two.
  await gateway.stop()
  await startGateway()
  expect(await write('ann', '好')).toBe('s1')
  expect(robot.replies).toHaveLength(2)
})

it('gives each sender one session until half an hour of silence, and says when there is none', async () => {
  sessions.createSession.mockRejectedValueOnce(new Error('磁盘已满'))
  expect(await robot.ask('ann', '零', 'group')).toBe('处理失败：磁盘已满')
  // Not awaited, so both messages may look for a session together. Had they not been resolved in
  // turn, each could have created its own, and `二` would not land in `s1`.
  robot.say('ann', '一', 'group')
  expect([await write('ann', '二', 'group'), await write('bob', '三', 'group')]).toEqual(['s1', 's2'])
  // The stored conversation of ann while it still waits for an answer; settling writes it back
  // without `owedTo`.
  const owed = () =>
    partners.rows("SELECT value_json FROM app_settings WHERE key LIKE '%:ann' AND value_json LIKE '%owedTo%'")
  const isAnswered = () => expect.poll(owed).toEqual([])
  // Only `Date` is faked, so polls and sockets keep running. The clock then stands still, and each
  // call adds to the time already faked: 40, 69, then 99 minutes.
  const later = (minutes: number) => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 60_000 })
  // Beyond the half hour, but the first messages are still unanswered, which keeps the session.
  later(40)
  expect(await write('ann', '还在吗', 'group')).toBe('s1')
  tell(answer('刚做完'), complete)
  // The half hour counts from the settling, so it has to be stored before the clock moves on.
  await isAnswered()
  later(29)
  expect(await write('ann', '好', 'group')).toBe('s1')
  tell(answer('嗯'), complete)
  await isAnswered()
  // Exactly 30 minutes is no longer below the limit, so a new session begins: `s3`, as `s2` is
  // bob's.
  later(30)
  expect(await write('ann', '四', 'group')).toBe('s3')
})

it('takes a code once, for its own partner, and for ten minutes', async () => {
  const codeOf = async (sender: string) => /\d{6}/.exec(await robot.ask(sender, '在吗'))?.[0] ?? 'none'
  // Gives back a function, since `toThrow` has to make the call itself.
  const admit =
    (code: string, wkpCode = 'W1') =>
    () =>
      gateway.admitSender(wkpCode, 'dingtalk', code)
  expect(await codeOf('unknown')).toBe('none')
  const [first, late] = [await codeOf('eve'), await codeOf('joe')]
  expect(await codeOf('eve')).toBe(first)
  // The wrong partner is refused without using up the code, which still works for `W1` below, even
  // after the channels were replaced.
  expect(admit(first, 'W2')).toThrow('授权码无效或已过期')
  gateway.notifyChannelConfigChanged()
  expect(admit(first)()).toMatchObject({ senderId: 'eve' })
  expect(admit(first)).toThrow()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10 * 60_000 })
  expect(admit(late)).toThrow()
  expect(sessions.createSession).not.toHaveBeenCalled()
})

it('stays silent after a stop, though a retry waited or a connect was under way', async () => {
  await write('ann', '你好')
  dingTalk.outage = 'drops'
  robot.dropSocket()
  await expect.poll(() => dingTalk.openings).toBe(2)
  await gateway.stop()
  expect(sessions.cancelProcessing).toHaveBeenCalledWith('s1')

  // The connect gets no answer now, so `starting` can only resolve because `stop` ends it.
  dingTalk.outage = 'hangs'
  const starting = gateway.start()
  await expect.poll(() => dingTalk.openings).toBe(3)
  await gateway.stop()
  await starting
  dingTalk.outage = undefined
  // That nothing happens shows only once the retry would have been due.
  await pause(2_500)
  // No fourth opening means no retry survived. The empty replies also show that the interrupted
  // `start` told nothing, though ann's message is still owed an answer.
  expect([dingTalk.openings, robot.isConnected, robot.replies]).toEqual([3, false, []])
})

it('connects by itself once the network is back that was missing at a reload', async () => {
  const status = () => expect.poll(() => gateway.getChannelState('W1', 'dingtalk').status)
  dingTalk.outage = 'drops'
  gateway.notifyChannelConfigChanged()
  await status().toBe('error')
  dingTalk.outage = undefined
  await status().toBe('connected')
  expect(await write('ann', '你好')).toBe('s1')
})

it('tells a missing network from a refused secret, and drops the robot of a deleted partner', async () => {
  const state = () => expect.poll(() => gateway.getChannelState('W1', 'dingtalk'))
  robot.refusesSecret = true
  gateway.notifyChannelConfigChanged()
  await state().toEqual({ status: 'error', error: expect.stringContaining('Client Secret') })
  // The secret is still refused, but a dropped connection never gets as far as that answer, so the
  // network is named.
  dingTalk.outage = 'drops'
  gateway.notifyChannelConfigChanged()
  await state().toEqual({ status: 'error', error: expect.stringContaining('网络') })
  // `W1` is missing from the new list, so the channels no longer match the partners and are
  // rebuilt without it.
  await partners.cache.syncWorkspaces([{ wkpCode: 'W2', wkpName: 'Two', ownerDir: 'two' }])
  gateway.notifyPartnersSynced()
  await state().toEqual({ status: 'disconnected' })
})

it('leaves the robots alone of whoever used the computer before', async () => {
  vi.spyOn(partners.cache, 'isOfAnotherAccount').mockReturnValue(true)
  // A running gateway would ignore `start` and keep its channel, so it has to stop first.
  await gateway.stop()
  await gateway.start()
  expect(gateway.getChannelState('W1', 'dingtalk')).toEqual({ status: 'disconnected' })
})
