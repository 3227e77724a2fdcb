/*
 * Offers the model two read-only lookups into the workspace's persistent tasks. Both are built
 * with serviceTool, which picks the taskList or taskGet service anew at each call, so a tool can
 * be listed while its service is absent; such a call then fails with a text.
 */
import { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { serviceTool } from './workspace-tool'
import type { WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * The order here is the order in which the model reads them. The ids that task_get takes come from
 * a task_list answer, so the listing goes first.
 */
export const taskTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  serviceTool(
    context,
    'task_list',
    [
      "List the persistent, long-running tasks of the digital employee's workspace.",
      'Use it before you create a task, and when the user asks what is running, paused, failed, or tracked.',
      'Read-only.',
    ],
    z.object({
      scope: z.enum(['session', 'workspace_active', 'workspace_all']).optional().describe('Which tasks to list'),
      statuses: z
        .array(z.enum(['todo', 'active', 'paused', 'completed', 'archived']))
        .optional()
        .describe('Only tasks with one of these statuses'),
      limit: z.number().min(1).optional().describe('Max tasks to return'),
    }),
    callbacks => callbacks.taskList,
  ),
  serviceTool(
    context,
    'task_get',
    ['Read one persistent task with its steps, attempts, outputs, and completion state.', 'Read-only.'],
    z.object({ taskId: z.string().describe('An id returned by task_list or shown in the workspace task context') }),
    callbacks => callbacks.taskGet,
  ),
]
