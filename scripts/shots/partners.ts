// The states of the partner pages.
import type { Page } from 'playwright-core'
import { appList } from '../../common/cloud/apps'
import { addWorkspace, deleteInstance, partnerList } from '../../common/cloud/partners'
import { ai } from '../../common/ipc/channels/ai'
import { scheduledTask } from '../../common/ipc/channels/apps'
import { digitalHumanTemplate } from '../../common/ipc/channels/digital-human'
import { workspaceSession } from '../../common/ipc/channels/partners'
import { workspaceFolders } from '../../common/ipc/channels/system'
import { addIcons } from '../../platform/cloud/seeds/icons'
import { type Answer, answer, answerBy, type FakeProgram, hold, refuse } from './fake-program'
import { PARTNER_MANAGE_STATES } from './partner-manage'
import { button, type State } from './state'

/**
 * The add given here stores nothing: it ignores the path and returns the drawing as a data URL,
 * encoded so that a # in a colour can't cut it off. The function that addIcons returns then yields
 * that URL for a name.
 */
const drawing = addIcons({ add: (_path, type, svg) => `data:${type},${encodeURIComponent(String(svg))}` })
/**
 * The const assertion keeps the five names as literal types rather than plain strings. Their order
 * matters, because the next statement takes the URLs by position.
 */
const partnerIconUrls = (['finance', 'ecommerce', 'catering', 'service', 'education'] as const).map(name =>
  drawing(`partner/partner_${name}`),
)
const [finance, ecommerce, catering, service, education] = partnerIconUrls
const prices = { appCode: 'prices', appName: '门店价格巡检', appIcon: drawing('app/shop-prices') }
const links = { appCode: 'links', appName: '网页链接收集', appIcon: drawing('app/link-list') }
const forms = { appCode: 'forms', appName: '供应商对账单下载', appIcon: drawing('app/form-fill') }
/**
 * Typed as App because it has no icon; this lets appIcon be read from it like from the other
 * three.
 */
const own: App = { appCode: 'own', appName: '客户回访记录汇总' }

interface App {
  appCode: string
  appName: string
  appIcon?: string
}

interface Partner {
  wkpName: string
  wkpIcon?: string
  remark?: string
  apps?: App[]
  skills?: string[]
  connectors?: string[]
  running?: string[]
  /**
   * A time as hours and minutes, with an optional count of days before it, such as 18:30 or +1
   * 09:05. Without it the partner has no scheduled task.
   */
  next?: string
  robot?: boolean
}

/** What each partner shows; `running`, `connectors`, `skills`, `next` and `robot` come from the program. */
const PARTNERS: Partner[] = [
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
 * Strains the layout with long Chinese text, an unbroken run of 200 letters, all four apps on one
 * partner, and a name of one character.
 */
const LONG: Partner[] = [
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
 * 58 copies of the seven partners make 406, cut to 400. With only six partners they would make
 * 348, so raise the number of copies if PARTNERS shrinks. The added number tells the copies apart:
 * 小店运营 returns as 1, 8, 15 and so on.
 */
const many = Array.from({ length: 58 }, () => PARTNERS)
  .flat()
  .slice(0, 400)
  .map((partner, index) => ({ ...partner, wkpName: `${partner.wkpName} ${index + 1}` }))

/**
 * Counts from today in local time: +1 09:05 is tomorrow at 09:05. A time without days is today's,
 * even if it has already passed.
 */
const timeOf = (text: string) => {
  // The text must fit this pattern. Otherwise the hours and minutes become NaN, the date is
  // invalid and toISOString throws a RangeError.
  const [, days, hours, minutes] = text.match(/^(?:\+(\d+) )?(\d+):(\d+)$/) ?? []
  const date = new Date()
  date.setDate(date.getDate() + Number(days ?? 0))
  date.setHours(Number(hours), Number(minutes), 0, 0)
  return date.toISOString()
}

function program(partners: Partner[], ...more: Answer[]): FakeProgram {
  // The reverse of the codes given out below: w3 leads to partners[3]. A code beyond the list
  // gives a partner without skills, connectors or tasks, so the answers for it are empty.
  const of = (wkpCode = '') => partners[Number(wkpCode.slice(1))] ?? { wkpName: '' }
  const rows = partners.map(({ wkpName, wkpIcon = '', remark }, index) => {
    const code = `w${index}`
    return { wkpCode: code, code, wkpName, wkpIcon, remark, ownerDir: code }
  })
  // Compares app codes, not objects, so a copied app still counts as the same. A partner without
  // apps gives undefined, which the filter drops.
  const boundTo = ({ appCode }: App) =>
    rows.filter(({ wkpCode }) => of(wkpCode).apps?.some(app => app.appCode === appCode))
  // All four apps are listed, even those no partner uses; their relationWkpList is then empty. For
  // PARTNERS, prices and links belong to w0, forms to w1 and own to w3.
  const apps = [prices, links, forms, own].map(app => ({
    code: app.appCode,
    name: app.appName,
    icon: app.appIcon,
    relationWkpList: boundTo(app).map(({ wkpCode }) => ({ wkpCode, wkpName: '' })),
  }))
  // Both workspace lookups return the code they were given as the id, so the answers that are
  // asked by that id find the same partner. The state's own answers stand last, after the default
  // for the same channel, as with the held partnerList.
  return {
    installation: { partnerIconUrls },
    answers: [
      answer(partnerList, { data: rows, totalCount: rows.length }),
      answer(appList, { data: apps, totalCount: apps.length }),
      answerBy(workspaceSession.findSessionWorkspace, id => ({ id })),
      answerBy(workspaceSession.ensureSessionWorkspace, id => ({ id })),
      answerBy(workspaceSession.get, wkpCode => {
        const robot = { channelType: 'dingtalk', enabled: true, hasClientSecret: true, config: { clientId: 'robot' } }
        return { channelConfigs: of(wkpCode).robot ? [robot] : [] }
      }),
      answerBy(digitalHumanTemplate.getBuilderSnapshot, wkpCode => {
        // Slugs are the names themselves, and all of them are enabled, so no listed skill is
        // switched off.
        const skills = (of(wkpCode).skills ?? []).map(name => ({ slug: name, name }))
        return { assets: { skills, enabledSkillSlugs: skills.map(({ slug }) => slug) } }
      }),
      answerBy(ai.getSources, wkpCode =>
        (of(wkpCode).connectors ?? []).map(name => ({ config: { slug: name, name, type: 'mcp', enabled: true } })),
      ),
      answerBy(ai.getSessionsPage, wkpCode => ({
        items: (of(wkpCode).running ?? []).map((name, index) => ({
          id: `${wkpCode}-${index}`,
          name,
          isProcessing: true,
          createdAt: 1,
          lastMessageAt: 1,
        })),
      })),
      answerBy(scheduledTask.list, query => {
        // The query may be absent, hence the optional access. At most one task is returned, which
        // is why a fixed id is enough. Its time is worked out when the page asks, not when the
        // state is defined.
        const { next } = of(query?.wkpCode)
        return {
          success: true,
          hasNextPage: false,
          data: next ? [{ id: 's', enabled: 1, nextRunTime: timeOf(next) }] : [],
        }
      }),
      ...more,
    ],
  }
}

/**
 * Waits for the region and then for an idle label, which only a loaded card can show. States with
 * an empty, held or refused list need another sign of readiness.
 */
const shown: State = {
  ready: async page => {
    await page.getByRole('region', { name: '数字伙伴' }).waitFor()
    await page.getByText('空闲').first().waitFor()
  },
}
/**
 * Stops with the dialog open and the name filled in. The button that submits has the same name as
 * the one that opens, so callers look for it inside the dialog.
 */
const fill = async (page: Page, name: string) => {
  await button('创建')(page)
  await page.getByRole('textbox', { name: '数字伙伴名称' }).fill(name)
}
const heading: State = { ready: page => page.getByRole('heading', { name: '数字伙伴', exact: true }).waitFor() }
/**
 * Given to refuse and also awaited on the page in partner-create-refused, so the wait follows any
 * change of the text.
 */
const MAINTENANCE = '服务正在维护，请稍后再试'

/**
 * The manage page's states are spread first; a key repeated below would replace one of them
 * without notice.
 */
export const PARTNER_STATES: Record<string, State> = {
  ...PARTNER_MANAGE_STATES,
  partners: { ...shown, program: program(PARTNERS) },
  'partners-long': { ...shown, program: program(LONG) },
  'partners-400': { ...shown, program: program(many) },
  'partners-loading': { ...heading, program: program([], hold(partnerList)) },
  'partners-failed': {
    program: program([], refuse(partnerList, MAINTENANCE)),
    // The list is refused, so there are no cards and the alert is the sign that the page has
    // settled.
    ready: page => page.getByRole('alert').waitFor(),
  },
  'partners-empty': {
    program: program([], answer(workspaceFolders.createFolder, { success: false, error: '' })),
    ready: page => page.getByText('暂无数字伙伴').waitFor(),
  },
  'partners-search': {
    ...shown,
    program: program(PARTNERS),
    open: page => page.getByRole('searchbox').fill('法务'),
  },
  'partners-menu': { ...shown, program: program(PARTNERS), open: button('财务助手 的更多操作') },
  'partners-delete': {
    ...shown,
    program: program(PARTNERS, refuse(deleteInstance, MAINTENANCE)),
    // The menu, its entry and the confirmation must follow in this order, as each appears only
    // after the one before. The refusal of deleteInstance then shows as an alert in the dialog.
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
    // Submits a name with a space in it and an upload for which no file was picked.
    open: async page => {
      await fill(page, '法务 助手')
      await page.getByRole('radio', { name: '自定义上传' }).click()
      await button('创建')(page.getByRole('dialog'))
    },
  },
  'partner-create-refused': {
    ...shown,
    program: program(
      PARTNERS,
      answer(workspaceFolders.createFolder, { success: true, folderName: 'f' }),
      refuse(addWorkspace, MAINTENANCE),
    ),
    // createFolder is answered with success, so it is addWorkspace that stops the creation.
    open: async page => {
      await fill(page, '法务助手')
      await button('创建')(page.getByRole('dialog'))
      await page.getByText(MAINTENANCE).waitFor()
    },
  },
  'partner-edit': {
    ...shown,
    program: program([{ ...PARTNERS[0], wkpName: '小店运营', wkpIcon: prices.appIcon }, ...PARTNERS.slice(1)]),
    // The partner being edited has an app's drawing as its icon, which is none of the five in
    // partnerIconUrls.
    open: async page => {
      await button('小店运营 的更多操作')(page)
      await page.getByRole('menuitem', { name: '编辑' }).click()
    },
  },
}
