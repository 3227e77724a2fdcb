const OFFICIAL_MCP_TOOL_DISPLAY_NAMES: Readonly<Record<string, string>> = {
  'official-web-search': 'web_search',
}

/** How the pages call a tool of a server that comes with the program. The name is "mcp__", the server, "__" and the tool. */
export function getOfficialMcpToolDisplayName(toolName: string): string | undefined {
  const [prefix, server = ''] = toolName.split('__')
  if (prefix !== 'mcp' || !Object.hasOwn(OFFICIAL_MCP_TOOL_DISPLAY_NAMES, server)) return undefined
  return OFFICIAL_MCP_TOOL_DISPLAY_NAMES[server]
}
