/*
 * Creates the services with which agents find, run, chain and schedule apps, and offers them as
 * tool callbacks. One catalog and one app runner are shared among them, so planning, routing and
 * running start from the same knowledge. A tool call first has its context resolved against the
 * workspaces, the session's app state and the runtime, and then goes to the app tools or the
 * schedule tools. The callbacks hold no state themselves.
 */
import { AppManifestService } from '../../apps/bridge/app-manifest-service'
import type { DigitalHumanRuntimeService } from '../../digital-humans/runtime/digital-human-runtime-service'
import type { SessionManager } from '../../sessions/session-manager'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type {
  WorkspaceToolCallbacks,
  WorkspaceToolContext,
} from '../../tools/workspace-server/workspace-tool-callbacks'
import { WorkspaceToolService } from '../../workflows/agent-tools/workspace-tool-service'
import { AppCatalogService } from '../../workflows/catalog/app-catalog'
import { NativeAppRouterService } from '../../workflows/catalog/app-router'
import { WorkflowPlannerService } from '../../workflows/planning/workflow-planner'
import { AppRunner } from '../../workflows/runs/app-runner'
import { SqliteWorkflowRunStore } from '../../workflows/runs/workflow-run-store'
import { WorkflowService } from '../../workflows/runs/workflow-service'
import { ScheduledTaskToolService } from '../../workflows/schedules/scheduled-task-tools'
import { createPasswordRestorer } from '../../workflows/schedules/stored-passwords'
import type { Repositories } from './repositories'
import type { Services } from './services'
import { resolveWorkspaceToolContext } from './workspace-code'

export type WorkflowServices = ReturnType<typeof createWorkflowServices>

/** What agents do with apps: find them, run them, chain them and put them on a schedule. */
export function createWorkflowServices(database: DatabaseRuntime, repositories: Repositories, services: Services) {
  const { workspaceBridgeService: bridge, sessionBridge, scheduledTaskService } = services
  // Planner, router, app tools and schedule tools all get this instance. It is returned as
  // appCatalogService too, so clearing a workspace's cache there takes effect for the four of them
  // together.
  const catalog = new AppCatalogService(bridge, new AppManifestService(repositories.workspaceCache))
  // Workflows and single tool calls run apps through the same runner, and so with the same
  // password restorer, which draws on the scheduled tasks.
  const appRunner = new AppRunner(bridge, createPasswordRestorer(scheduledTaskService))
  const workflows = new WorkflowService({
    bridge,
    sessionBridge,
    appRunner,
    store: new SqliteWorkflowRunStore(database),
  })
  const planner = new WorkflowPlannerService(catalog)
  return {
    workflowService: workflows,
    appCatalogService: catalog,
    nativeAppRouterService: new NativeAppRouterService(catalog),
    workspaceToolService: new WorkspaceToolService({ bridge, sessionBridge, catalog, planner, workflows, appRunner }),
    scheduledTaskToolService: new ScheduledTaskToolService(scheduledTaskService, catalog, bridge),
  }
}

/**
 * Must be called after the digital human runtime exists, since resolving a context needs it. Of
 * the session manager only the app runtime state is used, so a test can pass a small object.
 */
export function workflowToolCallbacks(
  { workspaceToolService: apps, scheduledTaskToolService: tasks, workspaceBridgeService }: Services & WorkflowServices,
  runtime: DigitalHumanRuntimeService,
  sessions: Pick<SessionManager, 'getWorkspaceAppRuntimeState'>,
) {
  // Resolves at each call and keeps nothing, so a tool call later in a session sees the state of
  // that moment and not that of the first call.
  const resolve = (context: WorkspaceToolContext) =>
    resolveWorkspaceToolContext({ partners: workspaceBridgeService, sessions, runtime }, context)
  return {
    getAppToolSpecs: context => apps.listAppToolSpecs(resolve(context)),
    appCatalog: (context, input) => apps.appCatalog(resolve(context), input),
    // Resolves once and uses the result for both the check and the run, so the two cannot refer to
    // different contexts.
    runAppTool(given, app, input) {
      const context = resolve(given)
      const { sessionId, runtimeScope } = context
      // Only a context with a runtime scope has a Python environment to check. The check comes
      // before the run, so a throw from it stops the app before it has started. Without a scope
      // the app runs directly.
      if (runtimeScope) {
        const { workspaceTaskId } = runtimeScope
        // The app's code serves as the reference, so the check can be traced to this app within
        // the session and its task.
        runtime.runtimeService.checkRuntimePythonEnvironment({
          sessionId,
          workspaceTaskId,
          executionKind: 'app',
          ref: app.appCode,
        })
      }
      return apps.runAppTool(context, app, input)
    },
    workflowPlan: (context, input) => apps.workflowPlan(resolve(context), input),
    workflowStart: (context, input) => apps.workflowStart(resolve(context), input),
    workflowStatus: (context, input) => apps.workflowStatus(resolve(context), input),

    // The schedule tools receive the same resolved context as the app tools, so a task is created
    // for the workspace in which the agent is working.
    scheduleAppTask: (context, input) => tasks.createAppTask(resolve(context), input),
    schedulePromptTask: (context, input) => tasks.createPromptTask(resolve(context), input),
    scheduledTaskList: (context, input) => tasks.listTasks(resolve(context), input),
    scheduledTaskUpdate: (context, input) => tasks.updateTask(resolve(context), input),
    scheduledTaskDelete: (context, input) => tasks.deleteTask(resolve(context), input),
    scheduledTaskRun: (context, input) => tasks.runTask(resolve(context), input),
  } satisfies WorkspaceToolCallbacks
}
