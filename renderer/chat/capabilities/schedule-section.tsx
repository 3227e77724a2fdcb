/*
 * Lists the scheduled tasks of a chat and offers two ways to create one. The `schedules` store
 * holds the tasks, the error and the sets of task ids with a request under way; rows read from it
 * and call it, and keep no state themselves. Creating by hand opens the store's editor, while
 * creating by conversation only writes a draft into the composer, so no task exists until the user
 * goes on from there.
 */
import { CalendarClock, CalendarPlus, MessageSquareText, Pencil, Trash2 } from 'lucide-react'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { IconButton } from '../../ui'
import { focusComposer } from '../composer/focus-composer'
import type { PartnerChat } from '../page/state/partner-chat'
import { getTaskTitle, type SchedulesStore } from '../page/state/schedules'
import { CapabilityAddPopover } from './capability-add-popover'
import { CapabilityRow, CapabilitySection, SHOWN_ON_HOVER } from './capability-section'
import { NamedSwitch } from './named-switch'

/**
 * `as const` keeps each key a literal type, so `create[kind.key]` is checked: a kind added here
 * needs a function of the same name in `create`.
 */
const SCHEDULE_CREATE_KINDS = [
  { key: 'manual', label: '手动创建', icon: <CalendarPlus /> },
  { key: 'conversation', label: '对话创建', icon: <MessageSquareText /> },
] as const

/**
 * One element serves the section's items and the rows alike, since React elements are never
 * changed once made.
 */
const GLYPH = (
  <span className="flex size-6 shrink-0 items-center justify-center rounded-[5px] bg-foreground-5 text-muted-foreground">
    <CalendarClock className="size-3.5" />
  </span>
)

export function ScheduleSection({ chat: { schedules, draft }, index }: { chat: PartnerChat; index: number }) {
  const tasks = usePageState(schedules, state => state.tasks)
  const create = {
    // Opened without a task for a new one; the pencil in a row passes its task to the same editor.
    manual: () => schedules.openEditor(),
    conversation() {
      // The text is filled in first, then the composer gets the focus, so the user can edit it at
      // once.
      draft.fillScheduleConversationDraft()
      focusComposer()
      appToast.success('已填入对话框')
    },
  }
  const entries = SCHEDULE_CREATE_KINDS.map(kind => ({ ...kind, onPick: create[kind.key] }))
  return (
    <CapabilitySection
      label="值守任务"
      index={index}
      items={tasks.map(task => ({ key: task.id, title: getTaskTitle(task), glyph: GLYPH }))}
      empty="让数字伙伴按计划自动执行任务"
      add={<CapabilityAddPopover addLabel="选择定时任务创建方式" title="创建值守任务" entries={entries} />}
      error={usePageState(schedules, state => state.error)}
      onRetry={() => schedules.loadScheduledTasks()}
    >
      {tasks.map(task => (
        <TaskRow key={task.id} schedules={schedules} task={task} />
      ))}
    </CapabilitySection>
  )
}

/**
 * A component of its own because it calls hooks for its task: called inside the `map` above, their
 * number would change with the number of tasks, which React forbids. The two flags are separate,
 * so a deletion spins the bin and a toggle the switch. `enabled` is a number, and 1 alone shows as
 * on.
 */
function TaskRow({ schedules, task }: { schedules: SchedulesStore; task: ScheduledTask }) {
  const title = getTaskTitle(task)
  const isToggling = usePageState(schedules, state => state.togglingTaskIds.has(task.id))
  const isDeleting = usePageState(schedules, state => state.deletingTaskIds.has(task.id))
  return (
    <CapabilityRow glyph={GLYPH} name={title}>
      <IconButton
        size="xs"
        label={`编辑${title}`}
        tooltip="编辑任务"
        icon={<Pencil />}
        className={SHOWN_ON_HOVER}
        onClick={() => schedules.openEditor(task)}
      />
      <IconButton
        size="xs"
        label={`删除${title}`}
        tooltip="删除任务"
        icon={<Trash2 />}
        loading={isDeleting}
        className={`${SHOWN_ON_HOVER} mr-1`}
        onClick={() => schedules.remove(task)}
      />
      <NamedSwitch
        name={title}
        isOn={task.enabled === 1}
        busy={isToggling}
        onToggle={on => schedules.toggle(task, on)}
      />
    </CapabilityRow>
  )
}
