// The states of the chat page that `npm run shots` makes pictures of.
import { readFileSync } from 'node:fs'
import { push } from './fake-program.mjs'

/**
 * Serves as the name of an agent, an app, a session, a file and more, so a change here alters many
 * pictures at once.
 */
const LONG = '华东大区第三季度重点客户回访与合同续签进度跟踪以及逾期应收账款每周催收提醒的整理结果与后续安排'

/**
 * Returns a step that still waits for its page, so it can be handed over as `open` or called at
 * once with `(page)`. The name must match in full, and the click fails if two buttons have it.
 */
const button = name => page => page.getByRole('button', { name, exact: true }).click()

/**
 * The slug stands both outside and inside the manifest and has to be the same in both.
 */
const agent = (slug, name, description) => ({ slug, manifest: { slug, name, description, version: '0.1.0' } })
const AGENTS = [
  agent('weekly-report', '周报助手', '汇总一周的工作，写成可以直接发出的周报'),
  agent('invoice-check', '发票核对', ''),
  agent('long', LONG, LONG),
  agent('translate', '合同翻译', '中英互译，保留条款编号'),
]
/**
 * The codes come from the position: a0 to a3. Session s3 mentions a1, and the capability states
 * look for a button with the count 4, so adding or moving an app touches both.
 */
const APPS = ['门店价格巡检', '供应商对账单下载', LONG, '客户回访记录'].map((appName, place) => ({
  appCode: `a${place}`,
  appName,
  appIcon: null,
}))

/**
 * Holds an age instead of a time. `installChat` turns it into a time when the page is set up, so
 * pictures made on another day show the same ages.
 */
const session = (id, name, hoursAgo, extra) => ({ id, name, hoursAgo, ...extra })
/**
 * Ages fall on both sides of the four-hour mark set in `installChat`: s1 to s3 are newer, s4 with
 * 5 hours is older. The twelve old tasks lie 40 hours apart, from 60 to 500 hours ago.
 */
const SESSIONS = [
  session('s1', '整理九月客户投诉', 0.02),
  session('s2', '比较本周与上周的门店价格', 0.1, { isProcessing: true }),
  session('s3', '[skill:pdf] [app:a1|name=%E5%AF%B9%E8%B4%A6%E5%8D%95] 核对供应商对账单', 3),
  session('s4', LONG, 5, { source: 'dingtalk' }),
  session('s5', '给新同事写一份入职说明', 30),
  ...Array.from({ length: 12 }, (_, place) => session(`o${place}`, `旧任务 ${place + 1}`, 60 + place * 40)),
]

/**
 * The second message is also the text of the markdown file, taken by its position, so the order
 * matters. Its table adds up: 21, 14 and 12 make 47.
 */
const MESSAGES = [
  { id: 'm1', role: 'user', content: '把九月的客户投诉按原因分类，每类给一条改进建议。' },
  {
    id: 'm2',
    role: 'assistant',
    lane: 'response',
    content:
      '九月共 **47 条**投诉，比八月少 9 条。\n\n| 原因 | 条数 | 建议 |\n|---|--:|---|\n| 发货延迟 | 21 | 缺货商品下架，不再接单 |\n| 包装破损 | 14 | 玻璃制品改用双层气泡袋 |\n| 客服回复慢 | 12 | 午休时段安排一人值班 |\n\n其中“发货延迟”有 15 条来自同一个仓库，建议先和仓库负责人确认原因。',
  },
]

/**
 * Starts 89.5 seconds ago and ends 60 seconds ago, a run of 29.5 seconds. Both times are taken
 * when the module loads. The slug must be one of `AGENTS` for the run to get a name.
 */
const RUN = {
  id: 'r1',
  sessionId: 's1',
  runnableAgentSlug: 'weekly-report',
  status: 'failed',
  input: { task: '写一份第 39 周的周报', outputFormat: 'Markdown' },
  error: '没有找到第 39 周的日志。',
  createdAt: new Date(Date.now() - 89_500).toISOString(),
  updatedAt: new Date(Date.now() - 60_000).toISOString(),
}

/**
 * Reads relative to this module, not to the working folder. The bytes become base64 text so that
 * they can travel to the page, where `readFile` turns them back.
 */
const fixture = path => readFileSync(new URL(path, import.meta.url)).toString('base64')
/**
 * The colours contain "#", which would begin the fragment of a data address and cut the picture
 * off; encoding prevents that.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3"><path fill="#cfe0f5" d="M0 0h4v3H0z"/><path fill="#3f63c7" d="M.6 1.6h.6V3H.6zM1.7.6h.6V3h-.6zM2.8 1.2h.6V3h-.6z"/></svg>')}`
/** By their kind. */
const FILES = {
  markdown: { name: '九月投诉分析.md', text: `# 九月投诉分析\n\n${MESSAGES[1].content}` },
  image: { name: '投诉原因.png', dataUrl: PICTURE },
  pdf: { name: `${LONG}.pdf`, base64: fixture('../../tests/documents/chromium.pdf') },
  html: { name: '门店巡检.html', text: '<h1>门店巡检</h1><p>共 12 家门店</p>' },
  json: { name: '投诉.json', text: '{"total":47,"reasons":["发货延迟","包装破损"]}' },
  code: { name: 'count.py', text: 'def count(rows):\n    return sum(1 for row in rows if row["reason"])\n' },
  text: { name: '回访记录.txt', text: `9 月 3 日\t王女士\n${LONG}` },
  spreadsheet: { name: '投诉明细.xlsx' },
}

/** Answers what the page asks for. Runs in the page. */
function installChat({ agents, apps, sessions, messages, runs, last, sources, files, name = '小店运营', ...more }) {
  // Since this function runs in the page, it can't see the constants of this module. Whatever it
  // needs has to come through its argument, and defaults for rarely given data stand here.
  const { isWaking, connectors = [], skills = [{ slug: 'pdf', name: 'pdf', name_zh: 'PDF 处理' }] } = more
  // One moment for the whole set-up, so sessions, messages and deliveries keep their distances
  // from each other.
  const now = Date.now()
  // Replaces `hoursAgo` by a time in milliseconds: 3 hours become 10,800,000 before now. The age
  // itself doesn't reach the page.
  const known = sessions.map(({ hoursAgo, ...rest }) => ({
    ...rest,
    labels: [],
    permissionMode: 'allow-all',
    lastMessageAt: now - hoursAgo * 3_600_000,
  }))
  // Without `last` nothing is stored, so no conversation is opened again and the welcome view can
  // show.
  if (last) localStorage.setItem('ai-workbench:last-session:w1', last)
  // Sessions with a message after this mark and not in `viewed` can count as new. With the ages
  // above, that concerns those of less than four hours.
  const watermark = new Date(now - 4 * 3_600_000).toISOString()
  localStorage.setItem('ai-workbench:task-viewed:w1', JSON.stringify({ watermark, viewed: {} }))
  const workspace = { id: 'w1', rootPath: '/home/linxiaoyu/Korvane/w1' }
  const nothing = async () => null
  // Adds to the `aiApi` that is already there, while the other interfaces below are set as whole
  // objects.
  Object.assign(window.aiApi, {
    on: window.genericChannelBridge.on,
    // A promise that never settles holds the page in its waking state for as long as the picture
    // needs.
    getConnectionsWithDefault: async () =>
      isWaking
        ? new Promise(() => {})
        : {
            defaultSlug: 'account',
            connections: [{ slug: 'account', models: ['deepseek-v4-flash', 'qwen3-max'] }],
          },
    getWorkspaceSettings: nothing,
    getSessionsPage: async () => ({ items: known }),
    // Each session gets the same messages; only the head differs by id. They lie one second apart,
    // the first 90 seconds ago. An unknown id yields the messages without a head.
    getSession: async id => ({
      ...known.find(session => session.id === id),
      tokenUsage: { inputTokens: 41_000, outputTokens: 900, contextWindow: 128_000 },
      messages: messages.map((message, place) => ({ ...message, timestamp: now - 90_000 + place * 1000 })),
    }),
    getPendingPermissions: async () => [],
    getPendingUserInputRequest: nothing,
    setSessionPermissionMode: nothing,
    getSources: async () => sources,
    listConnectors: async () => connectors,
    // Returns the kinds in place of file paths. The page hands them on to `inspectUploadFile`,
    // which therefore can look them up in `files`.
    openAttachmentDialog: async () => Object.keys(files),
    inspectUploadFile: async kind => {
      // Kinds missing from this table count as text: "markdown" and "json" do, "spreadsheet"
      // becomes "office".
      const type = { image: 'image', pdf: 'pdf', spreadsheet: 'office' }[kind] ?? 'text'
      return { id: kind, type, name: files[kind].name, size: 48_200, thumbnailBase64: files[kind].dataUrl }
    },
  })
  window.workspaceContentApi = {
    watch: nothing,
    unwatch: nothing,
    // Subscribing has to return a function for unsubscribing, here one that does nothing.
    onChanged: () => () => {},
    // The kind serves as the id, which `readFile` gets back to find the content. Each file is a
    // second older than the one before, so newest first is the order of `files`.
    listDeliveries: async () =>
      Object.entries(files).map(([kind, { name }], place) => ({
        artifactId: kind,
        previewKind: kind,
        displayName: name,
        size: 48_200,
        status: 'available',
        publishedAt: new Date(now - place * 1000).toISOString(),
      })),
    readFile: async (_, { artifactId }, mode) => {
      // Takes the base64 text out of the answer, which carries bytes instead. `atob` gives one
      // character per byte, so its character codes are the bytes.
      const { base64 = '', ...file } = files[artifactId]
      return { mode, ...file, bytes: Uint8Array.from(atob(base64), letter => letter.charCodeAt(0)) }
    },
  }
  window.workspaceSessionApi = {
    findSessionWorkspace: async () => workspace,
    ensureSessionWorkspace: async () => workspace,
    getWorkspaceContext: async () => ({ workspace: { wkpCode: 'w1', wkpName: name, apps } }),
    getWorkspacePath: async () => workspace.rootPath,
    getRuntimePolicy: async () => ({ enabledSourceSlugs: [] }),
    getMaterialLibraryState: async () => ({ enabled: false }),
  }
  window.runnableAgentApi = {
    listAgents: async () => agents,
    listRunsBySession: async () => runs,
    // Answers with the first run whatever id is asked for, so a state should give no more than one
    // run when it opens the details.
    getRun: async () => runs[0],
    onChanged: () => () => {},
  }
  window.digitalHumanTemplateApi = {
    getBuilderSnapshot: async () => ({
      assets: { skills, enabledSkillSlugs: skills.map(({ slug }) => slug) },
    }),
  }
  window.digitalHumanRuntimeApi = {}
}

/**
 * Separates what the fake program answers from the data for the page. The data are spread last and
 * replace the defaults, even by undefined: `last: undefined` removes "s1", while leaving `last`
 * out keeps it.
 */
const chat = ({ answers, replies, ...data } = {}, open = async () => {}) => ({
  program: {
    answers: { 'scheduled-task:list': { success: true, data: [] }, ...answers },
    replies,
    inPage: [
      installChat,
      {
        agents: AGENTS,
        apps: APPS,
        sessions: SESSIONS,
        messages: MESSAGES,
        runs: [],
        sources: [],
        files: {},
        last: 's1',
        ...data,
      },
    ],
  },
  ready: async page => {
    // Changing the address makes sense only once the frame is up. After that either the input or
    // the waking text shows that the chat has arrived; a waking chat has no need to show the
    // input.
    await page.getByRole('navigation', { name: '主导航' }).waitFor()
    await page.evaluate(() => {
      location.hash = '#/ai-workspaces/w1/chat'
    })
    await page.getByRole('region', { name: '消息输入' }).or(page.getByText('正在唤醒数字人…')).waitFor()
  },
  open,
})

/**
 * `fields` come last, so they can add `mcp` or replace one of the defaults.
 */
const source = (slug, name, fields) => ({ config: { slug, name, type: 'mcp', enabled: true, ...fields } })
/**
 * Walks from the menu through the connectors to the dialog of the one source. The name is used for
 * the source, its button and the dialog's title, so the three always agree.
 */
const authorize = (name, fields) =>
  chat({ sources: [source('s', name, fields)] }, async page => {
    await button('更多功能')(page)
    await page.getByRole('dialog').getByRole('button', { name: '连接器' }).click()
    await page.getByRole('button', { name }).click()
    await page.getByRole('dialog', { name: `连接 ${name}` }).waitFor()
  })

/**
 * Pushed for session s2, which is the one marked as processing.
 */
const permission = {
  requestId: 'p1',
  toolName: 'Bash',
  command: 'rm -r ~/Downloads/九月',
  description: '删除文件夹',
  type: 'bash',
}

/** With the tabs of these kinds open, the last one in front. */
const previews = (kinds, then = async () => {}) =>
  chat({ files: FILES }, async page => {
    await page.getByRole('tab', { name: '产物' }).click()
    for (const kind of kinds) {
      // An opened preview hides the list, so from the second kind on the way leads back to it
      // first. The list is then unfolded again, since the wanted file may be among those folded
      // away.
      if (kind !== kinds[0]) await button('产物列表')(page)
      await page.getByRole('button', { name: /^展开更多/ }).click()
      await button(`预览 ${FILES[kind].name}`)(page)
    }
    await then(page)
  })

/**
 * The envelope for the replies of the web addresses; the answers on channels have other shapes and
 * don't use it.
 */
const success = result => ({ code: 'success', msg: '', result })
/**
 * Installed skills get the slugs s0 to s8 by position, those of the market s0, s4, s8 up to s32.
 * Three names therefore occur in both lists.
 */
const SKILL_NAMES = [
  '周报写作',
  '会议纪要',
  LONG,
  'table-cleanup',
  '销售复盘',
  '商品文案',
  '合同审阅',
  '发票核对',
  '翻译',
]
const input = (name, value) => ({ id: name, name, value, dataType: 'text', varType: 'input' })
/**
 * The counts on the cards come from here: two connectors and two sources make "连接器 4", and two
 * tasks make "值守任务 2". `1 - place` switches the first task on and the second off.
 */
const CAPABILITIES = {
  skills: SKILL_NAMES.map((name, place) => ({ slug: `s${place}`, name, description: `${name}的做法` })),
  connectors: [
    { id: 'dingtalk', name: '钉钉', description: '查看日程、待办和文档，发送消息', status: 'needs-auth' },
    { id: 'feishu', name: '飞书', description: LONG, enabled: true, authenticated: true, skillInstalled: true },
  ],
  sources: [source('tickets', '工单系统', { mcp: { authType: 'bearer' } }), source('long', LONG)],
  answers: {
    'scheduled-task:list': {
      success: true,
      data: ['每日早间资讯汇总', LONG].map((taskName, place) => ({ id: `t${place}`, taskName, enabled: 1 - place })),
    },
    'scheduled-task:preview-next-runs': { success: true, data: [] },
    'app-schema-operation': { success: true, content: '{"url":"https://shop.example.com"}' },
    'app-run-params-operation': { success: true, paramsJson: null },
    'playwright:run-auth': { status: 'success', message: '浏览器已打开，请完成登录授权' },
  },
  replies: {
    '/api/skill-market/skills': success({
      data: SKILL_NAMES.map((nameCn, id) => ({ id, nameCn, name: `s${id * 4}`, version: '1.0.0' })),
      totalCount: SKILL_NAMES.length,
    }),
    '/app/info': success({ runParams: JSON.stringify({ globalParams: [input('门店', '徐汇店'), input('日期', '')] }) }),
    '/app/list': success({ data: ['网页巡检', LONG].map(name => ({ code: name, name })), totalCount: 2 }),
  },
}

/** With the cards open. The last of the buttons opens a menu or a dialog. */
const capabilities = (...buttons) =>
  chat(CAPABILITIES, async page => {
    // For a menu or dialog only the card of apps is opened first; without buttons, three cards
    // are. The names include the counts, so changing the data means changing them here.
    const cards = buttons.length > 0 ? ['应用 4'] : ['应用 4', '连接器 4', '值守任务 2']
    for (const name of [...cards, ...buttons]) await button(name)(page)
    if (buttons.length > 0) await page.getByRole('dialog').last().waitFor()
  })

export const CHAT_STATES = {
  'chat-capabilities-empty': chat({ apps: [], skills: [] }),
  'chat-capabilities-full': capabilities(),
  'chat-capabilities-add-app': capabilities('添加应用'),
  'chat-capabilities-run': capabilities('运行门店价格巡检'),
  'chat-capabilities-sign-in': capabilities('打开门店价格巡检授权'),
  'chat-capabilities-skills': capabilities('添加技能', '从技能市场添加'),
  'chat-capabilities-catalog': capabilities('添加连接器'),
  'chat-capabilities-task': capabilities('选择定时任务创建方式', '手动创建'),
  'chat-waking': chat({ isWaking: true }),
  'chat-long-name': chat({ name: LONG }),
  'chat-welcome': chat({ last: undefined }),
  'chat-welcome-bare': chat({ last: undefined, agents: [], apps: [] }),
  'chat-welcome-all': chat({ last: undefined }, page => page.getByRole('button', { name: '更多' }).first().click()),
  'chat-conversation': chat(),
  'chat-list': chat({}, button('任务列表')),
  'chat-list-new': chat({}, page => page.getByRole('button', { name: /条新结果$/ }).click()),
  'chat-list-empty': chat({ last: undefined, sessions: [] }, button('任务列表')),
  'chat-run-panel': chat({}, async page => {
    // Comes from s2 while s1 is open, so the run panel has to show a request of another session.
    await push(page, 'session:event', {}, { type: 'permission_request', sessionId: 's2', request: permission })
    await page.getByRole('tab', { name: /^运行/ }).click()
    await page.getByText('等待授权').waitFor()
  }),
  'chat-attachments': chat({ files: FILES, last: undefined }, async page => {
    await button('更多功能')(page)
    await button('添加文件')(page)
    await page.getByRole('list', { name: '待上传文件' }).waitFor()
  }),
  'chat-drop': chat({}, async page => {
    // A DataTransfer can't be copied out of the page, so only a handle to it comes back, and the
    // event is given that handle.
    const dataTransfer = await page.evaluateHandle(() => {
      const held = new DataTransfer()
      held.items.add(new File([], '合同.pdf'))
      return held
    })
    await page.getByRole('region', { name: '对话内容' }).dispatchEvent('dragenter', { dataTransfer })
  }),
  'chat-files': chat({ files: FILES }, page => page.getByRole('tab', { name: '产物' }).click()),
  ...Object.fromEntries(Object.keys(FILES).map(kind => [`chat-preview-${kind}`, previews([kind])])),
  'chat-preview-fullscreen': previews(['pdf', 'image', 'markdown'], button('全屏显示')),
  'chat-sidebar-closed': chat({}, button('右侧栏')),
  'chat-run-details': chat({ runs: [RUN] }, async page => {
    // The name of the button begins with the agent's name and the state of `RUN`; what follows may
    // change with the time, so only the beginning is compared.
    await page.getByRole('button', { name: /^周报助手 失败/ }).click()
    await page.getByRole('dialog').waitFor()
  }),
  'chat-connect-key': authorize('工单系统', { mcp: { authType: 'bearer' } }),
  'chat-connect-browser': authorize('企业邮箱', { mcp: { authType: 'oauth' } }),
}
