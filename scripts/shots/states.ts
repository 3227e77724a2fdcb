// The named states of the pages, for `npm run shots` and `npm run dev`.
import type { Page } from 'playwright-core'
import { ANNOTATION_STATES } from './annotations'
import { APP_STATES } from './app'
import { CHAT_STATES } from './chat'
import { installFakeProgram } from './fake-program'
import { FLOW_EDITOR_STATES } from './flow-editor'
import { MARKET_STATES } from './market'
import { PARTNER_STATES } from './partners'
import { SETTINGS_STATES } from './settings'
import { button, type State, type Step } from './state'

/** One group of the workbench. */
const kit = (group: string, open?: Step): State => ({ address: `/#/test?only=${group}`, open })
/**
 * Adds the full view to `kit`. For 'actions' the address is `/#/test?only=actions` and the clip is
 * `#actions`, so the group's name must also be the id of its element.
 */
const whole = (group: string, open?: Step): State => ({ ...kit(group, open), tall: true, clip: `#${group}` })

/**
 * The group in the address must hold the controls that the step uses: 'kit-menu' finds its button
 * in 'actions', 'kit-date' its field in 'forms'. 'kit-window' names no group and shows the
 * workbench without a filter.
 */
const KIT_STATES: Record<string, State> = {
  'kit-actions': whole('actions'),
  'kit-fields': whole('fields'),
  'kit-forms': whole('forms'),
  'kit-settings-controls': whole('settings-controls'),
  'kit-layers': whole('layers'),
  'kit-data': whole('data'),
  'kit-pages': whole('pages'),
  'kit-composer': whole('composer'),
  'kit-rich-blocks': whole('rich-blocks'),
  'kit-diagram': kit('rich-blocks', page =>
    page.getByRole('button', { name: 'Open Mermaid diagram fullscreen' }).first().click(),
  ),
  'kit-block-editor': kit('block-editor', async page => {
    // The caret must stand in this paragraph before the slash is typed, because the keyboard goes
    // to whatever has the focus.
    await page.getByText('每天早上九点执行。', { exact: true }).click()
    await page.keyboard.type('/')
    await page.getByRole('listbox', { name: 'Commands' }).waitFor()
  }),
  'kit-island': kit('islands', async page => {
    // Each step needs what the one before has opened; the question goes into the field reached by
    // '写备注'.
    await button('先返回，再关闭')(page)
    await button('写备注')(page)
    await page.getByRole('textbox', { name: '追问' }).fill('这个数字是怎么算出来的？')
  }),
  'kit-turns': whole('turn-card', async page => {
    // The option is in the page once the box is open, so the two clicks cannot change places.
    await page.getByRole('combobox', { name: '对话记录' }).click()
    await page.getByRole('option', { name: '连续多轮' }).click()
    await button('直接看结果')(page)
    // Waits for the finished result, not just for the click that asks for it.
    await page.getByRole('button', { name: '接受计划' }).first().waitFor()
  }),
  'kit-window': { address: '/#/test' },
  'kit-menu': kit('actions', button('打开菜单')),
  'kit-row-menu': kit('data', page => page.getByRole('button', { name: '更多操作' }).last().click()),
  'kit-tooltip': kit('actions', page => page.getByRole('button', { name: '收藏' }).hover()),
  'kit-select': kit('fields', page => page.getByRole('combobox', { name: '模型' }).first().click()),
  'kit-multi-select': kit('forms', page => page.getByRole('combobox', { name: '标签', exact: true }).click()),
  'kit-date': kit('forms', page => page.getByRole('combobox', { name: '开始日期' }).click()),
  'kit-time': kit('forms', page => page.getByRole('combobox', { name: '精确时间' }).click()),
  'kit-code': kit('forms', button('编辑')),
  'kit-dialog': kit('layers', button('打开对话框')),
  'kit-sheet': kit('layers', button('打开侧栏')),
  'kit-confirm': kit('layers', async page => {
    // This deletion is the one that fails. The second click looks inside the alert dialog alone,
    // and the picture waits for the message that asks to stop something first.
    await button('会失败的删除')(page)
    await button('删除')(page.getByRole('alertdialog'))
    await page.getByRole('alert').filter({ hasText: '请先停止' }).waitFor()
  }),
  'kit-toasts': kit('layers', async page => {
    // Toasts come to lie over the buttons.
    for (const name of ['成功', '失败', '警告', '信息', '进行中'])
      await page.getByRole('button', { name, exact: true }).press('Enter')
    // This text is the sign that the toasts have been drawn, since pressing the keys does not wait
    // for them.
    await page.getByText('正在登录…').waitFor()
  }),
}

/**
 * A later spread replaces an earlier state of the same name without a warning, so names must
 * differ across the groups. The prefixes, such as 'kit-' and 'settings-', keep them apart.
 */
export const STATES: Record<string, State> = {
  ...KIT_STATES,
  ...ANNOTATION_STATES,
  ...APP_STATES,
  ...CHAT_STATES,
  ...PARTNER_STATES,
  ...SETTINGS_STATES,
  ...MARKET_STATES,
  ...FLOW_EDITOR_STATES,
}

/** Leads a fresh page into a state, and tells what the page has asked in vain. */
export async function enterState(page: Page, origin: string, { open, address = '/', program, ready }: State) {
  // Installed before `goto`, so that calls made during loading are met too. Workbench addresses
  // get an empty set, which makes their result an empty list.
  const unanswered = address === '/' ? await installFakeProgram(page, origin, program) : new Set<string>()
  await page.goto(`${origin}${address}`)
  // `ready` replaces the wait for a heading; the two are not combined.
  await (ready ? ready(page) : page.getByRole('heading').first().waitFor())
  // The `then` drops the font set, so `evaluate` has nothing to carry back from the page.
  await page.evaluate('document.fonts.ready.then(() => {})')
  await open?.(page)
  // Copied after `open`, so the list also holds what was asked on the way into the state.
  return [...unanswered]
}
