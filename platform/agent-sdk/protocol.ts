import type { Readable, Writable } from 'node:stream'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import type { ToolDescription } from './in-process-server'
import type {
  HookAnswer,
  HookEventName,
  HookInput,
  McpServerStatus,
  PermissionAnswer,
  ProgramSettings,
  RemoteServerConfig,
  SdkMessage,
  SdkUserMessage,
  StdioServerConfig,
  ThinkingOptions,
} from './types'

/** An in-process server as the agent program knows it: the calls go back to the parent. */
export interface ServedByParent {
  type: 'sdk'
  name: string
  tools: ToolDescription[]
}

/** Everything the agent program needs to know about a query. Never given as arguments: it holds secrets. */
export type ProgramOptions = ProgramSettings &
  ThinkingOptions & {
    mcpServers: Record<string, RemoteServerConfig | StdioServerConfig | ServedByParent>
    /** The events that the parent has callbacks for. */
    hooks: HookEventName[]
    /** Whether the parent answers permission questions. */
    canUseTool: boolean
    /** Whether the parent tells which files searches may open. */
    readableFiles: boolean
  }

/** Down, from the parent to the agent program. The first frame is `start`, the second `user`. */
export type ParentFrame =
  | { type: 'start'; options: ProgramOptions }
  /** An empty text calls no model. */
  | { type: 'user'; message: SdkUserMessage }
  | { type: 'answer'; id: number; answer: unknown }
  /** The parent could not answer, as when a callback threw. */
  | { type: 'answer'; id: number; failure: string }
  | { type: 'interrupt' }
  /** Asks for the state of the tool servers. */
  | { type: 'status'; id: number }

/** What the agent program can ask its parent, with the answers. */
export interface ParentQuestions {
  hook: { ask: HookInput; answer: HookAnswer }
  permission: { ask: { toolName: string; input: Record<string, unknown> }; answer: PermissionAnswer }
  tool: { ask: { server: string; tool: string; input: Record<string, unknown> }; answer: CallToolResult }
  readable: { ask: { paths: string[] }; answer: string[] }
}

export type ParentQuestion = {
  [Kind in keyof ParentQuestions]: { kind: Kind; ask: ParentQuestions[Kind]['ask'] }
}[keyof ParentQuestions]

/** Up, from the agent program to the parent. */
export type ChildFrame =
  | { type: 'message'; message: SdkMessage }
  | { type: 'ask'; id: number; question: ParentQuestion }
  /** Answers `status`. */
  | { type: 'answer'; id: number; answer: McpServerStatus[] }

/**
 * The frames of a stream, one JSON text a line. Ends with the stream.
 * Lines that are no frame, such as stray output of a library, are skipped.
 */
export async function* readFrames<Frame extends ParentFrame | ChildFrame>(input: Readable): AsyncGenerator<Frame> {
  input.setEncoding('utf8')
  // A frame with an image is many chunks long: they are joined once, not at every chunk.
  let parts: string[] = []
  for await (const chunk of input as AsyncIterable<string>) {
    let start = 0
    for (let end = chunk.indexOf('\n'); end !== -1; end = chunk.indexOf('\n', start)) {
      parts.push(chunk.slice(start, end))
      start = end + 1
      const frame = parseFrame<Frame>(parts.join(''))
      parts = []
      if (frame) yield frame
    }
    if (start < chunk.length) parts.push(chunk.slice(start))
  }
}

function parseFrame<Frame>(line: string): Frame | undefined {
  if (!line.startsWith('{')) return undefined
  try {
    // Both ends are built from the same sources, so a line that parses is a frame.
    return JSON.parse(line) as Frame
  } catch {
    return undefined
  }
}

/** Resolves when the frame was handed over; a reader that is gone is no failure of the writer. */
export function writeFrame(output: Writable, frame: ParentFrame | ChildFrame): Promise<void> {
  return new Promise(resolve => {
    if (!output.writable) resolve()
    else output.write(`${JSON.stringify(frame)}\n`, () => resolve())
  })
}
