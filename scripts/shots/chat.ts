// The states of the chat page.
import { readFileSync } from 'node:fs'
import { appInfo, appList } from '../../common/cloud/apps'
import { skillList } from '../../common/cloud/skills'
import { ai, connectors } from '../../common/ipc/channels/ai'
import { runParams, scheduledTask, schemas } from '../../common/ipc/channels/apps'
import { digitalHumanTemplate } from '../../common/ipc/channels/digital-human'
import { files as filesOfMessages } from '../../common/ipc/channels/files'
import { partnerMaterials, runnableAgent, workspaceSession } from '../../common/ipc/channels/partners'
import { pushes } from '../../common/ipc/channels/pushes'
import { playwright } from '../../common/ipc/channels/system'
import { workspaceContent } from '../../common/ipc/channels/workspace-content'
import { type Answer, answer, answerBy, hold, push } from './fake-program'
import { button, goTo, type State, type Step, seen } from './state'

/**
 * Reaches the partner's name, agents, apps, sessions, skills and files; where a button is looked
 * for by such a name, the constant keeps both sides equal.
 */
const LONG = '华东大区第三季度重点客户回访与合同续签进度跟踪以及逾期应收账款每周催收提醒的整理结果与后续安排'

/**
 * Writes the slug into both places from one argument. `RUN` refers to an agent by this slug.
 */
const agent = (slug: string, name: string, description: string) => ({
  slug,
  manifest: { slug, name, description, version: '0.1.0' },
})
const AGENTS = [
  agent('weekly-report', '周报助手', '汇总一周的工作，写成可以直接发出的周报'),
  agent('invoice-check', '发票核对', ''),
  agent('long', LONG, LONG),
  agent('translate', '合同翻译', '中英互译，保留条款编号'),
]
/**
 * Four apps, matching the "应用 4" that `capabilities` clicks. "门店价格巡检" is also part of two button
 * names there.
 */
const APPS = ['门店价格巡检', '供应商对账单下载', LONG, '客户回访记录'].map((appName, place) => ({
  appCode: `a${place}`,
  appName,
  appIcon: null,
}))

/**
 * `hoursAgo` is for this module only: `answersOf` removes it and computes `lastMessageAt` from it.
 * What is given in `extra` goes to the page as it is.
 */
const session = (id: string, name: string, hoursAgo: number, extra?: { isProcessing?: boolean; source?: string }) => ({
  id,
  name,
  hoursAgo,
  ...extra,
})
/**
 * 0.02 hours are 72 seconds. Against the four-hour mark in `chat`, the first three sessions are
 * recent, and from s4 on they are older, up to 500 hours for the last.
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
 * Is both the assistant's reply and the body of the markdown file, so the conversation and its
 * result say the same.
 */
const ANALYSIS =
  '九月共 **47 条**投诉，比八月少 9 条。\n\n| 原因 | 条数 | 建议 |\n|---|--:|---|\n| 发货延迟 | 21 | 缺货商品下架，不再接单 |\n| 包装破损 | 14 | 玻璃制品改用双层气泡袋 |\n| 客服回复慢 | 12 | 午休时段安排一人值班 |\n\n其中“发货延迟”有 15 条来自同一个仓库，建议先和仓库负责人确认原因。'
const MESSAGES = [
  { id: 'm1', role: 'user', content: '把九月的客户投诉按原因分类，每类给一条改进建议。' },
  { id: 'm2', role: 'assistant', lane: 'response', content: ANALYSIS },
]

/**
 * The dates are fixed on loading the module, 29.5 seconds apart, so the length of the run doesn't
 * change however long the pictures take.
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
 * Percent-encoding keeps the "#" of the colours from being read as the start of a fragment, which
 * would leave a broken picture.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3"><path fill="#cfe0f5" d="M0 0h4v3H0z"/><path fill="#3f63c7" d="M.6 1.6h.6V3H.6zM1.7.6h.6V3h-.6zM2.8 1.2h.6V3h-.6z"/></svg>')}`
/** By their kind. */
const FILES: Record<string, { name: string; text?: string; dataUrl?: string; bytes?: Uint8Array }> = {
  markdown: { name: '九月投诉分析.md', text: `# 九月投诉分析\n\n${ANALYSIS}` },
  image: { name: '投诉原因.png', dataUrl: PICTURE },
  pdf: { name: `${LONG}.pdf`, bytes: readFileSync(new URL('../../tests/documents/chromium.pdf', import.meta.url)) },
  html: { name: '门店巡检.html', text: '<h1>门店巡检</h1><p>共 12 家门店</p>' },
  json: { name: '投诉.json', text: '{"total":47,"reasons":["发货延迟","包装破损"]}' },
  code: { name: 'count.py', text: 'def count(rows):\n    return sum(1 for row in rows if row["reason"])\n' },
  text: { name: '回访记录.txt', text: `9 月 3 日\t王女士\n${LONG}` },
  spreadsheet: { name: '投诉明细.xlsx' },
}

/**
 * What a state changes compared with the usual chat. Fields left out get their default in
 * `answersOf`, apart from `last`, which `chat` reads itself.
 */
interface Shown {
  /** The partner's name. */
  name?: string
  agents?: typeof AGENTS
  apps?: typeof APPS
  /**
   * An empty list stays empty and shows a partner without conversations; only a missing one falls
   * back to `SESSIONS`.
   */
  sessions?: typeof SESSIONS
  runs?: (typeof RUN)[]
  /**
   * Decides which files are listed. Their content is looked up in `FILES` by key, so the keys have
   * to exist there as well.
   */
  files?: typeof FILES
  /** The conversation that was open last. */
  last?: string
  /**
   * Put after the default answers, with which they may share a channel, as `withSkills([])` and
   * the connectors of `CAPABILITIES` do.
   */
  answers?: Answer[]
}

const HOUR = 3_600_000
/**
 * Counts back from the moment of the call: `ago(4 * HOUR)` is four hours before now, as ISO text.
 */
const ago = (milliseconds: number) => new Date(Date.now() - milliseconds).toISOString()

/**
 * Turns the description of a state into one answer per channel that the chat asks. Fixed values go
 * through `answer`; where the reply depends on the request, `answerBy` gets a function of its
 * argument.
 */
function answersOf({
  name = '小店运营',
  agents = AGENTS,
  apps = APPS,
  runs = [],
  files = {},
  ...more
}: Shown): Answer[] {
  // A session of 3 hours gets a `lastMessageAt` 10,800,000 milliseconds back, measured when the
  // state is built.
  const known = (more.sessions ?? SESSIONS).map(({ hoursAgo, ...session }) => ({
    ...session,
    labels: [],
    permissionMode: 'allow-all',
    lastMessageAt: Date.now() - hoursAgo * HOUR,
  }))
  // An unknown kind gets a file that has the kind as its name and no content, so the lookups below
  // needn't handle undefined.
  const fileOf = (kind = '') => FILES[kind] ?? { name: kind }
  return [
    answer(ai.getConnectionsWithDefault, {
      defaultSlug: 'account',
      connections: [{ slug: 'account', models: ['deepseek-v4-flash', 'qwen3-max'] }],
    }),
    answer(ai.getWorkspaceSettings, null),
    answer(ai.getSessionsPage, { items: known }),
    answerBy(ai.getSession, id => ({
      ...known.find(session => session.id === id),
      tokenUsage: { inputTokens: 41_000, outputTokens: 900, contextWindow: 128_000 },
      messages: MESSAGES.map((message, place) => ({ ...message, timestamp: Date.now() - 90_000 + place * 1000 })),
    })),
    answer(ai.setActiveSession, undefined),
    answer(ai.setSessionPermissionMode, undefined),
    answer(ai.getPendingPermissions, []),
    answer(ai.getPendingUserInputRequest, null),
    answer(connectors.listConnectors, []),
    answer(filesOfMessages.openAttachmentDialog, Object.keys(files)),
    answerBy(filesOfMessages.inspectUploadFile, kind => {
      // Only the kinds that aren't text are named: "pdf" stays "pdf", "spreadsheet" becomes
      // "office", and "code" falls through to "text".
      const type = { image: 'image', pdf: 'pdf', spreadsheet: 'office' }[kind] ?? 'text'
      // `kind` is one of the keys that the attachment dialog returned in place of paths. `dataUrl`
      // exists only for the image, so the others come without a thumbnail.
      const { name, dataUrl } = fileOf(kind)
      return { id: kind, type, name, size: 48_200, thumbnailBase64: dataUrl }
    }),
    answer(workspaceContent.watch, undefined),
    answer(workspaceContent.unwatch, undefined),
    answer(
      workspaceContent.listDeliveries,
      Object.entries(files).map(([kind, { name }], place) => ({
        artifactId: kind,
        previewKind: kind,
        displayName: name,
        size: 48_200,
        status: 'available',
        publishedAt: ago(place * 1000),
      })),
    ),
    answerBy(workspaceContent.readFile, ({ reference, mode }) => {
      // A reference needn't have an `artifactId`, hence the check. The name is left out of the
      // reply, which holds the mode and whichever of text, picture address or bytes the file has.
      const { name: _, ...content } = fileOf('artifactId' in reference ? reference.artifactId : undefined)
      return { mode, ...content }
    }),
    answer(workspaceSession.getWorkspaceContext, { workspace: { wkpCode: 'w1', wkpName: name, apps } }),
    answer(workspaceSession.getWorkspacePath, '/home/linxiaoyu/Korvane/w1'),
    answer(workspaceSession.getRuntimePolicy, { enabledSourceSlugs: [] }),
    answer(partnerMaterials.getMaterialLibraryState, { enabled: false }),
    answer(runnableAgent.listAgents, agents),
    answer(runnableAgent.listRunsBySession, runs),
    answer(runnableAgent.getRun, RUN),
    withSkills([{ slug: 'pdf', name: 'pdf', name_zh: 'PDF 处理' }]),
    ...(more.answers ?? []),
  ]
}

/**
 * Marks each given skill as enabled. It must stay above `CAPABILITIES` and `CHAT_STATES`, which
 * call it, directly or through `chat`, while the module loads; `answersOf` may stand before it
 * because it runs only later.
 */
const withSkills = (skills: { slug: string; name: string; name_zh?: string; description?: string }[]) =>
  answer(digitalHumanTemplate.getBuilderSnapshot, {
    assets: { skills, enabledSkillSlugs: skills.map(({ slug }) => slug) },
  })

/**
 * Calls `answersOf` at once, so most times date from loading the module. `'last' in shown` tells a
 * missing field from one set to undefined: `chat()` opens s1, `chat({ last: undefined })` opens no
 * conversation.
 */
const chat = (shown: Shown = {}, open?: Step): State => ({
  program: {
    answers: answersOf(shown),
    kept: {
      'ai-workbench:last-session:w1': 'last' in shown ? (shown.last ?? '') : 's1',
      'ai-workbench:task-viewed:w1': JSON.stringify({ watermark: ago(4 * HOUR), viewed: {} }),
    },
  },
  ready: async page => {
    // The chat of a partner that the page doesn't know yet leads back to the list.
    await seen('我的数字伙伴')(page)
    await goTo('/ai-workspaces/w1/chat')(page)
    // Waits for either of two signs, since a chat that is still waking shows the text instead of
    // the input.
    await page.getByRole('region', { name: '消息输入' }).or(page.getByText('正在唤醒数字人…')).waitFor()
  },
  open,
})

/**
 * The extra fields land inside `config` next to the defaults and win over them where the names are
 * the same.
 */
const source = (slug: string, name: string, fields?: object) => ({
  config: { slug, name, type: 'mcp', enabled: true, ...fields },
})
/**
 * Replaces the sources by a single one, then goes by the connector dialog to its own. Its
 * `authType` is what differs between the two states, "bearer" for a key and "oauth" for the
 * browser.
 */
const authorize = (name: string, fields: object) =>
  chat({ answers: [answer(ai.getSources, [source('s', name, fields)])] }, async page => {
    await button('更多功能')(page)
    await page.getByRole('dialog').getByRole('button', { name: '连接器' }).click()
    await page.getByRole('button', { name }).click()
    await page.getByRole('dialog', { name: `连接 ${name}` }).waitFor()
  })

/**
 * Sent with `sessionId` s2, the session in progress, by the state of the run panel.
 */
const permission = {
  requestId: 'p1',
  toolName: 'Bash',
  command: 'rm -r ~/Downloads/九月',
  description: '删除文件夹',
  type: 'bash',
}

/** With the tabs of these kinds open, the last one in front. */
const previews = (kinds: string[], then?: Step) =>
  chat({ files: FILES }, async page => {
    await page.getByRole('tab', { name: '产物' }).click()
    for (const kind of kinds) {
      // The first kind starts on the list already. Later ones have to return to it, because the
      // preview opened before stands in front.
      if (kind !== kinds[0]) await button('产物列表')(page)
      // Unfolds the list before each file, as one further down may be folded away. Without this
      // the click on its preview would wait in vain.
      await page.getByRole('button', { name: /^展开更多/ }).click()
      await button(`预览 ${FILES[kind]?.name}`)(page)
    }
    // `then` may be missing; the state ends with the last preview in front.
    await then?.(page)
  })

/**
 * Nine names, used twice: as installed skills with the slugs s0 to s8 and as offers of the market
 * with s0, s4 and so on to s32. So s0, s4 and s8 are in both.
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
/**
 * The name doubles as the id, so two inputs of one app need different names.
 */
const input = (name: string, value: string) => ({ id: name, name, value, dataType: 'text', varType: 'input' })
/**
 * Answers for the cards and the dialogs behind them. Two connectors plus two sources are counted
 * as 4, and the tasks as 2, in the button names of `capabilities`. In the tasks `enabled` is a
 * number: 1 for the first, 0 for the second.
 */
const CAPABILITIES = [
  withSkills(SKILL_NAMES.map((name, place) => ({ slug: `s${place}`, name, description: `${name}的做法` }))),
  answer(connectors.listConnectors, [
    { id: 'dingtalk', name: '钉钉', description: '查看日程、待办和文档，发送消息', status: 'needs-auth' },
    { id: 'feishu', name: '飞书', description: LONG, enabled: true, authenticated: true, skillInstalled: true },
  ]),
  answer(ai.getSources, [source('tickets', '工单系统', { mcp: { authType: 'bearer' } }), source('long', LONG)]),
  answer(scheduledTask.list, {
    success: true,
    data: ['每日早间资讯汇总', LONG].map((taskName, place) => ({ id: `t${place}`, taskName, enabled: 1 - place })),
  }),
  answer(scheduledTask.previewNextRuns, { success: true, data: [] }),
  answer(schemas['get-content'], { success: true, content: '{"url":"https://shop.example.com"}' }),
  answer(runParams.get, { success: true, paramsJson: null }),
  answer(playwright.runAuth, { status: 'success', message: '浏览器已打开，请完成登录授权' }),
  answer(skillList, {
    data: SKILL_NAMES.map((nameCn, id) => ({ id, nameCn, name: `s${id * 4}`, version: '1.0.0' })),
    totalCount: SKILL_NAMES.length,
  }),
  answer(appInfo, { runParams: JSON.stringify({ globalParams: [input('门店', '徐汇店'), input('日期', '')] }) }),
  answer(appList, { data: ['网页巡检', LONG].map(name => ({ code: name, name })), totalCount: 2 }),
]

/** With the cards open. The last of the buttons opens a menu or a dialog. */
const capabilities = (...buttons: string[]) =>
  chat({ answers: CAPABILITIES }, async page => {
    // Opens three cards for the full view but only that of the apps before other buttons. After
    // those it waits for the last dialog, the one on top when the market opens from another layer.
    const cards = buttons.length > 0 ? ['应用 4'] : ['应用 4', '连接器 4', '值守任务 2']
    for (const name of [...cards, ...buttons]) await button(name)(page)
    if (buttons.length > 0) await page.getByRole('dialog').last().waitFor()
  })

export const CHAT_STATES: Record<string, State> = {
  'chat-capabilities-empty': chat({ apps: [], answers: [withSkills([])] }),
  'chat-capabilities-full': capabilities(),
  'chat-capabilities-add-app': capabilities('添加应用'),
  'chat-capabilities-run': capabilities('运行门店价格巡检'),
  'chat-capabilities-sign-in': capabilities('打开门店价格巡检授权'),
  'chat-capabilities-skills': capabilities('添加技能', '从技能市场添加'),
  'chat-capabilities-catalog': capabilities('添加连接器'),
  'chat-capabilities-task': capabilities('选择定时任务创建方式', '手动创建'),
  'chat-waking': chat({ answers: [hold(ai.getConnectionsWithDefault)] }),
  'chat-long-name': chat({ name: LONG }),
  'chat-welcome': chat({ last: undefined }),
  'chat-welcome-bare': chat({ last: undefined, agents: [], apps: [] }),
  'chat-welcome-all': chat({ last: undefined }, page => page.getByRole('button', { name: '更多' }).first().click()),
  'chat-conversation': chat(),
  'chat-list': chat({}, button('任务列表')),
  'chat-list-new': chat({}, page => page.getByRole('button', { name: /条新结果$/ }).click()),
  'chat-list-empty': chat({ last: undefined, sessions: [] }, button('任务列表')),
  'chat-run-panel': chat({}, async page => {
    // The channel takes two arguments, the first of them empty here. The conversation on screen is
    // s1, so the request belongs to one in the background.
    await push(page, pushes.sessionEvent, {}, { type: 'permission_request', sessionId: 's2', request: permission })
    await page.getByRole('tab', { name: /^运行/ }).click()
    // The tab can open before the pushed request is drawn, so the text is awaited as well.
    await page.getByText('等待授权').waitFor()
  }),
  'chat-attachments': chat({ files: FILES, last: undefined }, async page => {
    await button('更多功能')(page)
    await button('添加文件')(page)
    await page.getByRole('list', { name: '待上传文件' }).waitFor()
  }),
  'chat-drop': chat({}, async page => {
    // Given as text, the expression is evaluated in the page, where DataTransfer exists. The comma
    // makes it return the object after the file was added, and the handle lets the event use it
    // there.
    const dataTransfer = await page.evaluateHandle(
      `(held => (held.items.add(new File([], '合同.pdf')), held))(new DataTransfer())`,
    )
    await page.getByRole('region', { name: '对话内容' }).dispatchEvent('dragenter', { dataTransfer })
  }),
  'chat-files': chat({ files: FILES }, page => page.getByRole('tab', { name: '产物' }).click()),
  ...Object.fromEntries(Object.keys(FILES).map(kind => [`chat-preview-${kind}`, previews([kind])])),
  'chat-preview-fullscreen': previews(['pdf', 'image', 'markdown'], button('全屏显示')),
  'chat-sidebar-closed': chat({}, button('右侧栏')),
  'chat-run-details': chat({ runs: [RUN] }, async page => {
    // Found by how its name begins: the agent that belongs to the slug of `RUN`, then the word for
    // its failed status. Changing either of them means changing this pattern.
    await page.getByRole('button', { name: /^周报助手 失败/ }).click()
    await page.getByRole('dialog').waitFor()
  }),
  'chat-connect-key': authorize('工单系统', { mcp: { authType: 'bearer' } }),
  'chat-connect-browser': authorize('企业邮箱', { mcp: { authType: 'oauth' } }),
}
