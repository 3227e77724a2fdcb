import { createLogger, type DebugLogger } from '../../logging/debug-logger'
import type { AgentEventOf } from './agent-event'
import { parseReadCommand, type ReadCommandInfo } from './read-command'

/** The key under which the session's client pool offers the tools of its sources. */
const POOL_SERVER_MCP_NAME = 'sources'

/**
 * The part that adapters of all agent programs share: the turn they are in, and help for those whose programs
 * report plain shell commands where the application shows tool calls.
 */
export abstract class BaseEventAdapter {
  protected readonly logger: DebugLogger
  protected currentTurnId: string | undefined
  protected sessionDir: string | undefined
  /** Counts the turns that were started. */
  protected turnIndex = 0

  readonly #commandOutput = new Map<string, string>()
  readonly #readCommands = new Map<string, ReadCommandInfo>()
  readonly #blockReasons = new Map<string, string>()

  constructor(logScope: string) {
    this.logger = createLogger(logScope)
  }

  protected abstract onTurnStart(): void

  /** The session whose files describe the tool calls. */
  updateSessionDir(folder: string): void {
    this.sessionDir = folder
  }

  startTurn(turnId?: string): void {
    this.turnIndex += 1
    this.#commandOutput.clear()
    this.#readCommands.clear()
    this.#blockReasons.clear()
    this.currentTurnId = turnId
    this.onTurnStart()
  }

  /** Why a tool call is about to be declined. */
  setBlockReason(toolUseId: string, reason: string): void {
    this.logger.warn('Block reason recorded', toolUseId, reason)
    this.#blockReasons.set(toolUseId, reason)
  }

  /** The reason under the first key that has one. */
  consumeBlockReason(...keys: string[]): string | undefined {
    const key = keys.find(candidate => this.#blockReasons.has(candidate))
    return key === undefined ? undefined : take(this.#blockReasons, key)
  }

  protected classifyReadCommand(toolUseId: string, command: string): ReadCommandInfo | undefined {
    const read = parseReadCommand(command)
    if (read) this.#readCommands.set(toolUseId, read)
    return read
  }

  protected consumeReadCommand = (toolUseId: string): ReadCommandInfo | undefined => take(this.#readCommands, toolUseId)

  protected accumulateOutput(toolUseId: string, delta: string): void {
    this.#commandOutput.set(toolUseId, (this.#commandOutput.get(toolUseId) ?? '') + delta)
  }

  protected consumeOutput = (toolUseId: string): string | undefined => take(this.#commandOutput, toolUseId)

  /** The pool's tools already carry the key of their source. */
  protected buildMcpToolName = (serverName: string, toolName: string): string =>
    serverName === POOL_SERVER_MCP_NAME && toolName.includes('__')
      ? `mcp__${toolName}`
      : `mcp__${serverName}__${toolName}`

  protected createToolStart(
    toolUseId: string,
    toolName: string,
    input: Record<string, unknown>,
    intent?: string,
    displayName?: string,
    parentToolUseId?: string,
  ): AgentEventOf<'tool_start'> {
    const turnId = this.currentTurnId
    return { type: 'tool_start', toolName, toolUseId, input, intent, displayName, turnId, parentToolUseId }
  }

  /** Shows a shell command that reads a file as the `Read` call that it amounts to. */
  protected createReadToolStart(
    toolUseId: string,
    { filePath, startLine, endLine, originalCommand }: ReadCommandInfo,
    intent?: string,
    displayName = 'Read File',
    parentToolUseId?: string,
  ): AgentEventOf<'tool_start'> {
    const input = {
      file_path: filePath,
      offset: startLine,
      limit: endLine === undefined ? undefined : endLine - (startLine ?? 1) + 1,
      _command: originalCommand,
    }
    return this.createToolStart(toolUseId, 'Read', input, intent, displayName, parentToolUseId)
  }

  protected createToolResult(
    toolUseId: string,
    toolName: string,
    result: string,
    isError: boolean,
    parentToolUseId?: string,
    structuredContent?: Record<string, unknown>,
  ): AgentEventOf<'tool_result'> {
    const turnId = this.currentTurnId
    return {
      type: 'tool_result',
      toolUseId,
      toolName,
      result,
      isError,
      turnId,
      parentToolUseId,
      ...(structuredContent && { structuredContent }),
    }
  }
}

function take<Value>(map: Map<string, Value>, key: string): Value | undefined {
  const value = map.get(key)
  map.delete(key)
  return value
}
