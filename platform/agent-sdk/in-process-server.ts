import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { CallToolResult, ToolAnnotations } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { errorText } from '../../common/error-text'
import { firstIssues } from './argument-issues'

/** A server that runs in this process, made by `createToolServer`. */
export interface InProcessServerConfig {
  type: 'sdk'
  name: string
  instance: ToolServer
}

/** What the model is told about a tool. */
export interface ToolDescription {
  name: string
  description: string
  /** JSON Schema of the arguments. */
  inputSchema: Record<string, unknown>
  annotations?: ToolAnnotations
}

export interface ToolCallContext {
  /** Aborted when nobody waits for the result any more. */
  signal: AbortSignal
}

type Arguments<Schema> = Schema extends z.ZodObject
  ? z.output<Schema>
  : Schema extends z.ZodRawShape
    ? z.output<z.ZodObject<Schema>>
    : never

export interface ToolDefinition {
  name: string
  description: string
  schema: z.ZodObject
  /** What the model is told in place of the schema, for a tool that somebody else has described. */
  inputSchema?: Record<string, unknown>
  annotations?: ToolAnnotations
  handler: (input: Record<string, unknown>, context: ToolCallContext) => Promise<CallToolResult> | CallToolResult
}

/**
 * A tool that runs in this process. Fields drop arguments they don't name;
 * a whole schema decides that itself.
 */
export function tool<Schema extends z.ZodRawShape | z.ZodObject>(
  name: string,
  description: string,
  schema: Schema,
  handler: (input: Arguments<Schema>, context: ToolCallContext) => Promise<CallToolResult> | CallToolResult,
  options: { annotations?: ToolAnnotations } = {},
): ToolDefinition {
  return {
    name,
    description,
    schema: schema instanceof z.ZodObject ? schema : z.object(schema as z.ZodRawShape),
    annotations: options.annotations,
    // The server calls the handler with what the schema gave, and with nothing else.
    handler: handler as ToolDefinition['handler'],
  }
}

/** Tools under one name. Queries call them directly, MCP clients over a transport. */
export class ToolServer {
  readonly tools: readonly ToolDescription[]
  private readonly definitions: Map<string, ToolDefinition>

  constructor(
    private readonly info: { name: string; version: string },
    tools: readonly ToolDefinition[],
  ) {
    this.definitions = new Map(tools.map(definition => [definition.name, definition]))
    this.tools = [...this.definitions.values()].map(({ name, description, schema, inputSchema, annotations }) => ({
      name,
      description,
      inputSchema: inputSchema ?? argumentSchema(schema),
      annotations,
    }))
  }

  /** Only a client needs the MCP library, which takes long to load. */
  async connect(transport: Transport): Promise<void> {
    const { serveTools } = await import('./serve-tools')
    await serveTools(this.info, this, transport)
  }

  /** Never fails: whatever goes wrong is the text of a failed result. */
  async callTool(name: string, input: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult> {
    const definition = this.definitions.get(name)
    if (!definition) return failure(`Tool ${name} not found`)
    try {
      const checked = await definition.schema.safeParseAsync(input)
      if (!checked.success) {
        const issues = JSON.stringify(firstIssues(checked.error), null, 2)
        return failure(`Input validation error: Invalid arguments for tool ${name}: ${issues}`)
      }
      return await definition.handler(checked.data, { signal })
    } catch (error) {
      return failure(errorText(error))
    }
  }
}

/** A tool server for the `mcpServers` of a query. */
export const createToolServer = (server: {
  name: string
  version?: string
  tools: readonly ToolDefinition[]
}): InProcessServerConfig => ({
  type: 'sdk',
  name: server.name,
  instance: new ToolServer({ name: server.name, version: server.version ?? '1.0.0' }, server.tools),
})

const failure = (text: string): CallToolResult => ({ content: [{ type: 'text', text }], isError: true })

function argumentSchema(schema: z.ZodObject): Record<string, unknown> {
  const { $schema, ...json } = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' })
  return json
}
