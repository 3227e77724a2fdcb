// The states of the markets and of the app, schedule and log pages.
import { appList, storeAppList, storeTagList } from '../../common/cloud/apps'
import { templateDownload, templateInfo, templateList, templateVersions } from '../../common/cloud/role-templates'
import { skillList } from '../../common/cloud/skills'
import { runLog, scheduledTask } from '../../common/ipc/channels/apps'
import { digitalHumanTemplate } from '../../common/ipc/channels/digital-human'
import { runnableAgent } from '../../common/ipc/channels/partners'
import { type Answer, answer, refuse } from './fake-program'
import { button, goTo, type State, steps } from './state'

/**
 * Leaves out `success`, because the rows differ: the schedule list adds it beside these fields,
 * while the run log is answered without it.
 */
const pageOf = <T>(data: T[]) => ({ data, totalCount: data.length, hasNextPage: false })
/**
 * Serves the refused download that the states share and the refused list in `market-failed`.
 */
const MAINTENANCE = '服务正在维护，请稍后再试'

const PRICES = '门店价格巡检'
/**
 * `ready` waits for this name, so a list that a state opens must contain it, or the wait ends only
 * if a retry button appears.
 */
const STATEMENTS = '供应商对账单下载'
/**
 * Long enough to test wrapping and clipping. Two states also use it as a button label, so the
 * buttons must carry the full text as their accessible name.
 */
const LONG =
  '华东大区第三季度重点客户回访与合同续签进度跟踪以及逾期应收账款每周催收提醒专用第二版副本的副本最终修订确认稿'
const NAMES = [PRICES, STATEMENTS, 'Weekly report', LONG]
/**
 * Keeps the index apart from the shown fields, so that spreading `about` into a row doesn't bring
 * along an `index` that the row's result type may not know.
 */
const each = NAMES.map((name, index) => ({
  index,
  about: { name, description: `${name}：每天早上核对一遍，把变化整理成表格。` },
}))

/**
 * Counts come out as 0, 731, 1462 and 2193. The dependency names the same app as the first entry
 * of NAMES.
 */
const templates = each.map(({ index, about }) => ({
  ...about,
  id: `t${index}`,
  version: '1.2.0',
  category: '电商',
  tags: ['表格', '日报'],
  downloadCount: index * 731,
  dependencies: { apps: [{ appCode: 'prices', name: PRICES, minVersion: '1.0.0' }] },
}))
/**
 * Rows for the list of own apps, identified by `code`; the store list below builds its own rows
 * with `appCode`. `source` alternates between 0 and 1.
 */
const apps = each.map(({ index, about }) => ({
  ...about,
  code: `a${index}`,
  source: index % 2,
  version: '1.0.0',
  relationWkpList: [],
}))
/**
 * Tasks at positions 1 and 3 are enabled and have a next run; those at 0 and 2 have `null`
 * instead. A name added to NAMES needs a cron text here too, or its index finds none.
 */
const tasks = NAMES.map((taskName, index) => ({
  id: `s${index}`,
  taskName,
  targetType: 'prompt',
  targetName: '提示词',
  wkpCode: 'w1',
  wkpName: '我的数字伙伴',
  cronExpr: ['0 9 * * *', '30 18 * * 5', '0 9 * * 1-5', '*/45 * * * *'][index],
  enabled: index % 2,
  paramsJson: '{"prompt":"汇总昨天的销售情况"}',
  nextRunTime: index % 2 ? '2026-03-06T10:30:00Z' : null,
}))
/**
 * One run for each status from 0 to 5, with names and triggers picked by remainder: status 4 gets
 * the first name and the trigger `agent`. Status 0 has no log path, and status 2 alone carries a
 * warning.
 */
const runs = [0, 1, 2, 3, 4, 5].map(status => ({
  logId: `r${status}`,
  appName: NAMES[status % NAMES.length],
  status,
  triggerType: ['manual', 'agent', 'scheduled'][status % 3],
  path: status ? '/logs/run.log' : '',
  startTime: '2026-03-06T01:00:00Z',
  warnings: status === 2 ? ['第 2 页打不开'] : [],
}))
/**
 * The index doubles into the number of bound apps: 0, 2, 4 and 6. The first agent therefore shows
 * how the page looks without any.
 */
const agents = NAMES.map((name, index) => ({
  slug: `agent-${index}`,
  updatedAt: '',
  manifest: {
    name,
    description: name,
    appBindings: Array.from({ length: index * 2 }, (_, app) => ({ appRef: `x${app}` })),
    inputSchema: {
      type: 'object',
      required: ['task'],
      properties: { task: { type: 'string' }, limit: { type: 'number' } },
    },
  },
}))

/**
 * These come after the answers shared by all states and so replace some of them, such as the empty
 * schedule, app and agent lists. `appList` drops the first app but keeps the one that `ready`
 * waits for.
 */
const ANSWERS = [
  answer(templateList, { data: templates }),
  answer(templateInfo, templates[0]),
  answer(templateVersions, [{ version: '1.2.0' }, { version: '1.1.0' }]),
  refuse(templateDownload, MAINTENANCE),
  answer(storeTagList, ['电商', '推荐', '办公']),
  answer(storeAppList, { data: each.map(({ index, about }) => ({ ...about, appCode: `a${index}` })) }),
  answer(appList, { data: apps.slice(1), totalCount: 3 }),
  answer(skillList, {
    data: each.map(({ index: id, about }) => ({ ...about, id, version: '1.0.0', recommended: id % 3 === 0 })),
  }),
  answer(scheduledTask.list, { success: true, ...pageOf(tasks) }),
  answer(runLog.list, pageOf(runs)),
  answer(digitalHumanTemplate.getBuilderSnapshot, { assets: { skills: [{ slug: 'weekly-report' }] } }),
  answer(runnableAgent.listAgents, agents),
]

/** A page by its address, and then a press on each of the named buttons. */
const at = (path: string, buttons: string[] = [], answers: Answer[] = []): State => ({
  program: { answers: [...ANSWERS, ...answers] },
  // Ready means that the list or its failure is on screen. `or` accepts either, and `first` is
  // needed because the name can appear several times and a strict locator would then fail.
  ready: async page => {
    await goTo(path)(page)
    await page
      .getByText(STATEMENTS)
      .or(page.getByRole('button', { name: '重试' }))
      .first()
      .waitFor()
  },
  open: steps(...buttons.map(button)),
})

/**
 * A state's extra answers are appended after ANSWERS, so the refusal in `market-failed` replaces
 * the filled template list, and the wait ends on the retry button. Buttons are pressed in the
 * order given: hiring presses `召唤` before `开始召唤`.
 */
export const MARKET_STATES: Record<string, State> = {
  'market-partners': at('/discover/partners'),
  'market-role': at('/discover/partners', [PRICES]),
  'market-hire': at('/discover/partners', ['召唤', '开始召唤']),
  'market-failed': at('/discover/partners', [], [refuse(templateList, MAINTENANCE)]),
  'market-apps': at('/discover/apps'),
  'market-skills': at('/discover/skills'),
  'market-my-apps': at('/appManage'),
  'market-schedules': at('/scheduledTask'),
  'market-schedule-editor': at('/scheduledTask', [LONG]),
  'market-run-log': at('/runLog'),
  'market-agents': at('/ai-agents'),
  'market-agent-run': at('/ai-agents', [`运行 ${LONG}`]),
}
