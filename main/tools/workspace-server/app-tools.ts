/*
 * Defines the tools through which the model finds, runs and combines the apps of a workspace, and
 * runs agents. Each definition gives serviceTool a name, sentences for the model, a zod schema and
 * a selector, which picks the host callback and may wrap it. Most tools state their schema
 * outright, whereas an app's tool derives it from the app's parameter list, under field names that
 * are mapped back before the app runs.
 */
import { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { legalPropertyNames } from '../../sources/mcp/legal-names'
import { serviceTool } from './workspace-tool'
import type { AppToolParameter, AppToolSpec, WorkspaceToolContext } from './workspace-tool-callbacks'

/**
 * A query that is blank after trimming reaches the callback as no query at all, so '  ' lists the
 * whole catalog. Without the callback the selector returns nothing that could be called.
 */
export const appCatalogTool = (context: WorkspaceToolContext): ToolDefinition =>
  serviceTool(
    context,
    'app_catalog',
    [
      'List or search the app capabilities of the current business workspace.',
      'Call it without query only when the user asks what exists.',
      'Call it with query to find candidates when you are not sure which app tool to use directly, and before you plan a workflow.',
      'Never show workspace codes, app codes, task ids, or internal fields to the user.',
    ],
    z.object({
      query: z
        .string()
        .trim()
        .optional()
        .describe('Capability query. Omit it to list the whole catalog of the business workspace.'),
    }),
    ({ appCatalog }) => appCatalog && ((scoped, { query }) => appCatalog(scoped, query ? { query } : {})),
  )

/** An app of the workspace as a tool of its own, with the app's inputs as arguments. */
export function dynamicAppTool(app: AppToolSpec, context: WorkspaceToolContext): ToolDefinition {
  // Blank names are dropped and the others trimmed. When two names trim to the same text, the
  // later parameter replaces the earlier one.
  const parameters = new Map(
    app.parameters.filter(({ name }) => name.trim()).map(parameter => [parameter.name.trim(), parameter]),
  )
  // Leads from each field name of the schema to the parameter's own name. The handler below uses
  // it again to translate the arguments back.
  const nameOfField = legalPropertyNames([...parameters.keys()])
  // A renamed field carries the app's own name at the front of its description. If 'video title',
  // described as 'Shown on top', is renamed, the model reads 'video title: Shown on top'.
  const fields = [...nameOfField].map(([field, name]) => {
    // The cast relies on legalPropertyNames returning the names it was given as values, since
    // these are the keys of the map.
    const parameter = parameters.get(name) as AppToolParameter
    const description =
      field === name ? parameter.description : [name, parameter.description].filter(Boolean).join(': ')
    return [field, schemaForParameter({ ...parameter, description })]
  })
  return serviceTool(
    context,
    app.toolName,
    [app.description],
    z.object(Object.fromEntries(fields) as Record<string, z.ZodType>),
    ({ runAppTool }) =>
      runAppTool &&
      ((scoped, input) => {
        // Undoes the renaming, so the app receives the parameter names it declared. A field
        // without an entry keeps its name.
        const named = Object.entries(input).map(([field, value]) => [nameOfField.get(field) ?? field, value])
        return runAppTool(scoped, app, Object.fromEntries(named))
      }),
  )
}

/** Apps name their types freely. The first words that fit decide. */
const FIELD_KINDS: readonly [words: RegExp, field: () => z.ZodType][] = [
  [/number|int|float|double/, () => z.number()],
  [/bool/, () => z.boolean()],
  [/array|list|urls|links|items/, () => z.array(z.unknown())],
  [/object|record|json/, () => z.record(z.string(), z.unknown())],
]

/**
 * The default is only mentioned in the description and not filled in by zod, so an omitted
 * argument stays absent. An optional 'Integer' described as 'Count' with default 5 becomes an
 * optional number that reads 'Count Default: 5'.
 */
export function schemaForParameter(parameter: AppToolParameter): z.ZodType {
  const type = parameter.type?.toLowerCase() ?? ''
  // Matches anywhere in the type, in table order: 'json_array' becomes an array because that row
  // stands before the one with 'json'. A missing type, or one that fits no row, such as 'url',
  // becomes a string.
  const kind = FIELD_KINDS.find(([words]) => words.test(type))
  const field = kind ? kind[1]() : z.string()
  const hasDefault = parameter.default !== undefined && parameter.default !== null
  const description = [parameter.description, hasDefault && `Default: ${JSON.stringify(parameter.default)}`]
    .filter(Boolean)
    .join(' ')
  const schema = parameter.required ? field : field.optional()
  return description ? schema.describe(description) : schema
}

/**
 * The three tools form a chain: the id of a plan starts a run, and the id of the run reads its
 * status. Their selectors return the callbacks unwrapped.
 */
export const workflowTools = (context: WorkspaceToolContext): ToolDefinition[] => [
  serviceTool(
    context,
    'workflow_plan',
    [
      'Plan a deterministic workflow from the app manifests, for goals that need several apps, a batch of items, or apps that feed each other.',
      'When the plan returns open questions, ask the user before you start it.',
    ],
    z.object({
      goal: z.string().describe("The user's raw goal"),
      answers: z
        .record(z.string(), z.unknown())
        .optional()
        .describe("The user's answers to the open questions of an earlier plan"),
      idempotencyKey: z.string().optional(),
    }),
    callbacks => callbacks.workflowPlan,
  ),
  serviceTool(
    context,
    'workflow_start',
    ['Start a workflow that workflow_plan planned.', 'It takes no steps of your own.'],
    z.object({
      planId: z.string().describe('The plan id returned by workflow_plan'),
      idempotencyKey: z
        .string()
        .optional()
        .describe(
          'Starting again with the same key returns the earlier run, even one that has ended. Without a key a new run starts, unless one of this plan is still running.',
        ),
    }),
    callbacks => callbacks.workflowStart,
  ),
  serviceTool(
    context,
    'workflow_status',
    ['Read the status and the results of a workflow run.'],
    z.object({ runId: z.string().describe('The run id returned by workflow_start') }),
    callbacks => callbacks.workflowStatus,
  ),
]

/**
 * Wraps the callback in a check of the scope, so a slug that isn't listed there throws before the
 * callback is reached.
 */
export const runnableAgentTool = (context: WorkspaceToolContext): ToolDefinition =>
  serviceTool(
    context,
    'runnable_agent_run',
    [
      'Run one runnable agent that the runtime scope of the digital human allows.',
      "Use it only when the user asks for it or the role's workflow needs it.",
      'A message with "[agent:slug]" asks for it, unless it wants the agent changed.',
      "The answer holds the agent's instructions: carry them out here, in this conversation. Until then nothing is done, whatever the status of the run says.",
      'Never show slugs, storage paths, manifests, SKILL.md, or executor details to the user.',
    ],
    z.object({
      slug: z.string().describe('The scoped runnable agent to run'),
      input: z.record(z.string(), z.unknown()).describe("The agent's inputs"),
    }),
    ({ runRunnableAgent }) =>
      runRunnableAgent &&
      ((scoped, input) => {
        // Without a runtime scope the condition holds for any slug, so nothing runs. Trimming
        // keeps spaces around a listed slug from causing a refusal.
        if (!scoped.runtimeScope?.agents.includes(input.slug.trim())) {
          throw new Error('Runnable agent is not allowed by the current runtime scope.')
        }
        return runRunnableAgent(scoped, input)
      }),
  )
