import { fillPlaceholders } from './prompt-text'
import agentBasePrompt from './text/agent-base-prompt.md'
import debugMode from './text/debug-mode.md'

/** As the session manager gives it: development builds let the agent read the program's log. */
export interface DebugMode {
  enabled: boolean
  logFilePath?: string
}

export const formatDebugModeContext = (debug?: DebugMode): string =>
  debug?.enabled && debug.logFilePath ? fillPlaceholders(debugMode, { LOG_FILE: debug.logFilePath }).trim() : ''

/** The user's own base prompt, with its standing among the other instructions. */
export const formatAgentBasePrompt = (systemPromptAppend = ''): string =>
  systemPromptAppend.trim()
    ? `${agentBasePrompt.trim()}\n\n<agent_base_prompt>\n${systemPromptAppend.trim()}\n</agent_base_prompt>`
    : ''
