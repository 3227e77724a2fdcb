import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { Tool, ToolAnnotations } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { isRecord } from '../../common/is-record'

const LIST_MS = 60_000
/** A server may name a next page for ever. */
const MOST_PAGES = 50

const pageSchema = z.looseObject({ tools: z.unknown(), nextCursor: z.string().optional().catch(undefined) })

const optionalText = z.string().optional().catch(undefined)
const optionalSwitch = z.boolean().optional().catch(undefined)
const toolSchema = z.object({
  name: z.string().min(1),
  title: optionalText,
  description: optionalText,
  inputSchema: z.record(z.string(), z.unknown()).catch({}),
  annotations: z
    .object({
      title: optionalText,
      readOnlyHint: optionalSwitch,
      destructiveHint: optionalSwitch,
      idempotentHint: optionalSwitch,
      openWorldHint: optionalSwitch,
    })
    .optional()
    .catch(undefined) satisfies z.ZodType<ToolAnnotations | undefined>,
  execution: z.looseObject({ taskSupport: optionalText }).optional().catch(undefined),
})

/**
 * What an MCP server offers, each tool read by itself: the library's own `listTools` refuses the whole list over one
 * loose schema. Tools without a name can't be called, and those that run only as tasks of the protocol always fail.
 */
export async function listServerTools(client: Client): Promise<Tool[]> {
  // The library lets go of no signal and reports a late end to the server, so this one ends with the list.
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(new Error('The tools were not listed in time')), LIST_MS).unref()
  try {
    const tools: Tool[] = []
    let cursor: string | undefined
    for (let page = 0; page < MOST_PAGES; page++) {
      const list = { method: 'tools/list', ...(cursor && { params: { cursor } }) }
      const answer = await client.request(list, pageSchema, { signal: limit.signal, timeout: 2 * LIST_MS })
      if (!Array.isArray(answer.tools)) throw new Error('The server sent no list of tools')
      tools.push(...answer.tools.flatMap(readTool))
      cursor = answer.nextCursor
      if (!cursor) break
    }
    return tools
  } finally {
    clearTimeout(timer)
  }
}

function readTool(listed: unknown): Tool[] {
  const { data } = toolSchema.safeParse(listed)
  if (!data || data.execution?.taskSupport === 'required') return []
  const { name, title, description, annotations, inputSchema } = data
  const { properties, required } = inputSchema
  return [
    {
      name,
      title,
      description,
      annotations,
      inputSchema: {
        ...inputSchema,
        // Arguments are always an object, whatever the schema says or leaves out.
        type: 'object',
        properties: isRecord(properties) ? (properties as Record<string, object>) : {},
        required: Array.isArray(required) ? required.filter(each => typeof each === 'string') : undefined,
      },
    },
  ]
}
