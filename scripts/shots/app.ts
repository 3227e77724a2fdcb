// The states of sign-in, frame and personal page.

import type { AppStatus } from '../../common/apps/run-log'
import type { RunQueueItem } from '../../common/apps/run-queue'
import { currentUser } from '../../common/cloud/account'
import { auth } from '../../common/ipc/channels/auth'
import { pushes } from '../../common/ipc/channels/pushes'
import { browserEnvironment } from '../../common/ipc/channels/system'
import { answer, hold, push, refuse } from './fake-program'
import { button, goTo, type State, type Step, steps } from './state'

/**
 * A step of its own because signing out must open this menu first.
 */
const openAccount: Step = page => page.getByRole('button', { name: '账号与设置' }).click()
const signedOut = { answers: [answer(auth.getProfile, null)] }
/**
 * Spread into the states behind the sign-in. They count as ready once the main navigation is
 * there, and `open` runs on top of that.
 */
const frame: State = { ready: page => page.getByRole('navigation', { name: '主导航' }).waitFor() }

/**
 * Takes the event first and gives back a step, so an event can be prepared once and used in
 * several states. The pair travels through one pipe, told apart by `eventName`.
 */
const event =
  (eventName: string, eventArgs: unknown): Step =>
  page =>
    push(page, pushes.eventPipe, { eventName, eventArgs })
/**
 * Three moments of one update. States combine them in their natural order: found, then half or
 * done. The numbers of `half` fit together: 62 of 100 is about 62.4 percent.
 */
const update = {
  found: event('app-update-available', { version: '1.1.0' }),
  half: event('app-update-download-progress', { percent: 62.4, transferred: 62, total: 100, bytesPerSecond: 1 }),
  done: event('app-update-downloaded', { version: '1.1.0' }),
}
const person = (section: string) => goTo(`/person?active=${section}`)

/**
 * The id joins both codes, so "w1" and "a" give "w1-a", and equal app codes of two partners stay
 * apart.
 */
const run = (
  wkpCode: string,
  appCode: string,
  appName: string,
  status: RunQueueItem['status'],
  triggerType: RunQueueItem['triggerType'],
) => ({
  id: `${wkpCode}-${appCode}`,
  wkpCode,
  appCode,
  appName,
  status,
  triggerType,
})
/**
 * Without a line the event has no `extends` at all; with one, it carries a log entry along with
 * the status. The codes must be those of a run in the queue for the two to belong together.
 */
const status =
  (wkpCode: string, appCode: string, status: AppStatus, line?: string): Step =>
  page =>
    push(page, pushes.socketEvent, {
      event: 'app_status',
      data: {
        status,
        appCode,
        appName: '',
        wkpCode,
        ...(line && { extends: { type: 'log', content: { data: line } } }),
      },
    })
/**
 * Fills the queues of two partners first, then reports a status for the running app of each, "a"
 * of w1 and "d" of w2. The log states build on this and find their buttons by the app names given
 * here.
 */
const runs = steps(
  page =>
    push(page, pushes.runQueueUpdated, {
      wkpCode: 'w1',
      queue: [
        run('w1', 'a', '门店价格巡检', 'running', 'manual'),
        run('w1', 'b', '客户回访记录汇总', 'waiting', 'agent'),
        run('w1', 'c', '华东大区第三季度重点客户回访与合同续签进度跟踪', 'waiting', 'scheduled'),
      ],
    }),
  page =>
    push(page, pushes.runQueueUpdated, {
      wkpCode: 'w2',
      queue: [run('w2', 'd', '供应商对账单下载', 'running', 'scheduled')],
    }),
  status('w1', 'a', 1),
  status('w2', 'd', 5),
)
/**
 * The log state sends 24 entries and picks them by `index % LINES.length`, so with four texts each
 * comes six times. The third has line breaks of its own.
 */
const LINES = [
  '打开商品列表页',
  '已读取 48 件商品',
  '比较上次价格：3 件有变化\n- 蓝牙耳机 299 → 279\n- 台灯 129 → 119\n- 键盘 459 → 489',
  '写入结果表格',
]

/**
 * Each key names a state. `program` sets what the program answers, `ready` tells when the page can
 * be used, and `open` leads from there to the picture.
 */
export const APP_STATES: Record<string, State> = {
  login: { program: signedOut },
  'login-errors': { program: signedOut, open: button('登录') },
  'login-code': {
    program: signedOut,
    open: async page => {
      await page.getByRole('tab', { name: '手机验证码登录' }).click()
      await page.getByRole('textbox', { name: '手机号' }).fill('13800138000')
      await button('获取验证码')(page)
      // The countdown on the button shows that the request for a code was answered; without this
      // wait the picture could still show the old button.
      await page.getByText('s重试').waitFor()
    },
  },
  'login-register': { program: signedOut, open: button('立即注册') },
  'login-register-errors': { program: signedOut, open: steps(button('立即注册'), button('注册')) },
  'login-frameless': { program: { ...signedOut, installation: { framelessWindow: true } } },
  'gate-checking': {
    program: { answers: [hold(currentUser)] },
    // The main navigation isn't what this state shows, so it waits for the logo instead of using
    // `frame`.
    ready: page => page.getByAltText('Korvane').waitFor(),
  },
  'gate-unavailable': {
    program: { answers: [refuse(currentUser, '')] },
    // The retry button appears only after the refusal has reached the page, which makes it the
    // sign to wait for.
    ready: page => page.getByRole('button', { name: '重试' }).waitFor(),
  },
  frame: { ...frame },
  'frame-folded': { ...frame, open: button('收起侧栏') },
  'frame-account': { ...frame, open: openAccount },
  'frame-sign-out': {
    ...frame,
    open: async page => {
      // The entry for signing out is in the account menu, so that has to be open before the click.
      await openAccount(page)
      await page.getByRole('menuitem', { name: '退出登录' }).click()
    },
  },
  'frame-contact': { ...frame, open: page => page.getByRole('button', { name: '联系我们' }).hover() },
  'frame-expired': { ...frame, open: page => push(page, pushes.authExpired) },
  'frame-close': { ...frame, program: { installation: { framelessWindow: true } }, open: button('关闭窗口') },
  'frame-downloading': { ...frame, open: steps(update.found, update.half, button('新版本')) },
  'frame-downloaded': { ...frame, open: update.done },
  'frame-install': { ...frame, open: steps(update.found, update.done, button('新版本')) },
  'frame-chrome': { address: '/#/test?only=frame', open: button('缺少 Chrome') },
  'runs-bar': { ...frame, open: runs },
  'runs-log': {
    ...frame,
    open: steps(
      runs,
      button('查看 门店价格巡检 的运行日志'),
      ...Array.from({ length: 24 }, (_, index) => status('w1', 'a', 1, LINES[index % LINES.length])),
    ),
  },
  'runs-log-empty': { ...frame, open: steps(runs, button('查看 供应商对账单下载 的运行日志')) },
  'person-profile': { ...frame, open: person('profile') },
  'person-workspace': { ...frame, open: person('workspace') },
  'person-settings': { ...frame, open: person('settings') },
  'person-no-chrome': {
    ...frame,
    program: { answers: [answer(browserEnvironment.get, { installed: false, executablePath: null, version: null })] },
    open: person('settings'),
  },
  'person-about': { ...frame, open: person('about') },
}
