// The states of the partner pages that `npm run shots` makes pictures of.
import { readFileSync } from 'node:fs'
import { PARTNER_MANAGE_STATES } from './partner-manage.mjs'

/**
 * Returns a step to run later. It needs only getByRole, so it takes a dialog's locator as well as
 * a page. The exact match keeps a short name such as 创建 from also hitting buttons that merely
 * contain it.
 */
const button = name => page => page.getByRole('button', { name, exact: true }).click()
const success = result => ({ code: 'success', msg: '', result })

// The local cloud's own drawings, read from its source: the pictures are made without a cloud.
const seeds = readFileSync(new URL('../../platform/cloud/seeds/icons.ts', import.meta.url), 'utf8')
/**
 * Finds the entry by its quoted name in the source text and takes the three quoted strings after
 * it: two colours and the lines. It relies on that layout and on single quotes. Without a match
 * the three values are undefined and are written into the SVG as that word, without an error.
 */
const drawing = name => {
  const [, from, to, lines] =
    seeds.match(new RegExp(`'${name}': \\[\\s*'(.*?)',\\s*'(.*?)',\\s*'(.*?)',?\\s*\\]`)) ?? []
  // The shift of 21 on both sides leaves 54 of the 96 units, which at a scale of 2.25 is room for
  // lines drawn on a 24 by 24 grid, in the middle of the tile.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96"><defs><linearGradient id="t" x2="1" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient></defs><rect width="96" height="96" fill="url(#t)"/><g transform="translate(21 21) scale(2.25)" fill="none" stroke="#fff" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round">${lines}</g></svg>`
  // The encoding is needed because a bare # in a colour would start the fragment of the URL and
  // cut the drawing off.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}
const partnerIconUrls = ['finance', 'ecommerce', 'catering', 'service', 'education'].map(name =>
  drawing(`partner/partner_${name}`),
)
/**
 * Taken by position, so the names must stay in the order of the list above.
 */
const [finance, ecommerce, catering, service, education] = partnerIconUrls
const prices = { appCode: 'prices', appName: '门店价格巡检', appIcon: drawing('app/shop-prices') }
const links = { appCode: 'links', appName: '网页链接收集', appIcon: drawing('app/link-list') }
const forms = { appCode: 'forms', appName: '供应商对账单下载', appIcon: drawing('app/form-fill') }
const own = { appCode: 'own', appName: '客户回访记录汇总' }

/** What each partner shows; `running`, `connectors`, `skills`, `next` and `robot` come from the program. */
const PARTNERS = [
  {
    wkpName: '小店运营',
    wkpIcon: ecommerce,
    remark: '每天早上核对三家门店的价格和库存，把有变化的商品整理成表格发到群里。',
    apps: [prices, links],
    skills: ['销售复盘', '表格整理', '商品文案'],
    running: ['比较本周与上周的门店价格，找出降价超过一成的商品', '整理九月客户投诉'],
    robot: true,
  },
  {
    wkpName: '财务助手',
    wkpIcon: finance,
    remark: '下载供应商对账单，核对发票和付款记录，月底写一份差异说明。',
    apps: [forms],
    connectors: ['飞书多维表格'],
    skills: ['表格整理'],
    next: '18:30',
  },
  { wkpName: '餐厅排班', wkpIcon: catering, remark: '按客流和请假安排下周的班次。', skills: ['会议纪要'] },
  {
    wkpName: '客服小林',
    wkpIcon: service,
    remark: '先回答常见问题，拿不准的转给值班同事，并把新问题记进知识库。',
    apps: [own],
    connectors: ['Gmail', '工单系统'],
    running: ['回复昨晚的 14 条退货咨询'],
    robot: true,
  },
  { wkpName: '英语陪练', wkpIcon: education, remark: '每天十分钟口语练习，周末小测。', next: '+1 09:05' },
  { wkpName: '我的数字伙伴', wkpIcon: finance, remark: '' },
  {
    wkpName: 'Weekly report writer',
    remark: 'Collects the numbers of the week and drafts the report for Friday.',
    skills: ['周报'],
  },
]

/**
 * Covers long text with and without spaces to break at, many apps at once, and a partner of a
 * single character. The last two have no icon.
 */
const LONG = [
  {
    wkpName:
      '华东大区第三季度重点客户回访与合同续签进度跟踪以及逾期应收账款每周催收提醒专用数字伙伴第二版副本的副本最终修订确认稿',
    wkpIcon: service,
    remark:
      '负责华东大区全部重点客户的季度回访、合同续签进度、逾期应收账款催收提醒，并且每周一上午把结果汇总成一份可以直接转发给大区经理和财务同事的表格，再附上需要人工跟进的名单和理由。',
    apps: [prices, links, forms, own],
    skills: ['销售复盘', '表格整理', '会议纪要'],
    running: ['请把上个季度所有重点客户的回访记录按照行业和续签意向重新整理一遍再发给我', '第二个'],
    robot: true,
  },
  {
    wkpName: 'Quarterly-customer-follow-up-and-contract-renewal-tracker-01',
    remark: 'x'.repeat(200),
    next: '+9 23:45',
  },
  { wkpName: '短', remark: '短' },
]

/**
 * Goes round the seven partners: index 0 gives 小店运营 1 and index 7 gives 小店运营 8. The number keeps
 * the 400 names distinct.
 */
const many = Array.from({ length: 400 }, (_, index) => ({
  ...PARTNERS[index % PARTNERS.length],
  wkpName: `${PARTNERS[index % PARTNERS.length].wkpName} ${index + 1}`,
}))

/** Answers what the cards ask for. Runs in the page. */
function installPartners(partners) {
  // The digits after the w are the index in the list, so w3 is partners[3]. An unknown code gives
  // an empty object, and each reader below falls back to an empty list.
  const of = wkpCode => partners[Number(wkpCode.slice(1))] ?? {}
  // Turns +1 09:05 into tomorrow at 09:05 and 18:30 into today at 18:30, in the page's local time.
  // Counting from now keeps the shown day relative whenever the pictures are made.
  const timeOf = text => {
    const [, days = 0, time] = text.match(/^(?:\+(\d+) )?(.*)$/)
    const [hours, minutes] = time.split(':')
    const date = new Date()
    // A day past the end of the month rolls over into the next one, so +9 works on any date.
    date.setDate(date.getDate() + Number(days))
    date.setHours(hours, minutes, 0, 0)
    return date.toISOString()
  }
  // Kept before it is replaced; the new function would otherwise call itself for the channels it
  // passes on.
  const { invoke } = window.genericChannelBridge
  window.genericChannelBridge.invoke = async (channel, ...args) => {
    if (channel !== 'scheduled-task:list') return invoke(channel, ...args)
    const { next } = of(args[0].wkpCode)
    return { success: true, hasNextPage: false, data: next ? [{ id: 's', enabled: 1, nextRunTime: timeOf(next) }] : [] }
  }
  // This object is replaced whole, while aiApi below is only extended and keeps its other methods.
  window.workspaceSessionApi = {
    // The session workspace gets the partner's own code as its id, so later calls made with that
    // id still lead back to the right partner.
    findSessionWorkspace: async wkpCode => ({ id: wkpCode }),
    ensureSessionWorkspace: async wkpCode => ({ id: wkpCode }),
    get: async wkpCode => ({
      channelConfigs: of(wkpCode).robot
        ? [{ channelType: 'dingtalk', enabled: true, hasClientSecret: true, config: { clientId: 'robot' } }]
        : [],
    }),
  }
  window.digitalHumanTemplateApi = {
    getBuilderSnapshot: async wkpCode => {
      // Every skill listed is also enabled, with its name as the slug; names must therefore differ
      // within a partner.
      const skills = (of(wkpCode).skills ?? []).map(name => ({ slug: name, name }))
      return { assets: { skills, enabledSkillSlugs: skills.map(({ slug }) => slug) } }
    },
  }
  Object.assign(window.aiApi, {
    getSources: async wkpCode =>
      (of(wkpCode).connectors ?? []).map(name => ({ config: { slug: name, name, type: 'mcp', enabled: true } })),
    // Each text in running becomes a session that is being processed. The index keeps ids apart,
    // as in w0-0 and w0-1 for the first partner.
    getSessionsPage: async wkpCode => ({
      items: (of(wkpCode).running ?? []).map((name, index) => ({
        id: `${wkpCode}-${index}`,
        name,
        isProcessing: true,
        createdAt: 1,
        lastMessageAt: 1,
      })),
    }),
  })
  window.api.getFilePath = ({ name }) => `/home/linxiaoyu/${name}`
  // Reads the first partner's icon only when an upload is made, so the list must not be empty in a
  // state that uploads.
  window.api.doOssUpload = async () => ({ success: true, downloadUrl: partners[0].wkpIcon, fileName: 'logo.png' })
}

function program(partners, { replies, answers } = {}) {
  const rows = partners.map(({ wkpName, wkpIcon = '', remark }, index) => {
    // The code is built from the index, which is what installPartners reads back from it in the
    // page. Both must change together.
    const code = `w${index}`
    return { wkpCode: code, code, wkpName, wkpIcon, remark, ownerDir: code }
  })
  // Turns the relation round: partners name their apps, but the reply lists apps with their
  // partners. For PARTNERS, prices and links end up with w0, forms with w1 and own with w3. An app
  // that no partner names is not listed.
  const apps = new Map()
  for (const [index, { apps: bound = [] }] of partners.entries()) {
    for (const { appCode, appName, appIcon } of bound) {
      const app = apps.get(appCode) ?? { code: appCode, name: appName, icon: appIcon, relationWkpList: [] }
      app.relationWkpList.push({ wkpCode: `w${index}`, wkpName: '' })
      apps.set(appCode, app)
    }
  }
  // The state's replies are spread last and replace a default for the same path, as
  // partners-loading does with the list. The partners go along with installPartners as its
  // argument.
  return {
    installation: { partnerIconUrls },
    answers,
    replies: {
      '/dh/instance/list': success({ data: rows, totalCount: rows.length }),
      '/app/list': success({ data: [...apps.values()], totalCount: apps.size }),
      ...replies,
    },
    inPage: [installPartners, partners],
  }
}

/**
 * The region alone may stand before its cards have their data, so the idle label is awaited too.
 * The list needs at least one partner that the page shows as idle.
 */
const shown = {
  ready: async page => {
    await page.getByRole('region', { name: '数字伙伴' }).waitFor()
    await page.getByText('空闲').first().waitFor()
  },
}
const fill = async (page, name) => {
  await button('创建')(page)
  await page.getByRole('textbox', { name: '数字伙伴名称' }).fill(name)
}
/**
 * For the loading state, whose list never arrives: waiting for a card would not end there.
 */
const heading = { ready: page => page.getByRole('heading', { name: '数字伙伴', exact: true }).waitFor() }
const refused = { code: 'busy', msg: '服务正在维护，请稍后再试' }

export const PARTNER_STATES = {
  ...PARTNER_MANAGE_STATES,
  partners: { ...shown, program: program(PARTNERS) },
  'partners-long': { ...shown, program: program(LONG) },
  'partners-400': { ...shown, program: program(many) },
  'partners-loading': { ...heading, program: program([], { replies: { '/dh/instance/list': 'never' } }) },
  'partners-failed': {
    program: program([], { replies: { '/dh/instance/list': refused } }),
    ready: page => page.getByRole('alert').waitFor(),
  },
  'partners-empty': {
    program: program([], { answers: { 'workspace-create-folder': { success: false, error: '' } } }),
    ready: page => page.getByText('暂无数字伙伴').waitFor(),
  },
  'partners-search': {
    ...shown,
    program: program(PARTNERS),
    // No name or remark in PARTNERS contains this word, so the search is for something absent.
    open: page => page.getByRole('searchbox').fill('法务'),
  },
  'partners-menu': { ...shown, program: program(PARTNERS), open: button('财务助手 的更多操作') },
  'partners-delete': {
    ...shown,
    program: program(PARTNERS, { replies: { '/dh/instance/delete': refused } }),
    // The confirming button is looked up inside the dialog. The state is complete once the refusal
    // shows as an alert in that same dialog.
    open: async page => {
      await button('财务助手 的更多操作')(page)
      await page.getByRole('menuitem', { name: '删除' }).click()
      await button('删除')(page.getByRole('alertdialog'))
      await page.getByRole('alertdialog').getByRole('alert').waitFor()
    },
  },
  'partner-create': { ...shown, program: program(PARTNERS), open: button('创建') },
  'partner-create-errors': {
    ...shown,
    program: program(PARTNERS),
    // The name has a space and no file is chosen for the upload, and the form is submitted like
    // that.
    open: async page => {
      await fill(page, '法务 助手')
      await page.getByRole('radio', { name: '自定义上传' }).click()
      await button('创建')(page.getByRole('dialog'))
    },
  },
  'partner-create-refused': {
    ...shown,
    program: program(PARTNERS, {
      answers: { 'workspace-create-folder': { success: true, folderName: 'f' } },
      replies: { '/wkp/add': refused },
    }),
    // Creating the folder succeeds, so the refusal comes from the request to add the partner. Its
    // message is awaited before the picture.
    open: async page => {
      await fill(page, '法务助手')
      await button('创建')(page.getByRole('dialog'))
      await page.getByText(refused.msg).waitFor()
    },
  },
  'partner-edit': {
    ...shown,
    program: program([{ ...PARTNERS[0], wkpIcon: prices.appIcon }, ...PARTNERS.slice(1)]),
    // The first partner's icon is an app drawing here, one that is not among partnerIconUrls.
    open: async page => {
      await button('小店运营 的更多操作')(page)
      await page.getByRole('menuitem', { name: '编辑' }).click()
    },
  },
}
