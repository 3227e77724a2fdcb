/*
 * Answers the requests of the workspace bridge channels by calling the given service. Each handler
 * passes its work to `outcomeOf` together with its channel and a failure message, and the work
 * returns either `success: true` with the data or `success: false` with an error text. A lookup
 * that finds nothing is therefore an ordinary answer and not a thrown error. The two lookups of a
 * run by its task id also write a debug entry, whether or not the run was found.
 */
import type { AppRunResult } from '../../common/apps/app-runs'
import { workspaceBridge as channels } from '../../common/ipc/channels/workspace-bridge'
import { debugWorkflowPanel } from '../apps/bridge/run-status'
import type { WorkspaceBridgeService } from '../apps/bridge/workspace-bridge-service'
import { handleFamily } from '../desktop/handle-family'
import { outcomeOf } from './outcome'

export function registerWorkspaceBridgeIpc(service: WorkspaceBridgeService): void {
  handleFamily(channels, {
    listWorkspaces: () =>
      outcomeOf(
        channels.listWorkspaces,
        () => ({ success: true, workspaces: service.listWorkspaces() }),
        '获取工作区桥接列表失败',
      ),
    getWorkspaceDetail: (_context, partner) =>
      outcomeOf(
        channels.getWorkspaceDetail,
        () => {
          const workspace = service.getWorkspaceDetail(partner.wkpCode)
          return workspace ? { success: true, workspace } : NO_WORKSPACE
        },
        '获取工作区桥接详情失败',
      ),
    getAppCapability: (_context, wanted) =>
      outcomeOf(
        channels.getAppCapability,
        () => {
          const app = service.getAppCapability(wanted.wkpCode, wanted.appCode)
          return app ? { success: true, app } : { success: false, error: '工作区应用不存在' }
        },
        '获取工作区应用能力失败',
      ),
    getSnapshot: (_context, logQuery) =>
      outcomeOf(
        channels.getSnapshot,
        () => ({ success: true, snapshot: service.getSnapshot(logQuery) }),
        '获取工作区桥接快照失败',
      ),
    // The status lookup comes first so that a workspace that doesn't exist gives an error, while a
    // search without a match still counts as a success. A missing keyword is passed on as an empty
    // string.
    searchApps: (_context, search) =>
      outcomeOf(
        channels.searchApps,
        () =>
          service.getWorkspaceStatus(search.wkpCode)
            ? { success: true, apps: service.searchApps(search.wkpCode, search.keyword ?? '') }
            : NO_WORKSPACE,
        '搜索工作区应用失败',
      ),
    getWorkspaceStatus: (_context, partner) =>
      outcomeOf(
        channels.getWorkspaceStatus,
        () => {
          const status = service.getWorkspaceStatus(partner.wkpCode)
          return status ? { success: true, status } : NO_WORKSPACE
        },
        '获取工作区状态失败',
      ),
    getAppRunStatus: (_context, run) =>
      outcomeOf(
        channels.getAppRunStatus,
        () => {
          const status = service.getAppRunStatus(run.taskId)
          logLookup('get-app-run-status', run.taskId, status)
          return status ? { success: true, status } : NO_TASK
        },
        '获取任务状态失败',
      ),
    getAppRunResult: (_context, run) =>
      outcomeOf(
        channels.getAppRunResult,
        async () => {
          const result = await service.getAppRunResult(run.taskId)
          logLookup('get-app-run-result', run.taskId, result)
          return result ? { success: true, result } : NO_TASK
        },
        '获取任务结果失败',
      ),
    cancelApp: (_context, run) =>
      outcomeOf(
        channels.cancelApp,
        async () => {
          // The result is an object even when there was nothing to cancel, so the missing
          // `previousStatus` is what marks an unknown task here.
          const cancelled = await service.cancelApp(run.taskId)
          return cancelled.previousStatus ? { success: true, cancelled } : NO_TASK
        },
        '取消任务失败',
      ),
  })
}

const NO_WORKSPACE = { success: false, error: '工作区不存在' } as const
const NO_TASK = { success: false, error: '任务不存在' } as const

function logLookup(name: string, taskId: string, run: Partial<AppRunResult> | null): void {
  // For `null` the empty object leaves all four fields undefined, so a lookup without a result can
  // be logged too. A status may lack `runLog` and `receipt`, hence the optional access below.
  const { status, source, runLog, receipt } = run ?? {}
  const details = { taskId, status, source, logStatus: runLog?.status, receiptStatus: receipt?.status }
  debugWorkflowPanel(`IPC ${name}: ${run ? 'success' : 'not found'}`, details)
}
