export { AgentProcessError } from './agent-process'
export { createToolServer, type ToolDefinition, ToolServer, tool } from './in-process-server'
export { AbortError, query } from './query'
export type * from './types'
