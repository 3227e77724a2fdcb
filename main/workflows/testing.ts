/*
 * Builds the fixtures for workflow tests: a manifest factory, a bridge whose runs are scripted,
 * and two partners in an in-memory database. `openPartners` opens the database, fills the cache
 * with both workspaces and their apps, and wires the manifest service, the bridge and the catalog
 * around that one cache. The bridge notes a submission and keeps the state of its run in a map,
 * which `getAppRunResult` reads and `end` overwrites. A run therefore stays `running` until the
 * test ends it.
 */
import type { AppRunReceipt, AppRunRequest, AppRunResult, AppRunSubmission } from '../../common/apps/app-runs'
import type { RunQueueItem } from '../../common/apps/run-queue'
import type { AppManifestV2 } from '../../common/workflows/app-manifest'
import { AppManifestService } from '../apps/bridge/app-manifest-service'
import { NOTHING_KNOWN } from '../apps/bridge/run-status'
import { withoutRuns } from '../apps/bridge/testing'
import { WorkspaceBridgeService } from '../apps/bridge/workspace-bridge-service'
import { RunLogRepository } from '../apps/run-logs/run-log-repository'
import { RunLogService } from '../apps/run-logs/run-log-service'
import { WorkspaceCacheRepository } from '../apps/workspaces/workspace-cache-repository'
import { DatabaseRuntime } from '../store/database-runtime'
import { AppCatalogService } from './catalog/app-catalog'

/** A valid manifest. Inputs and outputs are named, and are plain texts. */
export function manifestWith(
  {
    required = [],
    optional = [],
    outputs = ['result'],
  }: Partial<Record<'required' | 'optional' | 'outputs', string[]>> = {},
  more: Partial<AppManifestV2> = {},
): AppManifestV2 {
  // Optional inputs build on this too and add a default, so `city` gets `default city`. What
  // `more` holds replaces whole top-level fields: an `inputContract` given there discards both
  // `required` and `optional`.
  const input = (name: string) => ({ name, type: 'text', description: '输入' })
  return {
    manifestVersion: '2',
    appName: '测试',
    summary: '测试',
    whenToUse: ['要用时'],
    whenNotToUse: ['不该用时'],
    triggerHints: { examples: ['举例'] },
    inputContract: {
      required: required.map(input),
      optional: optional.map(name => ({ ...input(name), default: `default ${name}` })),
    },
    orchestration: { param_mapping: [] },
    resultContract: { outputs: outputs.map(name => ({ name, type: 'text' })) },
    ...more,
  }
}

/** The real bridge, except that its runs end when and how a test says. */
class ScriptedBridge extends WorkspaceBridgeService {
  /** Their task ids are "t1", "t2" and so on. */
  readonly submitted: AppRunRequest[] = []
  /**
   * An id without an entry here makes `getAppRunResult` resolve to null.
   */
  readonly taskStates = new Map<string, Pick<AppRunResult, 'status' | 'receipt'>>()
  browserStops = 0

  /**
   * An unknown app throws before anything is noted, so a refused submission uses up no task id.
   */
  override async runApp(request: AppRunRequest): Promise<AppRunSubmission> {
    const app = this.getAppCapability(request.wkpCode, request.appCode)
    if (!app) throw new Error('工作区应用不存在')
    // `push` returns the new length, which makes the first request "t1".
    const taskId = `t${this.submitted.push(request)}`
    // Set before the id is handed out, so that a caller who asks at once finds a running run and
    // not null.
    this.taskStates.set(taskId, { status: 'running', receipt: null })
    return { taskId, status: 'running', queuePosition: null, queueItem: queueItem(taskId), app }
  }

  override async getAppRunResult(taskId: string): Promise<AppRunResult | null> {
    const result = this.taskStates.get(taskId)
    // The state is spread last, so its status and receipt win over the defaults in
    // `NOTHING_KNOWN`.
    return result ? { ...NOTHING_KNOWN, taskId, source: 'log', logContent: null, ...result } : null
  }

  override async stopWorkspaceBrowser() {
    this.browserStops++
    return { status: 'success' } as const
  }

  /** With outputs, or with an error text. */
  end(
    taskId: string,
    outcome: AppRunReceipt['outputs'] | string,
    status?: AppRunResult['status'],
    warnings: string[] = [],
  ): void {
    // The type of the outcome picks the case: `'boom'` gives a failed receipt with that error and
    // no outputs, `{ result: 'x' }` a successful one with those outputs.
    const hasFailed = typeof outcome === 'string'
    const receipt: AppRunReceipt = {
      taskId,
      appCode: '',
      executedAt: '',
      status: hasFailed ? 'failed' : 'success',
      summary: hasFailed ? { error: outcome } : {},
      outputs: hasFailed ? {} : outcome,
      warnings,
      stagedOutputs: [],
    }
    // A given `status` changes the run but not its receipt: `end('t1', {}, 'failed')` leaves a
    // receipt that says `success`.
    this.taskStates.set(taskId, { status: status ?? (hasFailed ? 'failed' : 'completed'), receipt })
  }
}

export const queueItem = (id: string, appCode = 'other'): RunQueueItem => ({
  id,
  appCode,
  appName: appCode,
  wkpCode: 'W1',
  triggerType: 'manual',
  runParams: '{}',
  userDir: '',
  remoteDebugPort: 1,
  is_close_chrome: 1,
  addedAt: '',
  status: 'running',
})

/** The partners "W1" and "W2" in a database of their own, both with the given apps. An app is named like its code. */
export async function openPartners(manifests: Record<string, unknown> = {}) {
  const database = DatabaseRuntime.open(':memory:')
  const cache = new WorkspaceCacheRepository(database, '/deliveries')
  const partners = ['W1', 'W2']
  await cache.syncWorkspaces(partners.map(wkpCode => ({ wkpCode, wkpName: wkpCode, ownerDir: wkpCode })))
  // Crosses the apps with the partners, so two apps give four instances. The manifests are
  // `unknown` so that a test can also store an invalid one.
  const setApps = (apps: Record<string, unknown>) =>
    cache.syncAppInstances(
      Object.entries(apps).flatMap(([appCode, manifest]) =>
        partners.map(wkpCode => ({
          appCode,
          wkpCode,
          appName: appCode,
          source: 0,
          manifest: JSON.stringify(manifest),
        })),
      ),
    )
  await setApps(manifests)

  /** A test may change these at any time. Without a template the cloud knows none. */
  const world = { queue: [] as RunQueueItem[], template: undefined as object | undefined }
  const runLogs = new RunLogRepository(database, () => 'ann')
  const manifestService = new AppManifestService(cache)
  // The queue is handed over as a function that reads `world.queue` when called, so a test may
  // assign a whole new array. Only "W1" has a queue.
  const bridge = new ScriptedBridge({
    ...withoutRuns(() => [{ wkpCode: 'W1', queue: world.queue }]),
    cache,
    runLogs: new RunLogService(runLogs),
    manifests: manifestService,
    deliveryRoot: '/deliveries',
    cloud: {
      // Without a template `JSON.stringify` returns undefined, so the reply still reports success
      // but carries no `runParams`.
      request: async () => ({ code: 'success', msg: '', result: { runParams: JSON.stringify(world.template) } }),
    },
  })
  return { database, cache, runLogs, bridge, world, setApps, catalog: new AppCatalogService(bridge, manifestService) }
}
