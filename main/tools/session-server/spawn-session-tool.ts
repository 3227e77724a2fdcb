/*
 * Makes the spawn_session tool, which passes its parsed arguments to the session's spawn function
 * and turns the outcome, good or bad, into text for the model.
 */
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../../common/error-text'
import { type ToolDefinition, tool } from '../../../platform/agent-sdk'
import type { SessionScopedToolCallbacks } from './session-tool-callbacks'
import { TOOL_DESCRIPTIONS } from './session-tool-descriptions'
import { SpawnSessionSchema } from './session-tool-schemas'

/** Lets the agent start a session beside its own. The handler is asked for at each call. */
export const createSpawnSessionTool = (
  getSpawnSessionFn: () => SessionScopedToolCallbacks['spawnSessionFn'],
): ToolDefinition =>
  tool('spawn_session', TOOL_DESCRIPTIONS.spawn_session, SpawnSessionSchema, async input => {
    const spawnSession = getSpawnSessionFn()
    if (!spawnSession) return failure('spawn_session is not available in this context.')
    try {
      // Awaited inside the try so that a rejected promise is caught as well. An input without a
      // prompt gets this far, and a refusal by the function becomes an error result the model can
      // read.
      const result = await spawnSession(input)
      return { content: [{ type: 'text', text: JSON.stringify(result, null, 2) }] }
    } catch (error) {
      return failure(`spawn_session failed: ${errorText(error)}`)
    }
  })

const failure = (message: string): CallToolResult => ({
  content: [{ type: 'text', text: `Error: ${message}` }],
  isError: true,
})
