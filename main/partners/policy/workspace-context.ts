/*
 * Gives out a partner's business workspace in two forms: a record with all its apps, and a Chinese
 * text that names a sorted selection of them. The text is rendered from that same record, so the
 * two agree, and both are null for an unknown partner.
 */
import { isRecord } from '../../../common/is-record'
import type { WorkspaceContext, WorkspaceContextApp, WorkspaceContextDetail } from '../../../common/partners/profile'
import { strangersText } from '../../../common/strangers-text'
import { textOrNull } from '../../store/stored-values'
import { type BusinessWorkspaces, requirePartnerFolder } from '../profile/business-workspaces'

const MAX_PROMPT_APPS = 12

/** The order is that of the prompt. */
const STATE_LABELS = { running: '运行中', queued: '排队中', idle: '空闲' }
/**
 * The index is the sort rank: running 0, queued 1, idle 2. Reordering the labels changes which
 * apps reach the model.
 */
const STATES = Object.keys(STATE_LABELS)

const chineseOrder = new Intl.Collator('zh-CN')

/** Shows a partner's business workspace to its chat page and, as a text, to the model. */
export class PartnerContext {
  constructor(private readonly workspaces: BusinessWorkspaces) {}

  /** The partner's own folder, in which its agent works. */
  getBusinessWorkspacePath(wkpCode: string): string {
    return requirePartnerFolder(this.workspaces, wkpCode)
  }

  getWorkspaceContext(wkpCode: string): WorkspaceContext {
    const workspace = this.findDetail(wkpCode)
    return {
      agentId: wkpCode,
      generatedAt: new Date().toISOString(),
      workspace,
      promptContext: workspace && renderPromptContext(workspace),
    }
  }

  private findDetail(wkpCode: string): WorkspaceContextDetail | null {
    const detail = this.workspaces.getWorkspaceDetail(wkpCode)
    if (!detail) return null
    // wkpIcon is taken out only to keep it from facts, which carries the remaining fields over.
    const { wkpIcon: _icon, apps, ...facts } = detail
    // An empty local path falls back to the stored ownerDir as well. The apps are copied field by
    // field, so the raw manifest stays out of the record.
    return {
      ...facts,
      ownerDir: this.workspaces.getWorkspaceLocalPath(wkpCode) || detail.ownerDir,
      apps: apps.map(app => ({
        appCode: app.appCode,
        wkpCode: app.wkpCode,
        appName: app.appName,
        appIcon: app.appIcon,
        appDescription: readAppDescription(app.manifest),
        appVersion: textOrNull(app.appVersion),
        updatedAt: app.updatedAt,
        executionState: app.executionState,
      })),
    }
  }
}

/** An app's manifest comes from its author, and older ones wrap it in a record of their own. */
function readAppDescription(manifestText: string | null): string | null {
  let manifest: unknown
  try {
    // A null manifest parses to null and ends at the record check below, so it needs no case of
    // its own.
    manifest = JSON.parse(manifestText ?? 'null')
  } catch {
    return null
  }
  if (!isRecord(manifest)) return null
  // The two levels aren't mixed: once there is an inner record, a summary beside it is ignored.
  const { summary, description } = isRecord(manifest.manifest) ? manifest.manifest : manifest
  return textOrNull(summary) ?? textOrNull(description)
}

function renderPromptContext({ wkpCode, wkpName, ownerDir, apps }: WorkspaceContextDetail): string {
  // toSorted leaves the record's own order alone. Equal states give 0, which lets the names
  // decide, so an idle A still comes after a running Z. The cut follows the sort, so idle apps are
  // the first to drop out.
  const shown = apps
    .toSorted(
      (a, b) =>
        STATES.indexOf(a.executionState) - STATES.indexOf(b.executionState) ||
        chineseOrder.compare(a.appName, b.appName),
    )
    .slice(0, MAX_PROMPT_APPS)
  const appLine = ({ executionState, appName, appCode }: WorkspaceContextApp) =>
    `- [${STATE_LABELS[executionState]}] ${strangersText(appName)}，appCode=${appCode}`
  return [
    '<workspace-context>',
    '当前任务绑定了业务工作空间，请优先依据以下上下文执行：',
    `工作空间编码：${wkpCode}`,
    `工作空间名称：${wkpName}`,
    `工作空间目录：${ownerDir || '未记录'}`,
    '可用应用概览：',
    ...shown.map(appLine),
    '</workspace-context>',
  ].join('\n')
}
