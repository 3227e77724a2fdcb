/*
 * Checks how the rows of the running panel are made: first from the queues, then from the reported
 * states alone. Small builders fill in the fields that do not matter here.
 */
import { expect, it } from 'vitest'
import { APP_STATUS, type AppStatus } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { type AppExecutionState, stateKey } from '../../shell/stores/app-execution-store'
import { runningRows, waitingRows } from './running-rows'

const item = (wkpCode: string, appCode: string, status: RunQueueItem['status']): RunQueueItem => ({
  id: `${wkpCode}-${appCode}`,
  wkpCode,
  appCode,
  appName: `App ${appCode}`,
  status,
  triggerType: 'agent',
  runParams: '',
  userDir: '',
  remoteDebugPort: 0,
  is_close_chrome: 1,
  addedAt: '',
})

const states = (...runs: [wkpCode: string, appCode: string, status: AppStatus][]) =>
  new Map<string, AppExecutionState>(
    runs.map(([wkpCode, appCode, status]) => [
      stateKey(appCode, wkpCode),
      { wkpCode, appCode, status, logs: [], results: [], startTime: 0 },
    ]),
  )

it('shows what the queues run, in the order of the partners, and numbers what waits for each', () => {
  const runs = {
    // Codes of digits alone must not be sorted.
    queueMap: new Map([
      ['20', [item('20', 'a', 'running'), item('20', 'b', 'waiting'), item('20', 'c', 'waiting')]],
      ['3', [item('3', 'a', 'running'), item('3', 'd', 'waiting')]],
      ['1', []],
    ]),
    executionStates: states(
      ['20', 'a', APP_STATUS.RUNNING],
      ['3', 'a', APP_STATUS.FAILED],
      ['1', 'x', APP_STATUS.RUNNING],
    ),
    appNameMap: new Map(),
  }
  // Partner '1' has a running state but an empty queue, so it gets no row: one running queue item
  // is enough to leave the reported states aside.
  expect(runningRows(runs).map(({ key, name, status }) => [key, name, status])).toEqual([
    ['20|a', 'App a', APP_STATUS.RUNNING],
    // The last state is that of an earlier run.
    ['3|a', 'App a', APP_STATUS.WAITING],
  ])
  // The running item takes no number, so 'b' is first for partner '20', and partner '3' starts
  // from 1 again.
  expect(waitingRows(runs).map(({ item: { id }, place }) => [id, place])).toEqual([
    ['20-b', 1],
    ['20-c', 2],
    ['3-d', 1],
  ])
})

it('falls back to the reported states, the latest of each partner', () => {
  const executionStates = states(
    ['2', 'a', APP_STATUS.RUNNING],
    ['1', 'a', APP_STATUS.STOPPING],
    ['2', 'b', APP_STATUS.WAITING],
    ['2', 'c', APP_STATUS.SUCCESS],
  )
  // For partner '2', 'c' is finished and skipped, and 'b' replaces 'a' but keeps its place before
  // partner '1'. Only 'b' has a name in the map; 'a' shows its code.
  const rows = runningRows({ queueMap: new Map(), executionStates, appNameMap: new Map([['b', '对账']]) })
  expect(rows.map(({ key, name }) => [key, name])).toEqual([
    ['2|b', '对账'],
    ['1|a', 'a'],
  ])
})
