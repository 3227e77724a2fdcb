/*
 * Joins the cached partners and apps with the live queues and running instances, and answers with
 * summaries, details or one partner's status. The list and detail methods pass the cached rows
 * through a function that holds one reading of the runs, then shape each partner with its rows.
 * The lookup methods read queues and instances afresh on each call. Two calls can therefore
 * disagree when a run moves on between them.
 */
import type { RunQueueItem, RunQueueSnapshot } from '../../../common/apps/run-queue'
import type {
  BusinessWorkspace,
  RunningAppInstance,
  WorkspaceAppCapability,
  WorkspaceBridgeDetail,
  WorkspaceBridgeSummary,
  WorkspaceRunStatus,
} from '../../../common/apps/workspace-apps'
import type { ExecutionService } from '../queue/execution-service'
import { groupByWorkspace, type InstalledApp } from '../workspaces/app-instance-rows'
import type { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'

/** Who knows the runs that the executor is working on. */
export interface RunningApps {
  getRunningInstances(): RunningAppInstance[]
}

type RunState = Pick<WorkspaceAppCapability, 'executionState' | 'queueItem' | 'runningInstance'>

/** Partners and their apps together with what they are doing. Nothing is kept: each answer shows one moment. */
export class WorkspaceReadModel {
  constructor(
    private readonly cache: Pick<
      WorkspaceCacheRepository,
      'getWorkspace' | 'getWorkspaces' | 'getInstalledApps' | 'getAppInstances' | 'getAppInstancesByWorkspace'
    >,
    private readonly execution: Pick<ExecutionService, 'getAllQueues'>,
    private readonly runningApps: RunningApps,
  ) {}

  listSummaries(): WorkspaceBridgeSummary[] {
    // The outer call reads the runs once, and the function it returns maps the rows. Calling it
    // per app would read the queues again each time and could mix two moments in one answer.
    const apps = groupByWorkspace(this.cache.getInstalledApps().map(this.addRunState()))
    return this.cache.getWorkspaces().map(workspace => toSummary(workspace, apps.get(workspace.wkpCode) ?? []))
  }

  listDetails(): WorkspaceBridgeDetail[] {
    const apps = groupByWorkspace(this.cache.getAppInstances().map(this.addRunState()))
    return this.cache.getWorkspaces().map(workspace => toDetail(workspace, apps.get(workspace.wkpCode) ?? []))
  }

  findDetail(wkpCode: string): WorkspaceBridgeDetail | null {
    const workspace = this.cache.getWorkspace(wkpCode)
    return workspace && toDetail(workspace, this.cache.getAppInstancesByWorkspace(wkpCode).map(this.addRunState()))
  }

  findStatus(wkpCode: string): WorkspaceRunStatus | null {
    const workspace = this.cache.getWorkspace(wkpCode)
    if (!workspace) return null
    const queue = this.queueOf(wkpCode)
    const runningApps = this.runningInstances().filter(instance => instance.wkpCode === wkpCode)
    // Whatever is in the queue but not waiting counts as running further down.
    const queuedTaskCount = queue.filter(item => item.status === 'waiting').length
    const busy = queue.length > 0 || runningApps.length > 0
    // A run can be in the queue and among the instances at once, so the larger count is taken, not
    // the sum. With three items, two of them waiting, and one instance, that is max(1, 1) = 1. An
    // empty queue with one instance still gives busy and a count of 1.
    return {
      wkpCode,
      wkpName: workspace.wkpName,
      busy,
      state: busy ? 'busy' : 'idle',
      queueLength: queue.length,
      queuedTaskCount,
      runningTaskCount: Math.max(queue.length - queuedTaskCount, runningApps.length),
      queue,
      runningApps,
    }
  }

  queueOf(wkpCode: string): RunQueueItem[] {
    return this.queues().find(snapshot => snapshot.wkpCode === wkpCode)?.queue ?? []
  }

  runningInstances(): RunningAppInstance[] {
    return this.runningApps.getRunningInstances()
  }

  findRunningInstance(taskId: string): RunningAppInstance | null {
    return this.runningInstances().find(instance => instance.taskId === taskId) ?? null
  }

  findQueueTask(taskId: string): RunQueueItem | undefined {
    return this.queues()
      .flatMap(({ queue }) => queue)
      .find(item => item.id === taskId)
  }

  /**
   * Counts from 1 among the waiting items only. A running or unknown task gives index -1, so 0,
   * which becomes null.
   */
  queuePositionOf(wkpCode: string, taskId: string): number | null {
    const waiting = this.queueOf(wkpCode).filter(item => item.status === 'waiting')
    return waiting.findIndex(item => item.id === taskId) + 1 || null
  }

  private queues(): RunQueueSnapshot[] {
    return this.execution.getAllQueues().queues
  }

  /** Reads the runs of this moment once and adds them to each app that is given. */
  private addRunState(): <A extends InstalledApp>(app: A) => A & RunState {
    const items = new Map<string, RunQueueItem>()
    for (const item of this.queues().flatMap(({ queue }) => queue)) {
      // A running item keeps its place against whatever follows, while a waiting one gives way to
      // the next with the same key. Waiting A, running B, waiting C leaves B.
      if (items.get(keyOf(item))?.status !== 'running') items.set(keyOf(item), item)
    }
    const instances = new Map(this.runningInstances().map(instance => [keyOf(instance), instance]))
    return app => {
      const queueItem = items.get(keyOf(app)) ?? null
      const runningInstance = instances.get(keyOf(app)) ?? null
      // An instance outweighs the queue: an app with one is running even if its queue item still
      // waits or there is none.
      const isRunning = runningInstance !== null || queueItem?.status === 'running'
      return {
        ...app,
        executionState: isRunning ? 'running' : queueItem ? 'queued' : 'idle',
        queueItem,
        runningInstance,
      }
    }
  }
}

/**
 * The separator keeps pairs apart that would join to the same text, such as "a" with "bc" and "ab"
 * with "c".
 */
const keyOf = ({ wkpCode, appCode }: { wkpCode: string; appCode: string }): string => `${wkpCode}::${appCode}`

function toSummary(workspace: BusinessWorkspace, apps: readonly RunState[]): WorkspaceBridgeSummary {
  // Leaves the debug port out of the answer. Details are built on the summary, so they lack it
  // too.
  const { remoteDebugPort: _, ...shown } = workspace
  const count = (state: RunState['executionState']) => apps.filter(app => app.executionState === state).length
  return { ...shown, appCount: apps.length, runningAppCount: count('running'), queuedAppCount: count('queued') }
}

const toDetail = (workspace: BusinessWorkspace, apps: WorkspaceAppCapability[]): WorkspaceBridgeDetail => ({
  ...toSummary(workspace, apps),
  apps,
})
