// The states of the flow editor.
import type { Page } from 'playwright-core'
import { appInfo } from '../../common/cloud/apps'
import { schemas } from '../../common/ipc/channels/apps'
import { playwright } from '../../common/ipc/channels/system'
import { answer, hold, refuse } from './fake-program'
import { goTo, type State, type Step } from './state'

/** The one that came last lies on top. */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()

/**
 * Gives two equivalent paths: for `/h2` they are `/h2` and `/div/h2`. The state
 * `flow-panel-fields` presses a button whose label counts them, so another path here means another
 * label there.
 */
const field = (name: string, relativeXPath: string, value: string) => ({
  name,
  relative: true,
  relativeXPath,
  allXPaths: [relativeXPath, `/div${relativeXPath}`],
  exampleValues: [{ num: 0, value }],
})
const FIELDS = [field('名称', '/h2', '青禾茉莉花茶'), field('价格', '/p[2]', '¥38.00')]

/** Option, title, parameters and children. */
const STEPS: [option: number, title: string, parameters: object, children?: number[]][] = [
  [0, 'root', {}, [1, 2, 3, 4]],
  [1, '打开商店', { links: 'https://shop.example.com/a\nhttps://shop.example.com/b' }],
  [4, '输入关键词', { value: '茶', xpath: '//input[@id="q"]' }],
  [6, '按价格排序', { optionMode: 3, optionValue: '价格从低到高', xpath: '//select' }],
  [8, '循环采集数据', { loopType: 1, xpath: '//article', allXPaths: ['//article', '/html/body/main/article'] }, [5, 6]],
  [3, '提取数据', { useLoop: true, params: FIELDS }],
  [9, '判断条件', {}, [7, 8]],
  [10, '有货', { class: 3, value: '有货' }, [9, 10]],
  [10, '其他情况', { class: 0 }, [11]],
  [7, '移动到商品', { useLoop: true }],
  [2, '点击“加入购物车”按钮，再等页面上的数量变化', { useLoop: true, xpath: '/button' }],
  [5, '记下缺货', { codeMode: 5, code: 'self.missing = self.outputParameters["名称"]' }],
]
/**
 * Maps an option to the node's `type`; options not listed are 0. So the loop, option 8, gets type
 * 1, and the extraction, option 3, gets 0.
 */
const STRUCTURES: Record<number, number> = { 0: -1, 8: 1, 9: 2, 10: 3 }
/**
 * Children are positions in STEPS: the loop at 4 lists 5 and 6, and the condition at 6 lists 7 and
 * 8. Inserting a row in the middle shifts these numbers as well as PANELS and the slots passed to
 * `card`, so append new rows or renumber all three.
 */
const graph = STEPS.map(([option, title, parameters, sequence = []]) => {
  return { option, type: STRUCTURES[option] ?? 0, title, parameters, sequence }
})

/**
 * The name doubles as the id. The default is text whatever the type is, so a list is written as
 * JSON and a boolean as `'true'`.
 */
const declared = (name: string, dataType: string, defaultValue: string) => ({
  id: name,
  name,
  dataType,
  defaultValue,
  varType: 'input',
})
const globalParams = [declared('城市', 'list', '["上海","杭州"]'), declared('只看有货', 'boolean', 'true')]

const APP = {
  name: '门店价格巡检',
  version: '1.0.3',
  description: '采集每件商品的名称和价格。',
  introduction: '### 怎么用\n\n填入网址，直接运行。',
  schemaPath: 'https://cloud.example.com/flow.t',
}

/**
 * The SVG has to be escaped because a colour such as `#3f63c7` contains `#`, which would otherwise
 * start the fragment of the URL and cut the picture short.
 */
const tile = (colour: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><rect width="1" height="1" fill="${colour}"/></svg>`)}`

/**
 * Builds a state from one shared flow. `open` holds the steps that come after loading, and `app`
 * can be swapped for a refusal to show the failed page. The designer port is held open, and
 * starting the browser reports that Chrome is missing, which `flow-chrome-missing` relies on.
 */
const editor = (open?: Step, app = answer(appInfo, APP)): State => ({
  program: {
    answers: [
      app,
      answer(schemas['get-content'], { success: true, content: JSON.stringify({ graph, globalParams }) }),
      hold(playwright.getDesignerPort),
      answer(playwright.runBrowser, { status: 'error', message: '未检测到本机 Google Chrome' }),
    ],
    installation: { appIconUrls: ['#3f63c7', '#27272a', '#7c3aed', '#16a34a'].map(tile) },
  },
  async open(page) {
    await goTo('/taskFlowChart?appCode=prices')(page)
    await page.getByRole('combobox', { name: '工作目录:' }).waitFor()
    // The click waits until the load message appears and presses its button, so the state's own
    // steps start only after the flow has loaded.
    await page.getByRole('listitem').filter({ hasText: '任务加载' }).getByRole('button').click()
    await open?.(page)
  },
})

/**
 * Finds a step by its title in STEPS. A slot beyond the end gives no name, and the locator would
 * then match any group.
 */
const card = (page: Page, slot: number) => page.getByRole('group', { name: STEPS[slot]?.[1] })
/**
 * Names of panel states and the slot of the card to open: `loop: 4` becomes `flow-panel-loop`. The
 * extraction at slot 5 is absent because `flow-panel-fields` opens it with further steps.
 */
const PANELS = { page: 1, input: 2, option: 3, loop: 4, condition: 6, branch: 7, move: 9, click: 10, code: 11 }

/**
 * Opens the variables drawer first, since the named button is looked for inside it. The label `编辑
 * 城市` depends on the name declared in `globalParams`.
 */
const inDrawer =
  (name: string): Step =>
  async page => {
    await button(page, '变量')
    await button(page, name)
  }

export const FLOW_EDITOR_STATES: Record<string, State> = {
  'flow-chart': editor(),
  'flow-failed': editor(undefined, refuse(appInfo, '没有找到这个应用，它可能已被删除。')),
  'flow-menu': editor(page => card(page, 2).click({ button: 'right' })),
  'flow-insert': editor(page => button(page, '插入流程节点')),
  ...Object.fromEntries(
    Object.entries(PANELS).map(([name, slot]) => [
      `flow-panel-${name}`,
      editor(page => card(page, slot).press('Enter')),
    ]),
  ),
  'flow-panel-fields': editor(async page => {
    await card(page, 5).click()
    await button(page, '修改')
    await button(page, '其他等价 XPath（共 2 条）')
  }),
  'flow-chrome-missing': editor(async page => {
    // A working directory is chosen before the step is started by a double click. The option
    // locator is strict, so the list must offer exactly one entry. The picture waits for the
    // dialog that follows.
    await page.getByRole('combobox', { name: '工作目录:' }).click()
    await page.getByRole('option').click()
    await card(page, 1).dblclick()
    await page.getByRole('dialog').waitFor()
  }),
  'flow-variables': editor(page => button(page, '变量')),
  'flow-variable': editor(inDrawer('编辑 城市')),
  'flow-input-settings': editor(inDrawer('输入参数设置')),
  'flow-save': editor(page => button(page, '保存')),
  'flow-save-icon': editor(async page => {
    await button(page, '保存')
    await button(page, '选择应用图标')
  }),
}
