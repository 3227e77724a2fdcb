/*
 * Constructs a pool on import, checked against `SourcePool` by its annotation.
 */
import type { SourcePool } from '../../agent/backend/backend-types'
import { McpClientPool } from './mcp-client-pool'
export const p: SourcePool = new McpClientPool()
