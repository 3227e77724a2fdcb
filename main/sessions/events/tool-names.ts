const FILE_TOOL_NAMES: ReadonlySet<string> = new Set([
  'read',
  'write',
  'edit',
  'multiedit',
  'notebookedit',
  'glob',
  'grep',
  'ls',
  'find',
  'file_resource_list',
  'file_resource_inspect',
  'transform_data',
])

/** The tool's own name in lower case, without the server that offers it. */
export function toolBaseName(toolName: string): string {
  const name = toolName.trim().toLowerCase()
  return name.split('__').at(-1) || name
}

/** What a tool works on, as far as its calls are traced. */
export function classifyToolTraceKind(toolName: string): 'terminal' | 'file' | null {
  const baseName = toolBaseName(toolName)
  if (['bash', 'shell', 'terminal'].includes(baseName) || /powershell|cmd/i.test(toolName)) return 'terminal'
  return FILE_TOOL_NAMES.has(baseName) ? 'file' : null
}

export const isShellExecutionToolName = (toolName: string): boolean => toolBaseName(toolName) === 'bash'

/** A source slug and a tool, for names such as "mcp__github__list_issues". */
export function parseMcpToolName(toolName: string): { server: string; tool: string } | undefined {
  const [prefix, server, ...rest] = toolName.split('__')
  return prefix === 'mcp' && server !== undefined && rest.length > 0 ? { server, tool: rest.join('__') } : undefined
}
