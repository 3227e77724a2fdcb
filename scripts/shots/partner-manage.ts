// The states of a partner's manage page, and of the import of a package.
import { currentUser } from '../../common/cloud/account'
import { aiDialogs } from '../../common/ipc/channels/ai'
import { auth } from '../../common/ipc/channels/auth'
import { digitalHumanTemplate } from '../../common/ipc/channels/digital-human'
import {
  partnerChannels,
  partnerKnowledge,
  partnerMaterials,
  workspaceSession,
} from '../../common/ipc/channels/partners'
import { workspaceFolders } from '../../common/ipc/channels/system'
import { type Answer, answer, hold, refuse } from './fake-program'
import { button, type State, type Step, seen, steps } from './state'

/**
 * Serves as the overlong name for a skill, an app, a document, a source and an audio file. Some
 * uses join it to itself, to double the length again.
 */
const LONG =
  '华东大区第三季度重点客户回访与合同续签进度跟踪以及逾期应收账款每周催收提醒专用资料第二版副本的副本最终修订确认稿'
const TIME = '2026-03-05T01:05:03.000Z'
/**
 * Spread into the folder, the documents and the materials, so they all carry the same fixed moment
 * and a picture doesn't change with the clock.
 */
const times = { createdAt: TIME, updatedAt: TIME }
const prompt = (content: string) => ({ content, editable: true })

/**
 * The two lists of apps must agree: prices is in callableAppIds and has callable true, while long
 * is absent there and has callable false. Neither skill's slug is in enabledSkillSlugs, so both
 * are listed but not enabled.
 */
const snapshot = {
  templateRef: { id: 'store-operator', name: '门店运营', version: '1.0.0' },
  runtime: { initialized: true },
  rolePrompt: prompt('你是三家门店的运营助手。\n每天早上核对价格和库存，把有变化的商品整理成表格。'),
  systemPrompt: prompt(''),
  assets: {
    skills: [
      { slug: 'review', name: '销售复盘', description: '比较两周的销售额，写出原因。' },
      { slug: 'long', name: LONG + LONG },
    ],
    enabledSkillSlugs: [],
    callableAppIds: ['prices'],
    appScopes: [
      { appCode: 'prices', appName: '门店价格巡检', callable: true },
      { appCode: 'long', appName: LONG, callable: false },
    ],
  },
}

/**
 * The robot's secret is only reported as present, by hasClientSecret; config holds just the client
 * id and the allowed senders.
 */
const profile = {
  knowledgeSettings: { cloudParsing: { enabled: true, provider: 'mineru', endpoint: '', accessToken: 'stored' } },
  channelConfigs: [
    {
      channelType: 'dingtalk',
      enabled: true,
      hasClientSecret: true,
      config: { clientId: 'ding7x2k', allowedSenders: ['0215483921'] },
    },
  ],
}

/**
 * The base of both the row in the library and the opened document, so d1 has the same title,
 * folder and labels in each.
 */
const listed = {
  id: 'd1',
  title: '价目表',
  folderId: 'f1',
  order: 0,
  status: 'synced',
  lastSyncedAt: TIME,
  labels: ['价格'],
  ...times,
}
/**
 * The text has a heading, bold type, a ticked and an open task and a table, so one picture shows
 * them all. The editor state waits for the open task's words.
 */
const priceList = {
  ...listed,
  contentMarkdown:
    '## 五金\n\n每周一**更新**。\n\n- [x] 盘点\n- [ ] 改价签\n\n| 商品 | 价格 |\n| --- | --- |\n| 扳手 | 18 |',
}

/**
 * d1 lies in folder f1; d2 copies it but has no folder and the status dirty. The three sources
 * each have another extraction status: processing at 40, failed with a reason, and extracted.
 */
const library = {
  folders: [{ id: 'f1', name: '运营资料', parentId: null, order: 0, ...times }],
  documents: [listed, { ...listed, id: 'd2', title: LONG + LONG, folderId: null, status: 'dirty' }],
  uploaded: {
    sources: [
      { id: 's1', title: '供应商合同', extractionStatus: 'processing', extractionProgress: 40 },
      {
        id: 's2',
        title: '扫描件',
        extractionStatus: 'failed',
        extractionReason: 'PDF 中没有可读取的文字，可开启云解析。',
      },
      { id: 's3', title: LONG, extractionStatus: 'extracted' },
    ],
  },
}

const FILES: [title: string, type: string, sizeBytes: number][] = [
  ['门头照片.png', 'image', 820_000],
  ['开业视频.mp4', 'video', 1_100_000_000],
  [`${LONG}.mp3`, 'audio', 3_400_000],
]
/**
 * The type doubles as the id, so FILES may hold only one row of each type; a second image would
 * share the id of the first.
 */
const assets = FILES.map(([title, type, sizeBytes]) => ({
  id: type,
  title,
  type,
  sizeBytes,
  source: 'local',
  usage: 'reference',
  tags: ['门店'],
  ...times,
}))

/**
 * Shared by the states here. The held exportTemp and createFolder calls are what the publish and
 * import busy states stop at. listMaterials reports 600 assets but hands over three, so the page
 * hears of more than it receives.
 */
const ANSWERS = [
  answer(digitalHumanTemplate.getBuilderSnapshot, snapshot),
  hold(digitalHumanTemplate.exportTemp),
  answer(digitalHumanTemplate.inspectLocal, {
    manifest: { id: 'store-operator', name: '门店运营', version: '1.0.0', description: '核对门店价格和库存。' },
    apps: [{ appCode: 'prices' }],
    agentSlugs: ['report'],
    schedules: [],
    knowledgeFiles: ['a.md'],
  }),
  hold(workspaceFolders.createFolder),
  answer(workspaceSession.get, profile),
  answer(partnerChannels.getChannelState, {
    status: 'error',
    error: '钉钉拒绝了连接，请检查 Client ID 和 Client Secret',
  }),
  answer(partnerMaterials.getMaterialLibraryState, { enabled: true }),
  answer(partnerKnowledge.listKnowledgeOverview, library),
  answer(partnerKnowledge.getKnowledgeDocument, priceList),
  answer(partnerMaterials.listMaterials, { assets, assetCount: 600 }),
  answer(aiDialogs.selectFile, '/home/linxiaoyu/门店运营@1.0.0.zip'),
]
/**
 * The parameter takes its type from refuse itself, so it follows any change of what refuse
 * accepts.
 */
const broken = (row: Parameters<typeof refuse>[0]) => refuse(row, '磁盘暂时无法读取')

/**
 * The state's own answers come last, after the shared ones, because they can name the same
 * channel: manage-role-failed refuses getBuilderSnapshot, which ANSWERS has already answered. Keep
 * that order.
 */
function state(open: Step, answers: Answer[] = [], canPublishDhTemplate = 1): State {
  // One user answers both auth.getProfile and currentUser, so the two can't disagree about the
  // right to publish. Passing 0 gives the read-only state.
  const user = { id: 7, nickname: '林晓雨', token: 'token', clientId: 'c', canPublishDhTemplate }
  return {
    program: { answers: [...ANSWERS, answer(auth.getProfile, user), answer(currentUser, user), ...answers] },
    ready: seen('开始任务'),
    open,
  }
}

const menu = (name: string, entry: string) =>
  steps(button(name), page => page.getByRole('menuitem', { name: entry }).click())
const manage = steps(menu('我的数字伙伴 的更多操作', '管理'), seen('数字人能力'))
const assetsTab = steps(manage, page => page.getByRole('tab', { name: '工作区资产' }).click())
/**
 * The awaited text is the open task in priceList, so it proves that the document's content has
 * arrived. Change both together.
 */
const editor = steps(assetsTab, button('价目表'), seen('改价签'))
/**
 * The awaited count fits the single entry of agentSlugs in the inspectLocal answer; a second slug
 * there needs another text here.
 */
const importDialog = steps(menu('添加', '从 ZIP 导入'), seen('1 个智能体'))
const noAssets = [
  answer(partnerKnowledge.listKnowledgeOverview, { folders: [], documents: [], uploaded: { sources: [] } }),
  answer(partnerMaterials.listMaterials, { assets: [], assetCount: 0 }),
]

/**
 * Each state builds on a shared path, such as manage, then assetsTab, then editor, so a changed
 * label in an early step stops the later ones too.
 */
export const PARTNER_MANAGE_STATES: Record<string, State> = {
  'manage-role': state(manage),
  'manage-role-read-only': state(manage, [], 0),
  'manage-role-failed': state(manage, [broken(digitalHumanTemplate.getBuilderSnapshot)]),
  'manage-publish-busy': state(steps(manage, button('发布到市场'), button('上传并发布'))),
  'manage-robot': state(steps(manage, button('IM配置'), seen('允许的使用者'))),
  'manage-assets': state(assetsTab),
  'manage-assets-empty': state(assetsTab, noAssets),
  'manage-assets-failed': state(assetsTab, [
    broken(partnerKnowledge.listKnowledgeOverview),
    broken(partnerMaterials.listMaterials),
  ]),
  'manage-materials': state(steps(assetsTab, page => page.getByText('更早的素材').scrollIntoViewIfNeeded())),
  'manage-material-large': state(steps(assetsTab, button('开业视频.mp4'), seen('在本地打开'))),
  'manage-parsing': state(steps(assetsTab, button('解析设置'))),
  'manage-editor': state(editor),
  'manage-editor-failed': state(steps(editor, button('同步知识库'), seen('保存失败')), [
    broken(partnerKnowledge.saveKnowledgeDocument),
    broken(partnerKnowledge.syncKnowledgeDocument),
  ]),
  'manage-import': state(importDialog),
  'manage-import-busy': state(steps(importDialog, button('新建并导入'), seen('已解析模板'))),
}
