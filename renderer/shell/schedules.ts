import { scheduledTask } from '../../common/ipc/channels/apps'
import type { ScheduledTask, ScheduledTaskQuery } from '../../common/workflows/scheduled-task'
import { call } from './bridge/call'

const MAX_PAGE = 100

/** The user's scheduled tasks that are switched on. */
export async function listRunningSchedules(filter: Pick<ScheduledTaskQuery, 'wkpCode'> = {}): Promise<ScheduledTask[]> {
  const running: ScheduledTask[] = []
  for (let pageNo = 1, more = true; more; pageNo += 1) {
    const page = await call(scheduledTask.list, { ...filter, enabled: 1, pageNo, pageSize: MAX_PAGE })
    if (!page.success) throw new Error(page.error)
    running.push(...page.data)
    more = page.hasNextPage
  }
  return running
}

/** For tasks whose partner or app is gone: each further run would fail. */
export async function stopSchedules(tasks: readonly ScheduledTask[]): Promise<void> {
  for (const { id } of tasks) {
    const reply = await call(scheduledTask.toggle, { id, enabled: 0 })
    if (!reply.success) throw new Error(reply.error)
  }
}
