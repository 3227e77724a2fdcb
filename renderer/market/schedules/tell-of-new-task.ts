import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { appToast } from '../../shell/feedback/toast'

/** A new task is off unless the user has switched it on; without a word they would wait for it in vain. */
export function tellOfNewTask({ enabled }: ScheduledTask, enable: () => Promise<void>): void {
  if (enabled) appToast.success('已创建')
  else appToast.finished('已保存，尚未启用', { label: '立即启用', onClick: () => void enable() })
}
