/*
 * Turns the state of the execution store into rows for the panel and a status into its dot and
 * text. The functions only read what they are given; rows follow the insertion order of the maps,
 * so that order is what shows on screen.
 */
import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import type { RunQueueItem, RunTriggerType } from '../../../common/apps/run-queue'
import { type AppExecutionStoreState, stateKey } from '../../shell/stores/app-execution-store'
import { isActiveStatus } from '../../shell/stores/run-messages'
import type { StatusDotProps } from '../../ui'

type Runs = Pick<AppExecutionStoreState, 'executionStates' | 'appNameMap' | 'queueMap'>

export interface RunningRow {
  /** See `stateKey`. */
  key: string
  appCode: string
  name: string
  wkpCode: string
  status: AppStatus
  source?: RunTriggerType
}

export interface WaitingRow {
  item: RunQueueItem
  /** From 1 within the partner. */
  place: number
}

/** One app in progress for each partner. The queues know best; without any word of them, the reported states count. */
export function runningRows({ executionStates, appNameMap, queueMap }: Runs): RunningRow[] {
  // Keyed by partner: a later entry replaces an earlier one of the same partner but keeps its
  // place in the order.
  const rows = new Map<string, RunningRow>()
  for (const { appCode, appName, wkpCode, status, triggerType } of [...queueMap.values()].flat()) {
    if (status !== 'running') continue
    const key = stateKey(appCode, wkpCode)
    // May be left over from an earlier run: a status like `FAILED` does not count for an item the
    // queue calls running, which then shows as waiting.
    const reported = executionStates.get(key)?.status
    rows.set(wkpCode, {
      key,
      appCode,
      name: appName || appNameMap.get(appCode) || appCode,
      wkpCode,
      status: reported !== undefined && isActiveStatus(reported) ? reported : APP_STATUS.WAITING,
      source: triggerType,
    })
  }
  // One running item in any queue is enough to pass over the reported states. Queues that hold
  // only waiting items, or none, lead on to them.
  if (rows.size > 0) return [...rows.values()]
  for (const [key, { appCode: code, wkpCode, status }] of executionStates) {
    if (!isActiveStatus(status)) continue
    // Without a code in the state, the map key has to serve.
    const appCode = code || key
    rows.set(wkpCode, { key, appCode, name: appNameMap.get(appCode) || appCode, wkpCode, status })
  }
  return [...rows.values()]
}

/**
 * Filters before it numbers, so a running item takes no place: running a, waiting b and c give b 1
 * and c 2.
 */
export const waitingRows = ({ queueMap }: Pick<Runs, 'queueMap'>): WaitingRow[] =>
  [...queueMap.values()].flatMap(queue =>
    queue.filter(({ status }) => status === 'waiting').map((item, index) => ({ item, place: index + 1 })),
  )

const BADGES: Record<AppStatus, { dot: StatusDotProps['status']; text: string }> = {
  [APP_STATUS.WAITING]: { dot: 'waiting', text: '等待中' },
  [APP_STATUS.RUNNING]: { dot: 'running', text: '执行中' },
  [APP_STATUS.SUCCESS]: { dot: 'succeeded', text: '已完成' },
  [APP_STATUS.FAILED]: { dot: 'failed', text: '失败' },
  [APP_STATUS.CANCELLED]: { dot: 'stopped', text: '已取消' },
  [APP_STATUS.STOPPING]: { dot: 'running', text: '停止中' },
}

/** States come from the executor as they are. */
export const statusBadge = (status: AppStatus) => BADGES[status] ?? BADGES[APP_STATUS.WAITING]
