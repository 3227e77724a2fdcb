/*
 * The user-facing steps around importing local files: the question before cloud parsing, the
 * request with its file filters, and the toasts on the outcome. The store calls them in that
 * order. They keep no state, so the caller decides when each step is due.
 */
import { endingsOf, isOfficeKind } from '../../../common/file-kinds'
import { partnerKnowledge } from '../../../common/ipc/channels/partners'
import type { KnowledgeImportResult } from '../../../common/knowledge/records'
import type { CloudParsingSettings } from '../../../common/partners/profile'
import { call } from '../../shell/bridge/call'
import { confirm } from '../../shell/feedback/confirm'
import { appToast } from '../../shell/feedback/toast'
import { buildWorkspaceKnowledgeImportToast } from './import-notice'

const OFFICE = endingsOf(isOfficeKind, 'xls odt odp ods')
const TEXT = endingsOf(({ reading }) => reading === 'text', 'css env rtf')

/**
 * The first filter is the union of the others. OFFICE and TEXT are shared, so a change to either
 * reaches both places.
 */
const KNOWLEDGE_IMPORT_FILE_FILTERS = [
  { name: '可解析资料', extensions: ['pdf', ...OFFICE, ...TEXT] },
  { name: 'PDF', extensions: ['pdf'] },
  { name: 'Office 文档', extensions: OFFICE },
  { name: '文本资料', extensions: TEXT },
]

export const confirmKnowledgeCloudParsingUpload = (provider: CloudParsingSettings['provider']) =>
  confirm({
    title: '确认使用云解析？',
    description: `开启云解析后，本地无法读取正文的 PDF、文档或表格会发送到${provider === 'mineru' ? 'MinerU' : '云解析服务'}提取正文。请确认本次导入不包含敏感资料。`,
    confirmLabel: '确认导入',
  })

/** The main process asks the user for the files, and reads them after it has answered. */
export const importKnowledgeFiles = (wkpCode: string, topic: string, labels: string[]) =>
  call(partnerKnowledge.importKnowledgeFiles, wkpCode, {
    title: '导入本地知识文件',
    topic,
    // An empty list would wipe the labels of files that are there already.
    ...(labels.length > 0 && { labels }),
    background: true,
    filters: KNOWLEDGE_IMPORT_FILE_FILTERS,
  })

/**
 * One import can bring both toasts. The first is left out when nothing was imported. The second
 * counts all failures but quotes one: with 3 failures it says 3, followed by the message of the
 * first.
 */
export function tellImportResult({ imported, failed }: KnowledgeImportResult) {
  const notice = buildWorkspaceKnowledgeImportToast(imported)
  if (notice) appToast[notice.kind](notice.text)
  if (failed[0]) appToast.warning(`${failed.length} 个文件导入失败：${failed[0].message}`)
}
