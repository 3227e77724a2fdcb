import agentBasePrompt from './text/agent-base-prompt.md'

/** The user's own base prompt, with its standing among the other instructions. */
export const formatAgentBasePrompt = (systemPromptAppend = ''): string =>
  systemPromptAppend.trim()
    ? `${agentBasePrompt.trim()}\n\n<agent_base_prompt>\n${systemPromptAppend.trim()}\n</agent_base_prompt>`
    : ''
