/*
 * Shows the scheduled tasks as a table, one row for each, with the same actions as the card. It
 * holds no state: rows and footer come from the owner, while the shared `TaskList` supplies the
 * row keys and carries out switching and deleting. Columns that need no more than a text pass the
 * getter itself as their renderer.
 */
import { Pencil, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { Badge, DataTable, EllipsisText, IconButton } from '../../ui'
import { RunOutcome } from '../run-log/run-outcome'
import { formatScheduledTime } from './cron-form'
import { NextRuns } from './next-runs'
import { type TaskActions, TaskSwitch } from './task-card'
import { getTaskKind, getTaskName, getTaskPartner } from './task-records'

/**
 * The type is tested first because a prompt task is stored with queueing off, and would otherwise
 * read as one that skips its turn. An app task with queueing on joins the queue.
 */
const whenBusy = ({ targetType, queueEnabled }: ScheduledTask) =>
  targetType === 'prompt' ? '新建会话' : queueEnabled ? '加入队列' : '跳过'

export const TaskTable = ({
  tasks,
  footer,
  list,
  onEdit,
}: TaskActions & { tasks: ScheduledTask[]; footer: ReactNode }) => (
  <DataTable
    label="定时任务"
    rows={tasks}
    rowKey={list.key}
    footer={footer}
    columns={[
      { key: 'name', title: '任务名称', render: getTaskName },
      {
        key: 'target',
        title: '执行目标',
        // The name falls back step by step to the bare code, so a row whose names are empty can
        // still be told from others.
        render: task => (
          <span className="flex items-center gap-1.5">
            <Badge>{getTaskKind(task)}</Badge>
            <EllipsisText>{task.targetName || task.appName || task.targetId || task.appCode}</EllipsisText>
          </span>
        ),
      },
      { key: 'partner', title: '数字伙伴', width: 120, render: getTaskPartner },
      { key: 'cron', title: '执行频率', width: 108, render: task => <NextRuns cronExpr={task.cronExpr} /> },
      {
        key: 'busy',
        title: '数字伙伴繁忙时',
        width: 112,
        render: task => <Badge tone="outline">{whenBusy(task)}</Badge>,
      },
      {
        key: 'last',
        title: '上次运行',
        width: 140,
        // The time and the outcome are separate fields, and the outcome is left out where the
        // record has none.
        render: ({ lastRunTime, lastRun }) => (
          <span className="flex flex-col items-start gap-1">
            {formatScheduledTime(lastRunTime)}
            {lastRun && <RunOutcome run={lastRun} />}
          </span>
        ),
      },
      { key: 'enabled', title: '状态', width: 56, render: task => <TaskSwitch task={task} list={list} /> },
    ]}
    actionsWidth={84}
    rowActions={task => (
      <>
        <IconButton label="编辑" icon={<Pencil />} onClick={() => onEdit(task)} />
        <IconButton
          label="删除"
          icon={<Trash2 />}
          className="enabled:hover:text-destructive"
          onClick={() => list.remove(task)}
        />
      </>
    )}
  />
)
