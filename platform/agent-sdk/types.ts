import type { ModelFailure } from '../../common/sessions/typed-error'
import type { InProcessServerConfig } from './in-process-server'
import type {
  ApiMessage,
  ApiStreamEvent,
  ApiUsage,
  RedactedThinkingBlock,
  TextBlock,
  ThinkingBlock,
  ToolResultBlock,
  ToolUseBlock,
} from './messages-api'

/** A running query: one child process, one user message, one final `result`. */
export interface Query extends AsyncIterableIterator<SdkMessage> {
  /** Lets running tools answer, starts nothing new and ends with a successful `result`. */
  interrupt(): Promise<void>
  /** Resolves when every server of `mcpServers` has been tried. */
  mcpStatus(): Promise<McpServerStatus[]>
}

/** The user's message; a text prompt is turned into one. */
export interface SdkUserMessage {
  type: 'user'
  message: ApiMessage & { role: 'user' }
  parent_tool_use_id: null
  session_id: string
}

// Tool servers

export interface RemoteServerConfig {
  type: 'http' | 'sse'
  url: string
  headers?: Record<string, string>
}

export interface StdioServerConfig {
  type: 'stdio'
  command: string
  args?: string[]
  env?: Record<string, string>
}

/** Remote and stdio servers are connected by the agent program, in-process ones are served by the caller. */
export type McpServerConfig = RemoteServerConfig | StdioServerConfig | InProcessServerConfig

export interface McpServerStatus {
  name: string
  status: 'connected' | 'failed' | 'needs-auth' | 'pending'
  error?: string
  serverInfo?: { name: string; version: string }
}

// Hooks and permissions

export interface PreToolUseInput {
  hook_event_name: 'PreToolUse'
  tool_name: string
  tool_use_id: string
  tool_input: Record<string, unknown>
  /** The places at which a file tool is going to act. */
  real_paths?: { path: string; realPath?: string }[]
  /** The `Task` call of the subagent that wants this; null in the main conversation. */
  parent_tool_use_id: string | null
}

export interface SubagentStartInput {
  hook_event_name: 'SubagentStart'
  agent_id: string
  agent_type: string
}

export interface SubagentStopInput {
  hook_event_name: 'SubagentStop'
  agent_id: string
  agent_transcript_path?: string
}

export type HookInput = PreToolUseInput | SubagentStartInput | SubagentStopInput
export type HookEventName = HookInput['hook_event_name']

/** Lets the tool call go on, perhaps with another input or a text for the model. */
/** A place outside the open folders that the user lets one command write. The paths are real ones. */
export interface ApprovedWrite {
  path: string
  /** The folder around it, when the command has to make, remove or rename it. */
  folder?: string
}

export interface HookContinue {
  continue: true
  hookSpecificOutput?: {
    hookEventName: 'PreToolUse'
    updatedInput?: Record<string, unknown>
    /** What the sandbox opens for this call. */
    approvedWrites?: ApprovedWrite[]
    /** Follows the tool results as a text of its own. */
    additionalContext?: string
    /** The user's messages that this text carries; each counts like a `promptId`. */
    promptIds?: string[]
  }
}

/** Fails this one call with the reason as its text; the model goes on. */
export interface HookRefusal {
  continue: false
  decision: 'block'
  reason: string
}

export type HookAnswer = HookContinue | HookRefusal

/** There is no time-out, since a hook may ask the user. A hook that throws refuses the call. */
export type HookCallback = (input: HookInput) => Promise<HookAnswer>

/** The callbacks of a group run for every tool, in order. */
export type HookMap = Partial<Record<HookEventName, { callbacks: HookCallback[] }[]>>

export type PermissionAnswer =
  { behavior: 'allow'; updatedInput: Record<string, unknown> } | { behavior: 'deny'; message: string }

export type CanUseTool = (toolName: string, input: Record<string, unknown>) => Promise<PermissionAnswer>

// Options

/**
 * Commands work in a room of their own: with temporary folders of the turn in the place of the machine's, without the
 * sockets of other programs, and with an environment that is made of what is allowed.
 */
export interface Room {
  /** Holds the temporary files of the turn. */
  folder: string
  /** Stays as it is although it may lie below the machine's temporary folders. */
  keeps: string[]
}

export interface SandboxSettings {
  enabled: boolean
  failIfUnavailable: boolean
  /** Whether the model may ask to run a command outside the sandbox. */
  allowUnsandboxedCommands: boolean
  autoAllowBashIfSandboxed: boolean
  filesystem?: { allowWrite: string[]; denyWrite: string[]; denyRead: string[]; allowRead: string[] }
  /** Missing for a user who has approved full access. */
  room?: Room
  /** The program's variables that no command gets. */
  privateVariables?: string[]
  /** What shell commands get on top of their environment, and nothing else that the program starts. */
  commandVariables?: Record<string, string>
}

export interface ManagedSettings {
  sandbox: { enabled: true; network: { allowedDomains: string[]; allowManagedDomainsOnly: true } }
}

export type ThinkingOptions =
  | { thinking: { type: 'disabled' }; effort?: undefined; maxThinkingTokens?: undefined }
  | { thinking: { type: 'adaptive' }; effort: 'low' | 'medium' | 'high' | 'max'; maxThinkingTokens?: undefined }
  /** 0 means none. */
  | { maxThinkingTokens: number; thinking?: undefined; effort?: undefined }
  | { thinking?: undefined; effort?: undefined; maxThinkingTokens?: undefined }

/** How the agent program is started. */
export interface LaunchOptions {
  /** A script entry point (".js", ".cjs" or ".mjs"), or a program that runs by itself. */
  pathToClaudeCodeExecutable?: string
  /** The runtime of a script entry point; the running Node stands in for a "bun" that is not installed. */
  executable?: string
  /** Arguments of the runtime, before the entry point. Node gets "--preload" as "--import". */
  executableArgs?: string[]
  /** The program's whole environment. */
  env: Record<string, string | undefined>
}

/** What the agent program is to do, apart from callbacks and tool servers. */
export interface ProgramSettings {
  /** Names the user's message. The program says when the conversation holds it, and takes it only once. */
  promptId?: string
  /** A trailing "[1m]" asks for the long context window. */
  model?: string
  /** A text is the whole prompt; the preset is the program's own prompt for a coding agent. */
  systemPrompt?: string | { type: 'preset'; preset: 'claude_code'; append?: string }
  /** The text with which the system prompt begins to differ from turn to turn. What stands before it is cached. */
  systemPromptChangesAt?: string
  /** The built-in tools on offer; absent means none. */
  tools?: string[] | { type: 'preset'; preset: 'claude_code' }
  /** Tools that run without asking. */
  allowedTools?: string[]
  /** Tools that are withheld, whatever the other lists say. */
  disallowedTools?: string[]
  plugins?: { type: 'local'; path: string }[]
  /** Without a mode `canUseTool` decides; "dontAsk" refuses whatever would ask. */
  permissionMode?: 'bypassPermissions' | 'dontAsk'
  /** "bypassPermissions" counts only with this flag. */
  allowDangerouslySkipPermissions?: boolean
  /** The conversation to go on with. */
  resume?: string
  /** Goes on in a copy of the resumed conversation. */
  forkSession?: boolean
  /** The API message id of the last response that a fork takes over. */
  resumeSessionAt?: string
  /** False writes no transcript. */
  persistSession?: boolean
  /** How many model responses the query may take. */
  maxTurns?: number
  maxTokens?: number
  temperature?: number
  outputFormat?: { type: 'json_schema'; schema: Record<string, unknown> }
  sandbox?: SandboxSettings
  managedSettings?: ManagedSettings
  includePartialMessages?: boolean
}

export type QueryOptions = LaunchOptions &
  ProgramSettings &
  ThinkingOptions & {
    cwd?: string
    /** Key to server; the model sees its tools as "mcp__", key, "__", tool. */
    mcpServers?: Record<string, McpServerConfig>
    hooks?: HookMap
    /** Asked for every call that is not a plain read; without it such a call is refused. */
    canUseTool?: CanUseTool
    /** Of the given files those that `Read` would be allowed to open; searches skip the others. */
    readableFiles?: (paths: string[]) => Promise<string[]>
    /** Error output as it comes. */
    stderr?: (chunk: string) => void
    /** A hard stop: the query throws `AbortError` at once. */
    abortController?: AbortController
  }

// Messages

interface MessageFields {
  session_id: string
  uuid: string
}

export interface SdkInitMessage extends MessageFields {
  type: 'system'
  subtype: 'init'
  /** Every tool on offer, by the name the model uses. */
  tools: string[]
}

export interface SdkStatusMessage extends MessageFields {
  type: 'system'
  subtype: 'status'
  /** "asking_again": the model has said nothing that anybody can read. */
  status: 'compacting' | 'asking_again'
}

/** The endpoint has asked for a pause before the next attempt. */
export interface SdkRetryWaitMessage extends MessageFields {
  type: 'system'
  subtype: 'retry_wait'
  wait_seconds: number
}

/** From now on every request of the conversation carries these messages of the user. */
export interface SdkPromptStoredMessage extends MessageFields {
  type: 'system'
  subtype: 'prompt_stored'
  prompt_ids: string[]
}

export interface SdkCompactBoundaryMessage extends MessageFields {
  type: 'system'
  subtype: 'compact_boundary'
}

export interface SdkTaskNotificationMessage extends MessageFields {
  type: 'system'
  subtype: 'task_notification'
  task_id: string
  status: 'completed' | 'failed' | 'stopped'
  output_file?: string
  summary?: string
}

export type SdkSystemMessage =
  | SdkInitMessage
  | SdkStatusMessage
  | SdkRetryWaitMessage
  | SdkPromptStoredMessage
  | SdkCompactBoundaryMessage
  | SdkTaskNotificationMessage

export interface SdkStreamEventMessage extends MessageFields {
  type: 'stream_event'
  event: ApiStreamEvent
  parent_tool_use_id: null
}

/** One whole model response. It comes after its last content block and before its `message_delta`. */
export interface SdkAssistantMessage extends MessageFields {
  type: 'assistant'
  message: {
    id: string
    content: (TextBlock | ThinkingBlock | RedactedThinkingBlock | ToolUseBlock)[]
    usage?: Omit<ApiUsage, 'output_tokens'> & { output_tokens?: number }
  }
  /** The `Task` call that a subagent's message belongs to. */
  parent_tool_use_id: string | null
  isReplay?: boolean
}

/** The results of all tool calls of one response. */
export interface SdkToolResultsMessage extends MessageFields {
  type: 'user'
  message: { role: 'user'; content: string | (SdkToolResultBlock | TextBlock)[] }
  tool_use_result?: unknown
  parent_tool_use_id: string | null
  isReplay?: boolean
}

export interface SdkToolResultBlock extends ToolResultBlock {
  structuredContent?: Record<string, unknown>
}

export interface SdkToolProgressMessage extends MessageFields {
  type: 'tool_progress'
  tool_use_id: string
  tool_name: string
  parent_tool_use_id: string | null
  elapsed_seconds: number
}

export interface SdkResultMessage extends MessageFields {
  type: 'result'
  subtype: 'success' | 'error_max_turns' | 'error_during_execution'
  is_error: boolean
  /** The text of the last response. */
  result?: string
  /** Why the answer is missing or incomplete. Every result that is an error has it. */
  failure?: ModelFailure
  /** Sums of the whole query. */
  usage: ApiUsage
  cost_usd?: number
  /** The main model comes first. */
  model_usage?: Record<string, { context_window?: number }>
  structured_output?: unknown
}

export type SdkMessage =
  | SdkSystemMessage
  | SdkStreamEventMessage
  | SdkAssistantMessage
  | SdkToolResultsMessage
  | SdkToolProgressMessage
  | SdkResultMessage
