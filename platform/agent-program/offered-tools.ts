/*
 * Builds the map of tools that a query may call, turns such a map into the tool list of a request,
 * and parts a call's arguments from the purpose fields which that list can add. Built-in tools
 * enter the map first, then those of the configured MCP servers, each entry with its own `run`. A
 * call to an `sdk` server goes back over the parent link, a call to another server goes through
 * `scope.servers`. One constant holds the purpose fields, so what joins a schema and what leaves
 * the input stay in step.
 */
import type { ToolDescription } from '../agent-sdk/in-process-server'
import type { ApiTool } from '../agent-sdk/messages-api'
import { isOn } from './environment'
import type { OfferedTool, QueryScope } from './query-scope'
import { listSkills } from './skills'
import { legalToolName } from './tool-name'
import { outcomeOf } from './tool-outcome'
import { TOOL_LIST } from './tools/tool-list'
import type { ToolContext, ToolOutcome } from './tools/tool-types'

/** Every tool of the query by the name that the model uses. */
export function offeredTools(scope: QueryScope): Map<string, OfferedTool> {
  const { tools: wanted = [], disallowedTools = [], mcpServers } = scope.options
  const offered = new Map<string, OfferedTool>()
  const offer = (tool: OfferedTool) => {
    // The first tool to take a name keeps it. Built-in tools are offered first, so a later tool
    // with the same legal name is dropped.
    if (!disallowedTools.includes(tool.name) && !offered.has(tool.name)) offered.set(tool.name, tool)
  }

  for (const { name, description, inputSchema, isReadOnly, runsInTurn } of TOOL_LIST) {
    // Without a `tools` option the list is empty and no built-in tool passes; a value that is no
    // array switches this filter off. MCP tools don't go through it.
    if (Array.isArray(wanted) && !wanted.includes(name)) continue
    if (name === 'Skill' && scope.skills.length === 0) continue
    offer({
      name,
      description: name === 'Skill' ? `${description}\n\nSkills:\n${listSkills(scope.skills)}` : description,
      inputSchema,
      isPlainRead: isReadOnly,
      runsInTurn,
      run: (input, context) => runBuiltInTool(name, input, context),
    })
  }
  for (const [key, server] of Object.entries(mcpServers)) {
    if (server.type === 'sdk') {
      for (const tool of server.tools) {
        offer({
          ...serverTool(key, tool),
          isPlainRead: tool.annotations?.readOnlyHint === true,
          run: async input => outcomeOf(await scope.parent.ask('tool', { server: key, tool: tool.name, input })),
        })
      }
    } else {
      for (const tool of scope.servers.toolsOf(key)) {
        offer({
          ...serverTool(key, tool),
          // What a foreign server says about itself frees it from no question.
          isPlainRead: false,
          run: async (input, { signal }) => outcomeOf(await scope.servers.callTool(key, tool.name, input, signal)),
        })
      }
    }
  }
  return offered
}

async function runBuiltInTool(
  name: string,
  input: Record<string, unknown>,
  context: ToolContext,
): Promise<ToolOutcome> {
  // Loaded at the first call, so that listing the tools doesn't need their implementations.
  const { BUILT_IN_TOOLS } = await import('./tools')
  const tool = BUILT_IN_TOOLS.find(candidate => candidate.name === name)
  if (!tool) throw new Error(`No such tool available: ${name}`)
  return tool.run(input, context)
}

/**
 * The schema's own keys are spread last: `type` and `properties` here fill in only what a server
 * left out.
 */
const serverTool = (key: string, { name, description, inputSchema }: ToolDescription) => ({
  name: legalToolName(`mcp__${key}__${name}`),
  description,
  inputSchema: { type: 'object', properties: {}, ...inputSchema },
  runsInTurn: false,
})

const PURPOSE_FIELDS = {
  _displayName: { type: 'string', description: 'A short name for this call, two to four words, shown to the user.' },
  _intent: { type: 'string', description: 'What this call is for, in one or two sentences, shown to the user.' },
}

/** The tools as a request lists them. */
export function apiTools(tools: Iterable<OfferedTool>, env: NodeJS.ProcessEnv): ApiTool[] {
  // The purpose fields are spread before the tool's own properties, so a tool that defines
  // `_intent` itself keeps its definition. They aren't added to `required`, so a call may lack
  // them.
  const asksForPurpose = isOn(env, 'DRELLIS_INTERCEPTOR_RICH_TOOL_DESCRIPTIONS')
  return [...tools].map(({ name, description, inputSchema }) => ({
    name,
    description,
    input_schema: asksForPurpose
      ? { ...inputSchema, properties: { ...PURPOSE_FIELDS, ...propertiesOf(inputSchema) } }
      : inputSchema,
  }))
}

const propertiesOf = ({ properties }: Record<string, unknown>): Record<string, unknown> =>
  typeof properties === 'object' && properties !== null ? { ...properties } : {}

/** Parts the arguments of a tool from what the call says about its purpose, unless the tool has such arguments itself. */
export function splitInput(
  tool: OfferedTool | undefined,
  input: Record<string, unknown>,
): { input: Record<string, unknown>; ownPurpose: Record<string, unknown> } {
  // For a tool whose schema has `_intent`, the input `{ _intent: 'x', path: 'a' }` gives `{ path:
  // 'a' }` and the own purpose `{ _intent: 'x' }`. For an unknown tool `ownPurpose` stays empty.
  const own = tool ? propertiesOf(tool.inputSchema) : {}
  const entries = Object.entries(input)
  const isPurpose = (name: string) => Object.hasOwn(PURPOSE_FIELDS, name)
  return {
    input: Object.fromEntries(entries.filter(([name]) => !isPurpose(name))),
    ownPurpose: Object.fromEntries(entries.filter(([name]) => isPurpose(name) && Object.hasOwn(own, name))),
  }
}
