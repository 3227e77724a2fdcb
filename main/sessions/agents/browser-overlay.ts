/** These look at or put away the browser; the agent doesn't work in it. */
const PASSIVE_COMMANDS = new Set(['', '--help', '-h', 'help', 'open', 'release', 'close', 'hide'])

/** Whether a tool call takes over the embedded browser, so that the page shows who has it. */
export function shouldActivateBrowserOverlay(toolName: string, toolInput: unknown): boolean {
  if (!/^(?:.*__)?browser_tool$/i.test(toolName.trim())) return false
  const command = typeof toolInput === 'object' && toolInput && 'command' in toolInput ? toolInput.command : undefined
  if (typeof command !== 'string') return false
  const [firstWord = ''] = command.trim().toLowerCase().split(/\s+/)
  return !PASSIVE_COMMANDS.has(firstWord)
}
