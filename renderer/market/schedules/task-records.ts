import type { ScheduledTask, ScheduledTaskInput } from '../../../common/workflows/scheduled-task'

/** A task as the editor takes it and hands it back. */
export interface ScheduledTaskEditorData {
  /** A new task has none. */
  id?: string
  targetType: ScheduledTask['targetType']
  targetId: string
  targetName: string
  targetMetaJson?: string
  sessionMode?: string
  appCode: string
  wkpCode: string
  appName: string
  taskName?: string
  cronExpr: string
  enabled: boolean
  queueEnabled: boolean
  paramsJson?: string
}

export const getTaskName = ({ taskName, targetName, appName }: ScheduledTask): string =>
  taskName || targetName || appName || ''

export const getTaskPartner = ({ wkpName, wkpCode, wkpDeleted }: ScheduledTask) =>
  `${wkpName || wkpCode}${wkpDeleted ? '（已删除）' : ''}`

export const getTaskKind = ({ targetType }: ScheduledTask) => (targetType === 'prompt' ? '提示词' : '应用')

export const toScheduledTaskEditorData = (task: ScheduledTask): ScheduledTaskEditorData => ({
  id: task.id,
  targetType: task.targetType || 'app',
  targetId: task.targetId || task.appCode,
  targetName: task.targetName || task.appName,
  targetMetaJson: task.targetMetaJson || undefined,
  sessionMode: task.sessionMode || undefined,
  appCode: task.appCode,
  wkpCode: task.wkpCode,
  appName: task.appName,
  taskName: task.taskName || undefined,
  cronExpr: task.cronExpr,
  enabled: task.enabled === 1,
  queueEnabled: task.queueEnabled === 1,
  paramsJson: task.paramsJson || undefined,
})

/** What the record lacks stays absent. A null would clear the mark by which a template knows its task again. */
export const toScheduledTaskInput = ({ id: _id, ...record }: ScheduledTaskEditorData): ScheduledTaskInput => ({
  ...record,
  targetId: record.targetId || record.appCode,
  targetName: record.targetName || record.appName,
  enabled: record.enabled ? 1 : 0,
  queueEnabled: record.queueEnabled ? 1 : 0,
})
