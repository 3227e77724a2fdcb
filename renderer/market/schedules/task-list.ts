/*
 * Loads the scheduled tasks in pages of 40 and sends the user's changes to the main process.
 * Replies carry a success flag, so each method checks it besides any rejected call. A toggle
 * changes one row in place, while deleting and saving load the list again, as they can alter
 * totals and order.
 */
import { scheduledTask } from '../../../common/ipc/channels/apps'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { call } from '../../shell/bridge/call'
import { confirm } from '../../shell/feedback/confirm'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { PagedList } from '../lists/paged-list'
import { getTaskName, type ScheduledTaskEditorData, toScheduledTaskInput } from './task-records'
import { tellOfNewTask } from './tell-of-new-task'

const PAGE_SIZE = 40
const LIST_FAILURE = '获取定时任务失败'

interface TaskQuery {
  taskName?: string
  /** -1 stands for both. */
  enabled: -1 | 0 | 1
}

/** The user's scheduled tasks, and the changes that the page makes to them. */
export class TaskList extends PagedList<ScheduledTask, TaskQuery> {
  constructor() {
    super(readPage, ({ id }) => id, PAGE_SIZE)
  }

  /** The switch moves when the main process has agreed. Its push then brings the rest. */
  async toggle({ id }: ScheduledTask, enabled: boolean) {
    try {
      // A refusal is thrown into the `catch` below, so it and a failed call end in the same toast,
      // and the row keeps its old state.
      const reply = await call(scheduledTask.toggle, { id, enabled })
      if (!reply.success) throw new Error(reply.error)
      // A row that no longer fits the filter gives way. With the filter on 1, switching a task off
      // compares 1 with 1 and passes undefined for the row; with -1 neither comparison holds, and
      // the row takes the new data.
      const isFilteredOut = this.query?.enabled === (enabled ? 0 : 1)
      this.change(id, isFilteredOut ? undefined : reply.data)
    } catch (error) {
      appToast.error(failureText(error, '操作失败'))
    }
  }

  remove(task: ScheduledTask) {
    return confirm({
      title: '删除定时任务',
      description: `确定要删除「${getTaskName(task)}」吗？`,
      confirmLabel: '删除',
      intent: 'destructive',
      // Runs after the user has agreed. A refused deletion leaves the list as it is.
      onConfirm: async () => {
        const { success, error } = await call(scheduledTask.delete, { id: task.id })
        if (!success) return appToast.error(error || '删除失败')
        appToast.success('已删除')
        void this.reload()
      },
    })
  }

  /** False when it was refused, which the user is told. */
  async save(record: ScheduledTaskEditorData): Promise<boolean> {
    const { id } = record
    const input = toScheduledTaskInput(record)
    // The id decides between update and create. `toScheduledTaskInput` strips it, so an update
    // puts it back. A rejected call is not caught here and reaches the caller.
    const reply = await (id ? call(scheduledTask.update, { ...input, id }) : call(scheduledTask.create, input))
    if (reply.success) {
      if (id) appToast.success('已更新')
      else tellOfNewTask(reply.data, () => this.toggle(reply.data, true))
      void this.reload()
    } else appToast.error(reply.error || (id ? '更新失败' : '创建失败'))
    return reply.success
  }
}

async function readPage(query: TaskQuery, pageNo: number, pageSize: number) {
  // A rejected call and a refused one give the same message, with the detail kept as the cause.
  const reply = await call(scheduledTask.list, { ...query, pageNo, pageSize }).catch(cause => {
    throw new Error(LIST_FAILURE, { cause })
  })
  if (!reply.success) throw new Error(LIST_FAILURE, { cause: reply.error })
  return { rows: reply.data, total: reply.totalCount, hasMore: reply.hasNextPage }
}
