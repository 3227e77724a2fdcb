/*
 * Turns the tools of the connected sources into in-process tool servers for the agent program.
 * Names and schemas are rewritten into a form that can be offered, and each handler translates a
 * call back before it hands it to the pool. The tools are read once, when the servers are created.
 */
import { z } from 'zod'
import { createToolServer, type ToolDefinition, tool } from '../../../platform/agent-sdk'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import { legalToolNames } from '../../sources/mcp/legal-names'
import { offeredSchema } from '../../sources/mcp/offered-schema'
import type { SourcePool } from './backend-types'

/** The source judges its arguments itself. */
const ANY_ARGUMENTS = z.looseObject({})

/** One tool server for each connected source. The session's client pool carries out the calls. */
export function createSourceProxyServers(pool: SourcePool): Record<string, InProcessServerConfig> {
  const servers: Record<string, InProcessServerConfig> = {}
  for (const slug of pool.getConnectedSlugs()) {
    const tools = proxyTools(pool, slug)
    // A connected source without usable tools gets no server at all.
    if (tools.length > 0) servers[slug] = createToolServer({ name: `source-proxy-${slug}`, version: '1.0.0', tools })
  }
  return servers
}

function proxyTools(pool: SourcePool, slug: string): ToolDefinition[] {
  const prefix = `mcp__${slug}__`
  // Drops tools without a name; of two with the same name the later one stays.
  const listed = new Map(pool.getTools(slug).flatMap(found => (found.name ? [[found.name, found] as const] : [])))
  return [...legalToolNames([...listed.keys()], prefix)].map(([offeredName, name]) => {
    const { description, inputSchema = {} } = listed.get(name) ?? {}
    const { schema, restoreNames } = offeredSchema(inputSchema)
    // A renamed tool keeps its own name in front: 删除 without a description in the source `names`
    // reads "删除: Tool from names".
    const purpose = `${offeredName === name ? '' : `${name}: `}${description || `Tool from ${slug}`}`
    const proxy = tool(offeredName, purpose, ANY_ARGUMENTS, async (input, { signal }) => {
      // The pool knows the tool by its own name, so `offeredName` must not be used here.
      const { content, isError } = await pool.callTool(prefix + name, restoreNames(input), signal)
      return { content: [{ type: 'text', text: content }], ...(isError && { isError }) }
    })
    // Replaces the loose schema given to `tool` with the one the model is to see.
    return { ...proxy, inputSchema: schema }
  })
}
