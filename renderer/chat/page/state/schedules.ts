/*
 * Holds one partner's scheduled tasks and carries out the user's changes to them. No change is
 * patched into the list here: saving, toggling and deleting each send a call and, once it has
 * succeeded, load the list again. A push about the same partner leads to the same load, so changes
 * made elsewhere arrive by that path too. A failed load is kept in the state, while a failed
 * change is told in a toast.
 */
import { scheduledTask } from '../../../../common/ipc/channels/apps'
import { pushes } from '../../../../common/ipc/channels/pushes'
import type { ScheduledTask } from '../../../../common/workflows/scheduled-task'
import {
  type ScheduledTaskEditorData,
  tellOfNewTask,
  toScheduledTaskEditorData,
  toScheduledTaskInput,
} from '../../../market/index'
import { call, onPush } from '../../../shell/bridge/call'
import { confirm } from '../../../shell/feedback/confirm'
import { failureText } from '../../../shell/feedback/error-text'
import { appToast } from '../../../shell/feedback/toast'
import { LiveStore } from '../../../shell/stores/live-store'

interface SchedulesState {
  /** The newest ones: the first page of the list. */
  tasks: ScheduledTask[]
  /** Why the last load failed. The tasks of the one before stay. */
  error: string
  /**
   * Ids whose toggle is under way, the reload after it included.
   */
  togglingTaskIds: Set<string>
  deletingTaskIds: Set<string>
  /** The open editor; without `data` for a new task. */
  editor: { data?: ScheduledTaskEditorData } | null
}

/**
 * Uses `||`, so an empty name falls through to the next: taskName '' with targetName 'Report'
 * gives 'Report'. With all three empty the result is falsy, and callers have to supply their own
 * substitute.
 */
const nameOf = ({ taskName, targetName, appName }: ScheduledTask) => taskName || targetName || appName

export const getTaskTitle = (task: ScheduledTask): string => nameOf(task) || '未命名任务'

/** The partner's scheduled tasks, whoever changes them. */
export class SchedulesStore extends LiveStore<SchedulesState> {
  constructor(private readonly wkpCode: string) {
    super({ tasks: [], error: '', togglingTaskIds: new Set(), deletingTaskIds: new Set(), editor: null })
  }

  protected begin(life: AbortSignal) {
    // The push names a partner, and those about others are ignored.
    const stop = onPush(pushes.scheduledTaskChanged, ({ wkpCode }) => {
      if (wkpCode === this.wkpCode) void this.loadScheduledTasks()
    })
    life.addEventListener('abort', stop)
    void this.loadScheduledTasks()
  }

  loadScheduledTasks() {
    return this.takeLatest(
      'tasks',
      call(scheduledTask.list, { wkpCode: this.wkpCode }),
      reply => {
        if (!reply.success) throw new Error(reply.error)
        this.set(next => Object.assign(next, { tasks: reply.data, error: '' }))
      },
      error => {
        console.error('加载定时任务失败:', error)
        this.set(next => Object.assign(next, { error: '加载值守任务失败' }))
      },
    )
  }

  /** Without a task, for a new one. */
  openEditor(task?: ScheduledTask) {
    this.set(next => {
      // Called without a task, this still stores an object, `{ data: undefined }`; only null means
      // closed. A task without any name opens with an undefined name, so that the placeholder
      // title can't be saved as a real one.
      next.editor = { data: task && { ...toScheduledTaskEditorData(task), taskName: nameOf(task) || undefined } }
    })
  }

  closeEditor() {
    this.set(next => {
      next.editor = null
    })
  }

  /** The editor stays open with its input unless the task was stored. */
  async save(record: ScheduledTaskEditorData) {
    const { id } = record
    const verb = id ? '更新' : '创建'
    // The record's own partner code wins; an empty one is filled with this store's.
    const input = toScheduledTaskInput({ ...record, wkpCode: record.wkpCode || this.wkpCode })
    try {
      const reply = await (id ? call(scheduledTask.update, { ...input, id }) : call(scheduledTask.create, input))
      // Returns before the editor is closed, which keeps the input for another try.
      if (!reply.success) return appToast.error(reply.error || `${verb}失败`)
      if (id) appToast.success('已更新')
      else tellOfNewTask(reply.data, () => this.toggle(reply.data, true))
      this.closeEditor()
      await this.loadScheduledTasks()
    } catch (error) {
      console.error(`${verb}值守任务失败:`, error)
      appToast.error(failureText(error, `${verb}值守任务失败`))
    }
  }

  /** The switch moves when the reloaded list says so. */
  async toggle({ id }: ScheduledTask, enabled: boolean) {
    this.set(next => next.togglingTaskIds.add(id))
    try {
      const reply = await call(scheduledTask.toggle, { id, enabled })
      // Thrown so that a refusal ends in the same catch as a call that failed.
      if (!reply.success) throw new Error(reply.error)
      appToast.success(enabled ? '任务已开启' : '任务已关闭')
      await this.loadScheduledTasks()
    } catch (error) {
      console.error('切换值守任务状态失败:', error)
      appToast.error(failureText(error, '操作失败'))
    } finally {
      // Runs after the reload, so the mark goes only when the list has been asked for again, and
      // goes after a failure too.
      this.set(next => next.togglingTaskIds.delete(id))
    }
  }

  async remove(task: ScheduledTask) {
    const { id } = task
    const description = `确定要删除「${getTaskTitle(task)}」吗？`
    const question = { title: '删除值守任务', description, confirmLabel: '删除', signal: this.lifeSignal }
    if (!(await confirm({ ...question, intent: 'destructive' }))) return
    // Marked only after the user has agreed; a declined question leaves nothing to clear.
    this.set(next => next.deletingTaskIds.add(id))
    try {
      const reply = await call(scheduledTask.delete, { id })
      if (!reply.success) throw new Error(reply.error)
      appToast.success('已删除')
      await this.loadScheduledTasks()
    } catch (error) {
      console.error('删除值守任务失败:', error)
      appToast.error(failureText(error, '删除失败'))
    } finally {
      this.set(next => next.deletingTaskIds.delete(id))
    }
  }
}
