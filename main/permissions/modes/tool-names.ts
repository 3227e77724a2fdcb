import type { ToolInput } from '../checks/check-types'

/** The tools whose input names files. */
export const FILE_PATH_TOOLS: ReadonlySet<string> = new Set([
  'Read',
  'Write',
  'Edit',
  'MultiEdit',
  'Glob',
  'Grep',
  'NotebookEdit',
])

export const FILE_WRITE_TOOLS_FOR_FENCE: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])

/** Every path that a file tool's input names. */
export function getToolTargetPaths(input: ToolInput): string[] {
  const values = [input.file_path, input.notebook_path, input.path]
  return values.flatMap(value => (typeof value === 'string' && value.trim() ? [value.trim()] : []))
}

export interface ApiSourceCall {
  slug: string
  /** As the input spells it. */
  method: string
  /** Empty when the input names none. */
  path: string
}

/**
 * The request that a call of an API source's tool makes. Behind its server the tool is called
 * "mcp__<slug>__api_<slug>"; such a call without a method is one of a plain MCP tool, and not a GET.
 */
export function parseApiSourceTool(toolName: string, input: ToolInput): ApiSourceCall | undefined {
  const plainSlug = /^api_(.*)$/s.exec(toolName)?.[1]
  const slug = plainSlug ?? /^mcp__(.+)__api_\1$/s.exec(toolName)?.[1]
  const { method, path } = input
  const hasMethod = method !== undefined && method !== null
  if (slug === undefined || (plainSlug === undefined && !hasMethod)) return undefined
  return {
    slug,
    // A method that is no text is written out, so that it never passes for a GET.
    method: typeof method === 'string' ? method : hasMethod ? JSON.stringify(method) : 'GET',
    path: typeof path === 'string' ? path : '',
  }
}

const BROWSER_TOOL = 'browser_tool'

/** Names of single browser actions that count as the browser tool. */
const LEGACY_BROWSER_TOOL_ALIASES: ReadonlySet<string> = new Set([
  'browser_open',
  'browser_navigate',
  'browser_snapshot',
  'browser_click',
  'browser_click_at',
  'browser_fill',
  'browser_select',
  'browser_screenshot',
  'browser_screenshot_region',
  'browser_console',
  'browser_window_resize',
  'browser_network',
  'browser_wait',
  'browser_key',
  'browser_downloads',
  'browser_scroll',
  'browser_back',
  'browser_forward',
  'browser_evaluate',
])

/** "browser_tool" for every name that the browser tool goes by, on whichever server. */
export function normalizeBrowserToolName(toolName: string): typeof BROWSER_TOOL | undefined {
  const name = toolName.trim()
  const lowerCase = name.toLowerCase()
  if (lowerCase === BROWSER_TOOL || lowerCase.endsWith(`__${BROWSER_TOOL}`)) return BROWSER_TOOL
  const action = name.replace(/^(mcp__session__|session__)/, '')
  return LEGACY_BROWSER_TOOL_ALIASES.has(action) ? BROWSER_TOOL : undefined
}
