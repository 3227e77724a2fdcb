import type { ApiMessage, ApiTool, ImageBlock, ResponseBlock, TextBlock } from '../../agent-sdk/messages-api'
import type { ProgramOptions } from '../../agent-sdk/protocol'
import type { ApprovedWrite, HookAnswer, HookInput, SdkTaskNotificationMessage } from '../../agent-sdk/types'
import type { KnownFiles } from './known-files'

/** What the program has to know of a tool to offer it. */
export interface BuiltInToolInfo {
  name: string
  description: string
  /** JSON Schema of the input. */
  inputSchema: Record<string, unknown>
  /** Runs without asking. */
  isReadOnly: boolean
  /** Waits until the calls before it are done, because it may change what they work with. */
  runsInTurn: boolean
}

/** A tool that the agent program brings along. */
export interface BuiltInTool extends BuiltInToolInfo {
  /** A failure may be thrown: its message becomes the text of a failed result. */
  run(input: Record<string, unknown>, context: ToolContext): Promise<ToolOutcome>
}

/** What a tool answers the model. */
export interface ToolOutcome {
  content: string | (TextBlock | ImageBlock)[]
  isError?: boolean
  /** Goes to the application only. */
  structuredContent?: Record<string, unknown>
}

/** What a tool call finds around it. */
export interface ToolContext {
  toolUseId: string
  sessionId: string
  /** Shell commands start here, and relative paths count from here. */
  cwd: string
  /** The program's environment, which shell commands inherit. */
  env: NodeJS.ProcessEnv
  options: ProgramOptions
  /** Files and folders that the user lets this very call write. */
  approvedWrites?: readonly ApprovedWrite[]
  /** The program's configuration folder. */
  configFolder: string
  /** Aborted when the query ends. */
  signal: AbortSignal
  skills: readonly PluginSkill[]
  background: BackgroundJobs
  knownFiles: KnownFiles
  /** Of the given files those that `Read` would be allowed to open; the others are skipped by searches. */
  readableFiles(paths: string[]): Promise<string[]>
  /** One request outside the conversation, with the helper model unless another is named. */
  ask(request: SideRequest): Promise<ResponseBlock[]>
  /** Runs a conversation of its own to its end, for a subagent. */
  runConversation(conversation: NestedConversation): Promise<{ text: string; isError: boolean }>
  callHook(input: HookInput): Promise<HookAnswer>
}

export interface SideRequest {
  messages: ApiMessage[]
  system?: string
  model?: string
  maxTokens?: number
  /** Tools that the endpoint runs itself, such as its web search, have a type in place of a schema. */
  tools?: (ApiTool | { type: string; name: string; [setting: string]: unknown })[]
}

export interface NestedConversation {
  prompt: string
  systemPrompt: string
  /** Names of the tools on offer; absent means those of the main conversation but `Task`. */
  tools?: string[]
  model?: string
  /** The `Task` call; its tool messages go out with this id. */
  parentToolUseId: string
  /** Absent when the query keeps no transcripts. */
  transcriptPath?: string
  signal: AbortSignal
}

/** A skill that a plugin folder holds. */
export interface PluginSkill {
  /** The plugin's name, a colon and the slug. */
  qualifiedName: string
  slug: string
  /** As the user sees it; empty when `SKILL.md` gives none. */
  name: string
  description: string
  /** The folder of `SKILL.md`, with links followed. */
  folder: string
}

export type BackgroundJobEnd = Pick<SdkTaskNotificationMessage, 'status' | 'summary'>

/** Work that goes on after its tool call was answered. */
export interface BackgroundJob {
  id: string
  kind: 'shell' | 'subagent'
  outputFile?: string
  /** Never rejects. */
  ended: Promise<BackgroundJobEnd>
  stop(): void
}

/** What is running in the background. Its end goes out as a `task_notification`. */
export interface BackgroundJobs {
  add(job: BackgroundJob): void
  find(id: string): BackgroundJob | undefined
  /** Resolves when no subagent is left; shells may outlive the query. */
  subagentsEnded(): Promise<void>
  /** Stops subagents, and with `shells` also the shells. */
  stopAll(what: { shells: boolean }): void
}
