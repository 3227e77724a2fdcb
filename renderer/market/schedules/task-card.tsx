/*
 * Shows one scheduled task as a card, with its state, target, next and last run, and offers to
 * edit, switch or delete it. The card keeps no state: it draws the task record, and sends changes
 * to the shared `TaskList` or, for editing, to the owner through `onEdit`. The switch stands apart
 * so that the table can use the same one.
 */
import { Ellipsis, Pencil, Trash2 } from 'lucide-react'
import { memo } from 'react'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { Badge, Card, EllipsisText, IconButton, Menu, StatusDot, Switch } from '../../ui'
import { RunOutcome } from '../run-log/run-outcome'
import { formatScheduledTime } from './cron-form'
import type { TaskList } from './task-list'
import { getTaskKind, getTaskName, getTaskPartner } from './task-records'

export interface TaskActions {
  list: TaskList
  onEdit: (task: ScheduledTask) => void
}

/**
 * `checked` comes from the record and not from local state, so the switch shows a new position
 * once the list holds a changed task. The record stores 0 or 1, while `toggle` takes a boolean.
 */
export const TaskSwitch = ({ task, list }: { task: ScheduledTask; list: TaskList }) => (
  <Switch
    size="sm"
    aria-label={task.enabled ? '禁用任务' : '启用任务'}
    checked={task.enabled === 1}
    onCheckedChange={on => list.toggle(task, on)}
  />
)

/**
 * `memo` compares the props by identity. The card draws again when the list puts a new object in
 * place of the task; an `onEdit` made anew on every render of the owner would defeat this.
 */
export const ScheduledTaskCard = memo(function ScheduledTaskCard({
  task,
  list,
  onEdit,
}: TaskActions & { task: ScheduledTask }) {
  const name = getTaskName(task) || '未命名任务'
  // Empty parts are filtered out before joining, so a task without any partner text shows its
  // target with no dangling separator.
  const summary = [task.targetName || task.appName || '未设置执行目标', getTaskPartner(task)]
  return (
    <Card
      aria-label={name}
      onOpen={() => onEdit(task)}
      picture={
        <StatusDot dotOnly status={task.enabled ? 'succeeded' : 'stopped'} className="relative -mr-1">
          {task.enabled ? '已启用' : '已禁用'}
        </StatusDot>
      }
      title={name}
      actions={
        <div className="flex items-center gap-2">
          <TaskSwitch task={task} list={list} />
          <Menu
            align="end"
            trigger={<IconButton label="任务操作" icon={<Ellipsis />} />}
            entries={[
              { label: '编辑', icon: <Pencil />, onSelect: () => onEdit(task) },
              { label: '删除', icon: <Trash2 />, danger: true, onSelect: () => list.remove(task) },
            ]}
          />
        </div>
      }
      footer={
        <>
          <span className="text-muted-foreground text-xs tabular-nums">
            {/* A task that is off keeps the time of its last plan. */}
            下次运行：{task.enabled && task.nextRunTime ? formatScheduledTime(task.nextRunTime) : '未设置'}
          </span>
          <Badge>{getTaskKind(task)}</Badge>
        </>
      }
    >
      <EllipsisText className="mt-1 text-muted-foreground">{summary.filter(Boolean).join(' · ')}</EllipsisText>
      {task.lastRun && (
        <p className="mt-2 flex items-center gap-1.5 text-muted-foreground text-xs">
          上次运行：
          <RunOutcome run={task.lastRun} />
        </p>
      )}
    </Card>
  )
})
