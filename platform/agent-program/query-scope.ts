import type { ApiUsage } from '../agent-sdk/messages-api'
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { ParentLink } from './parent-link'
import type { RemoteServers } from './remote-servers'
import { contextWindowOf, plainModelName } from './request-body'
import type { SessionStore } from './session-store'
import type {
  BackgroundJobs,
  NestedConversation,
  PluginSkill,
  SideRequest,
  ToolContext,
  ToolOutcome,
} from './tools/tool-types'

/** A tool that the model may call, wherever it runs. */
export interface OfferedTool {
  name: string
  description: string
  inputSchema: Record<string, unknown>
  /** Runs without asking. */
  isPlainRead: boolean
  /** Waits until the calls before it are done. */
  runsInTurn: boolean
  run(input: Record<string, unknown>, context: ToolContext): Promise<ToolOutcome>
}

/** What all conversations of one query share. */
export interface QueryScope {
  readonly options: ProgramOptions
  readonly env: NodeJS.ProcessEnv
  readonly configFolder: string
  readonly sessionId: string
  readonly parent: ParentLink
  readonly servers: RemoteServers
  readonly skills: readonly PluginSkill[]
  readonly background: BackgroundJobs
  readonly usage: UsageTotals
  /** Aborted when the query ends. */
  readonly signal: AbortSignal
  runConversation(conversation: NestedConversation): Promise<{ text: string; isError: boolean }>
  ask(request: SideRequest): ReturnType<ToolContext['ask']>
}

/** The main conversation of a query, or that of a subagent. */
export interface Conversation {
  readonly store: SessionStore
  readonly systemPrompt: string
  readonly model: string
  readonly tools: ReadonlyMap<string, OfferedTool>
  /** The `Task` call that a subagent works for. */
  readonly parentToolUseId: string | null
  readonly signal: AbortSignal
}

/** Counts what every request of a query used. */
export class UsageTotals {
  readonly total: Required<ApiUsage> = {
    input_tokens: 0,
    output_tokens: 0,
    cache_read_input_tokens: 0,
    cache_creation_input_tokens: 0,
  }
  private readonly models: Set<string>

  constructor(
    mainModel: string,
    private readonly env: NodeJS.ProcessEnv,
  ) {
    this.models = new Set([mainModel])
  }

  add(model: string, usage: ApiUsage): void {
    this.models.add(model)
    this.total.input_tokens += usage.input_tokens
    this.total.output_tokens += usage.output_tokens
    this.total.cache_read_input_tokens =
      (this.total.cache_read_input_tokens ?? 0) + (usage.cache_read_input_tokens ?? 0)
    this.total.cache_creation_input_tokens =
      (this.total.cache_creation_input_tokens ?? 0) + (usage.cache_creation_input_tokens ?? 0)
  }

  /** The main model comes first. */
  get byModel(): Record<string, { context_window?: number }> {
    return Object.fromEntries(
      [...this.models].map(model => [plainModelName(model), { context_window: contextWindowOf(model, this.env) }]),
    )
  }
}
