// The named states of the pages, for `npm run shots` and `npm run dev`.
import { ANNOTATION_STATES } from './annotations.mjs'
import { APP_STATES } from './app.mjs'
import { CHAT_STATES } from './chat.mjs'
import { installFakeProgram } from './fake-program.mjs'
import { FLOW_EDITOR_STATES } from './flow-editor.mjs'
import { MARKET_STATES } from './market.mjs'
import { PARTNER_STATES } from './partners.mjs'
import { SETTINGS_STATES } from './settings.mjs'

/**
 * The exact name keeps '删除' from also matching '会失败的删除'. Playwright refuses to click when several
 * buttons match, so the name must be unique within the page or locator that is passed in.
 */
const button = name => page => page.getByRole('button', { name, exact: true }).click()
/**
 * The id is both the group's name and the clip: 'actions' gives `#actions`.
 */
const group = id => ({ tall: true, clip: `#${id}` })

// `open` leads to the state; `tall` and `clip` show the whole of something that usually scrolls.
const KIT_STATES = {
  'kit-actions': group('actions'),
  'kit-fields': group('fields'),
  'kit-forms': group('forms'),
  'kit-settings-controls': group('settings-controls'),
  'kit-layers': group('layers'),
  'kit-data': group('data'),
  'kit-pages': group('pages'),
  'kit-composer': group('composer'),
  'kit-rich-blocks': group('rich-blocks'),
  'kit-diagram': {
    open: page => page.getByRole('button', { name: 'Open Mermaid diagram fullscreen' }).first().click(),
  },
  'kit-block-editor': {
    // The click puts the caret into the paragraph, so that the typed slash lands there and opens
    // the command list. Without the last wait the picture could come before the list.
    open: async page => {
      await page.getByText('每天早上九点执行。', { exact: true }).click()
      await page.keyboard.type('/')
      await page.getByRole('listbox', { name: 'Commands' }).waitFor()
    },
  },
  'kit-island': {
    // The second button is looked for after the first click, and the question is typed into the
    // field that these clicks lead to.
    open: async page => {
      await button('先返回，再关闭')(page)
      await button('写备注')(page)
      await page.getByRole('textbox', { name: '追问' }).fill('这个数字是怎么算出来的？')
    },
  },
  'kit-turns': {
    ...group('turn-card'),
    // Picks the conversation of several turns, then skips to its result. The button for accepting
    // the plan shows that the result stands.
    open: async page => {
      await page.getByRole('combobox', { name: '对话记录' }).click()
      await page.getByRole('option', { name: '连续多轮' }).click()
      await button('直接看结果')(page)
      await page.getByRole('button', { name: '接受计划' }).first().waitFor()
    },
  },
  'kit-window': {},
  'kit-menu': { open: button('打开菜单') },
  'kit-row-menu': { open: page => page.getByRole('button', { name: '更多操作' }).last().click() },
  'kit-tooltip': { open: page => page.getByRole('button', { name: '收藏' }).hover() },
  'kit-select': { open: page => page.getByRole('combobox', { name: '模型' }).first().click() },
  'kit-multi-select': { open: page => page.getByRole('combobox', { name: '标签', exact: true }).click() },
  'kit-date': { open: page => page.getByRole('combobox', { name: '开始日期' }).click() },
  'kit-time': { open: page => page.getByRole('combobox', { name: '精确时间' }).click() },
  'kit-code': { open: button('编辑') },
  'kit-dialog': { open: button('打开对话框') },
  'kit-sheet': { open: button('打开侧栏') },
  'kit-confirm': {
    open: async page => {
      // Opens the confirmation. The next click is limited to the alert dialog, so it cannot hit a
      // button of that name on the page behind, and the alert shows that the deletion has failed.
      await button('会失败的删除')(page)
      await button('删除')(page.getByRole('alertdialog'))
      await page.getByRole('alert').filter({ hasText: '请先停止' }).waitFor()
    },
  },
  'kit-toasts': {
    open: async page => {
      // The clicks run one after another, so the toasts are raised in this order.
      for (const kind of ['成功', '失败', '警告', '信息', '进行中']) await button(kind)(page)
      await page.getByText('正在登录…').waitFor()
    },
  },
}

// The kit needs no program behind it.
export const STATES = {
  ...Object.fromEntries(Object.entries(KIT_STATES).map(([name, state]) => [name, { ...state, address: '/#/test' }])),
  ...ANNOTATION_STATES,
  ...APP_STATES,
  ...CHAT_STATES,
  ...PARTNER_STATES,
  ...SETTINGS_STATES,
  ...MARKET_STATES,
  ...FLOW_EDITOR_STATES,
}

/** Leads a fresh page into a state. */
export async function enterState(page, origin, { open, address = '/', program, ready }) {
  // The fake program has to be in place before `goto`, since the page may call it while loading.
  // Kit states carry the address '/#/test' and so skip it.
  if (address === '/') await installFakeProgram(page, program)
  await page.goto(`${origin}${address}`)
  // A state without its own `ready` counts as loaded when its first heading is visible.
  await (ready ? ready(page) : page.getByRole('heading').first().waitFor())
  // Text set in a fallback font has other widths, so lines could still move after this point if
  // the fonts were not awaited.
  await page.evaluate(() => document.fonts.ready)
  await open?.(page)
}
