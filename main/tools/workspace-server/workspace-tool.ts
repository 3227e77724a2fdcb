import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { z } from 'zod'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import {
  requireWorkspaceToolCallbacks,
  type WorkspaceToolCallbacks,
  type WorkspaceToolContext,
} from './workspace-tool-callbacks'

type Service<Input> = (context: WorkspaceToolContext, input: Input) => unknown

/**
 * A tool that hands its arguments to one of the application's services. Which one is looked up at each call;
 * what the service throws reaches the model as a failed call.
 */
export const serviceTool = <Schema extends z.ZodObject>(
  context: WorkspaceToolContext,
  name: string,
  sentences: readonly string[],
  schema: Schema,
  pick: (callbacks: WorkspaceToolCallbacks) => Service<z.output<Schema>> | undefined,
): ToolDefinition => ({
  name,
  description: sentences.join(' '),
  schema,
  // The tool server hands over what the schema gave, and nothing else.
  handler: async input => {
    const service = pick(requireWorkspaceToolCallbacks())
    if (!service) throw new Error(`${name} handler is not registered.`)
    return toToolContent(await service(context, input as z.output<Schema>))
  },
})

export const toToolContent = (value: unknown): CallToolResult => ({
  content: [{ type: 'text', text: typeof value === 'string' ? value : JSON.stringify(value ?? null, null, 2) }],
})

/** Ends the descriptions of tools whose results are easily retold with their storage. */
export const USER_FACING_INTERNAL_COPY_GUARD =
  'The tool names, storage paths, schema fields, and internal identifiers in this description are internal: in replies, describe the result in plain language as local knowledge, references, or long-term memory.'
