// The states of the markets and of the app, schedule and log pages that `npm run shots` makes pictures of.
const success = result => ({ code: 'success', msg: '', result })
/**
 * A single full page: the total is the number of rows given and there is no next page.
 */
const pageOf = data => ({ success: true, data, totalCount: data.length, hasNextPage: false })
/**
 * A reply that arrives but carries a code other than `success`. This differs from a `null` reply,
 * which aborts the request.
 */
const refused = { code: 'busy', msg: '服务正在维护，请稍后再试' }

/**
 * Positions matter: `ready` waits for the second name, and the states for the schedule editor and
 * the agent run press the fourth, which is long enough to test wrapping and clipping.
 */
const NAMES = [
  '门店价格巡检',
  '供应商对账单下载',
  'Weekly report',
  '华东大区第三季度重点客户回访与合同续签进度跟踪以及逾期应收账款每周催收提醒专用第二版副本的副本最终修订确认稿',
]
/**
 * Makes one row per name. The fields from `describe` are spread last, so they would win over
 * `name` and `description`.
 */
const each = describe =>
  NAMES.map((name, index) => ({
    name,
    description: `${name}：每天早上核对一遍，把变化整理成表格。`,
    ...describe(index, name),
  }))

/**
 * The index varies the download count, giving 0, 731, 1462 and 2193, so both zero and four digits
 * are shown.
 */
const templates = each(index => ({
  id: `t${index}`,
  version: '1.2.0',
  category: '电商',
  tags: ['表格', '日报'],
  downloadCount: index * 731,
  dependencies: { apps: [{ appCode: 'prices', name: NAMES[0], minVersion: '1.0.0' }] },
}))
const apps = each(index => ({
  appCode: `a${index}`,
  code: `a${index}`,
  source: index % 2,
  version: '1.0.0',
  relationWkpList: [],
}))
/**
 * Enabled alternates 0, 1, 0, 1, and only the enabled tasks have a next run. The four cron texts
 * are picked by index, so a fifth name would need a fifth text.
 */
const tasks = each((index, taskName) => ({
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
 * One run for each status from 0 to 5. Names wrap around, so status 4 shows the first name again,
 * and the trigger repeats after three. Only status 0 has no log path.
 */
const runs = [0, 1, 2, 3, 4, 5].map(status => ({
  logId: `r${status}`,
  appName: NAMES[status % NAMES.length],
  status,
  triggerType: ['manual', 'agent', 'scheduled'][status % 3],
  path: status ? '/logs/run.log' : '',
  startTime: '2026-03-06T01:00:00Z',
}))
/**
 * The agents have 0, 2, 4 and 6 bound apps, which shows both an empty and a longer list. Of the
 * two inputs only `task` is required.
 */
const agents = each((index, name) => ({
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
 * `/app/list` leaves out the first app but must keep the second, whose name `ready` waits for on
 * the page of own apps.
 */
const REPLIES = {
  '/dh/store/list': success({ data: templates }),
  '/dh/store/info': success(templates[0]),
  '/dh/store/versions': success([{ version: '1.2.0' }, { version: '1.1.0' }]),
  '/dh/store/download': refused,
  '/app/store/tag/list': success(['电商', '推荐', '办公']),
  '/app/store/list': success({ data: apps }),
  '/app/list': success({ data: apps.slice(1), totalCount: 3 }),
  '/api/skill-market/skills': success(each(id => ({ id, version: '1.0.0', recommended: id % 3 === 0 }))),
}

/** Runs in the page. */
function installAgents(list) {
  // `list` has been serialised on its way into the page. `onChanged` returns an empty function, so
  // a caller can unsubscribe although no change is ever announced.
  window.runnableAgentApi = { listAgents: async () => list, onChanged: () => () => {} }
  window.workspaceSessionApi = { get: async () => ({}), findSessionWorkspace: async () => null }
}

/** A page by its address, and then a press on each of the named buttons. */
const at = (path, buttons = [], replies = {}) => ({
  program: {
    replies: { ...REPLIES, ...replies },
    answers: {
      'scheduled-task:list': pageOf(tasks),
      'runlog-operation': pageOf(runs),
      'digital-human-template:builder-snapshot': { assets: { skills: [{ slug: 'weekly-report' }] } },
    },
    inPage: [installAgents, agents],
  },
  // The heading shows that the start page is up; only then is the hash changed, which moves within
  // the page without reloading it. Either the second name or the retry button ends the wait, so
  // the refused list is also recognised. `first` is needed because a strict locator fails on
  // several matches.
  ready: async page => {
    await page.getByRole('heading', { name: '数字伙伴', exact: true }).waitFor()
    await page.evaluate(`location.hash = '${path}'`)
    await page
      .getByText(NAMES[1])
      .or(page.getByRole('button', { name: '重试' }))
      .first()
      .waitFor()
  },
  // Presses run one after another, as a later button may exist only once an earlier one has opened
  // its dialog. Where rows repeat a label, such as `召唤`, the first is taken.
  open: async page => {
    for (const name of buttons) await page.getByRole('button', { name, exact: true }).first().click()
  },
})

/**
 * Each entry differs only in address, presses and replies. `market-failed` overrides the template
 * list with a refusal, so its wait ends on the retry button.
 */
export const MARKET_STATES = {
  'market-partners': at('/discover/partners'),
  'market-role': at('/discover/partners', [NAMES[0]]),
  'market-hire': at('/discover/partners', ['召唤', '开始召唤']),
  'market-failed': at('/discover/partners', [], { '/dh/store/list': refused }),
  'market-apps': at('/discover/apps'),
  'market-skills': at('/discover/skills'),
  'market-my-apps': at('/appManage'),
  'market-schedules': at('/scheduledTask'),
  'market-schedule-editor': at('/scheduledTask', [NAMES[3]]),
  'market-run-log': at('/runLog'),
  'market-agents': at('/ai-agents'),
  'market-agent-run': at('/ai-agents', [`运行 ${NAMES[3]}`]),
}
