/*
 * Defines the tools that create, list, change, delete and run recurring tasks. Shared field
 * schemas make creating and changing a task accept the same names, cron expressions and
 * parameters. The list supplies the task id that the tools for changing, deleting and running
 * take. The runtime scope decides whether apps can be scheduled: without apps, both the tool for
 * it and the sentence that recommends it are left out.
 */
import { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { serviceTool } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * Trimming comes before the length check, so '   ' turns into '' and is refused, while ' a '
 * passes as 'a'.
 */
const filledText = z.string().trim().min(1)
/**
 * The 200 characters are counted after trimming. The name may be left out, but a blank one is
 * refused.
 */
const taskName = filledText.max(200).optional().describe('Short name of the task')
/**
 * Only asks for some text: '0 9 * *' with its four fields passes here, so the expression itself
 * has to be checked by the host.
 */
const cronExpr = filledText.describe(
  'Five-field cron expression in the local time of the host, e.g. "0 9 * * 1-5" for weekdays at 09:00',
)
/**
 * The default stands in the description only, so an omitted value stays undefined.
 * scheduled_task_update has a field of its own without this text, because there an omission means
 * no change.
 */
const enabled = z.boolean().optional().describe('Whether the schedule is active (default true)')
const taskId = filledText.describe('The id returned by scheduled_task_list. Never show it to the user.')
/**
 * Has no description yet, because the tools add different ones: the inputs of a new task, or a
 * complete replacement of the stored ones.
 */
const params = z.record(z.string(), z.unknown()).optional()

const NEVER_SHOW_THE_ID = 'Never show the task id to the user.'

/** Tools for what runs again and again. */
export const scheduleTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  ...(hasApps(context) ? [scheduleAppTask(context)] : []),
  schedulePromptTask(context),
  scheduledTaskList(context),
  scheduledTaskUpdate(context),
  scheduledTaskDelete(context),
  scheduledTaskRun(context),
]

/**
 * A missing scope and an empty list of apps both count as no apps. The constants from here on are
 * defined after scheduleTools, which works as long as that is called once the module has been
 * evaluated.
 */
const hasApps = ({ runtimeScope }: WorkspaceToolContext): boolean => Boolean(runtimeScope?.apps.length)

/**
 * The schema takes any filled text as appCode, so a code outside the scope is not noticed here. An
 * omitted queueEnabled stays undefined and is not set to false.
 */
const scheduleAppTask = (context: WorkspaceToolContext) =>
  serviceTool(
    context,
    'schedule_app_task',
    [
      'Create a recurring schedule for one app, without running it now.',
      'First pick a valid, unexpired app, collect every required parameter, show the user a short summary (app, frequency, parameters, next run), and get explicit confirmation.',
      "Do not call the app's own tool when the user only asks for a schedule.",
      'The host validates scope, manifest, parameters, and cron expression before it saves the task.',
    ],
    z.object({
      appCode: filledText.describe('The exact app code from the runtime scope'),
      cronExpr,
      params: params.describe("The app's flat input parameters"),
      taskName,
      enabled,
      queueEnabled: z
        .boolean()
        .optional()
        .describe('Whether a run may wait behind another run of the same workspace (default false)'),
    }),
    callbacks => callbacks.scheduleAppTask,
  )

/**
 * The sentence that prefers schedule_app_task depends on the same check that adds that tool in
 * scheduleTools. The two must stay in step, or the model would be sent to a tool it doesn't have.
 */
const schedulePromptTask = (context: WorkspaceToolContext) =>
  serviceTool(
    context,
    'schedule_prompt_task',
    [
      'Create a recurring prompt schedule, without running it now.',
      'Use it for reminders, periodic analysis or reports, instructions with several steps, and flows that call apps before they process the results.',
      'When the prompt uses apps, name them in it, with concrete inputs and the expected work on the results.',
      ...(hasApps(context)
        ? ['Prefer schedule_app_task for one app with fixed parameters and no work by the model.']
        : []),
      "Before you call this, show a summary with the task's name, the prompt, the frequency, the host's local time zone, and the fact that every run starts a new session, and get explicit confirmation.",
    ],
    z.object({
      prompt: filledText.describe('The exact prompt that is sent in a new session at every run'),
      cronExpr,
      taskName,
      enabled,
    }),
    callbacks => callbacks.schedulePromptTask,
  )

/**
 * Unlike filledText, the query may be empty. The enabled filter has three states: true for active
 * tasks, false for paused ones, and left out for both.
 */
const scheduledTaskList = (context: WorkspaceToolContext) =>
  serviceTool(
    context,
    'scheduled_task_list',
    [
      'List the recurring tasks of the business workspace.',
      'Call it before you answer questions about tasks or select one.',
      'Never show task ids, workspace codes, app codes, or raw metadata to the user.',
    ],
    z.object({
      query: z.string().trim().max(200).optional().describe('Search text for the task name'),
      enabled: z.boolean().optional().describe('Only active, or only paused tasks'),
      targetType: z.enum(['app', 'prompt']).optional().describe('Only tasks of this kind'),
      limit: z.int().min(1).max(100).optional().describe('Max tasks to return (default 50)'),
    }),
    callbacks => callbacks.scheduledTaskList,
  )

/**
 * Only the task id is required. The schema doesn't know the kind of the task, so a prompt for an
 * app task passes it. Parameters are replaced as a whole: with { a: 1, b: 2 } stored, sending { a:
 * 3 } means that b is gone.
 */
const scheduledTaskUpdate = (context: WorkspaceToolContext) =>
  serviceTool(
    context,
    'scheduled_task_update',
    [
      'Change one recurring task that you chose with scheduled_task_list.',
      'First show its current and proposed values and get confirmation.',
      'prompt applies only to prompt tasks, params and queueEnabled only to app tasks; what you omit stays as it is.',
      NEVER_SHOW_THE_ID,
    ],
    z.object({
      taskId,
      taskName,
      cronExpr: cronExpr.optional(),
      enabled: z.boolean().optional().describe('Whether the schedule is active'),
      queueEnabled: z
        .boolean()
        .optional()
        .describe('App tasks only: whether a run may wait behind another run of the same workspace'),
      prompt: filledText.optional().describe('Prompt tasks only: the new prompt'),
      params: params.describe('App tasks only: a complete replacement of the parameters'),
    }),
    callbacks => callbacks.scheduledTaskUpdate,
  )

/**
 * The input is the id alone. The summary and the confirmation are asked of the model by the
 * description, so these sentences matter to how the tool behaves.
 */
const scheduledTaskDelete = (context: WorkspaceToolContext) =>
  serviceTool(
    context,
    'scheduled_task_delete',
    [
      'Delete one recurring task for good.',
      'Show a summary of the task and get confirmation right before.',
      NEVER_SHOW_THE_ID,
    ],
    z.object({ taskId }),
    callbacks => callbacks.scheduledTaskDelete,
  )

/**
 * An answer from this tool doesn't mean that the task has run. It hands back a prompt or
 * parameters, and the model does the work with them afterwards in the same session.
 */
const scheduledTaskRun = (context: WorkspaceToolContext) =>
  serviceTool(
    context,
    'scheduled_task_run',
    [
      'Load one recurring task for immediate execution in this conversation, without changing its schedule.',
      'Confirm with the user first.',
      'Afterwards follow the returned prompt, or call the matching app tool with the returned parameters, in this session; claim nothing before that has finished.',
      'A stored password comes as a placeholder: pass it on unchanged.',
      NEVER_SHOW_THE_ID,
    ],
    z.object({ taskId }),
    callbacks => callbacks.scheduledTaskRun,
  )
