/*
 * Turns the last known state of an app's run into a coloured dot with a label. The store is read
 * by a key made of app and workspace code, and `describeRunStatus` maps status and warnings to
 * what is shown. The label serves as both tooltip and accessible name, since the dot itself
 * carries no visible text.
 */
import { APP_STATUS, DONE_WITH_GAPS } from '../../../common/apps/run-log'
import { appExecutionStore, stateKey } from '../../shell/stores/app-execution-store'
import { usePageState } from '../../shell/stores/page-store'
import { isActiveStatus } from '../../shell/stores/run-messages'
import { StatusDot, type StatusDotProps, Tooltip } from '../../ui'

type RunStatus = (typeof APP_STATUS)[keyof typeof APP_STATUS]

/** A run that was stopped is no failure. */
export function describeRunStatus(
  status: RunStatus | undefined,
  warnings: readonly string[] = [],
): { tone: StatusDotProps['status']; label: string } {
  // Has to come before the plain success below, which would otherwise hide the warnings. Two
  // warnings `a` and `b` end the label as `a；b`.
  if (status === APP_STATUS.SUCCESS && warnings.length > 0)
    return { tone: 'waiting', label: `上次运行${DONE_WITH_GAPS}：${warnings.join('；')}` }
  if (status === APP_STATUS.SUCCESS) return { tone: 'succeeded', label: '上次运行成功' }
  if (status === APP_STATUS.FAILED) return { tone: 'failed', label: '上次运行失败' }
  if (status !== undefined && isActiveStatus(status)) return { tone: 'running', label: '运行中' }
  // Reached with no recorded run and with any status that is neither a success, a failure nor
  // active.
  return { tone: 'stopped', label: '空闲' }
}

export function AppStatusDot({ appCode, wkpCode }: { appCode: string; wkpCode: string }) {
  const key = stateKey(appCode, wkpCode)
  // No more than these two: a run's log changes the store many times a second.
  const status = usePageState(appExecutionStore, state => state.executionStates.get(key)?.status)
  // Undefined while nothing is recorded; the default of `describeRunStatus` then makes it an empty
  // list.
  const warnings = usePageState(appExecutionStore, state => state.executionStates.get(key)?.warnings)
  const { tone, label } = describeRunStatus(status, warnings)
  return (
    <Tooltip content={label}>
      <span role="img" aria-label={label} className="relative flex size-5 shrink-0 items-center justify-center">
        <StatusDot status={tone} dotOnly>
          {label}
        </StatusDot>
      </span>
    </Tooltip>
  )
}
