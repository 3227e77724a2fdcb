/** What a partner's small, reusable agent is called and which input and output it has. */
export interface RunnableAgentManifest {
  schemaVersion: 1
  slug: string
  name: string
  description: string
  /** A free label such as "0.1.0". */
  version: string
  runtime: { type: 'llm'; entrypoint: 'SKILL.md' }
  inputSchema: RunnableAgentSchema
  outputSchema?: RunnableAgentSchema
  /** Sources that a run enables for its session. */
  requiredSources?: string[]
  tags?: string[]
  source: { type: 'local' }
  createdAt: string
  updatedAt: string
  /** Keys of other readers, such as the apps bound to the agent, are kept as they are. */
  [key: string]: unknown
}

/** The part of JSON Schema that is checked. Other keywords may stand beside it. */
export interface RunnableAgentSchema {
  type: 'string' | 'number' | 'integer' | 'boolean' | 'object' | 'array'
  enum?: unknown[]
  required?: string[]
  properties?: Record<string, RunnableAgentSchema>
  items?: RunnableAgentSchema
  [key: string]: unknown
}

export interface RunnableAgentIssue {
  /** Where it is, with dots: "inputSchema.properties.topic.type". */
  path: string
  message: string
}

export interface RunnableAgentValidation {
  valid: boolean
  issues: RunnableAgentIssue[]
}

/** A stored agent. Times are ISO-8601 texts. */
export interface RunnableAgent {
  slug: string
  manifest: RunnableAgentManifest
  /** The text of its SKILL.md. */
  skill: string
  /** The agent's folder. */
  path: string
  currentVersion?: number
  createdAt: string
  updatedAt: string
}

/** An agent without what it is told to do. */
export type RunnableAgentSummary = Pick<RunnableAgent, 'slug' | 'currentVersion' | 'updatedAt'> &
  Pick<RunnableAgentManifest, 'name' | 'description' | 'tags'>

export interface RunnableAgentVersion {
  slug: string
  version: number
  /** As it was handed in for this version. */
  manifest: Record<string, unknown>
  skill: string
  releaseNote: string
  createdAt: string
  path: string
}

/** An agent as the model or a page hands it in. The store completes and checks the manifest. */
export interface RunnableAgentInput {
  manifest: { slug: string; [key: string]: unknown }
  skill: string
  releaseNote?: string
}

export type AgentRunStatus = 'queued' | 'running' | 'submitted' | 'completed' | 'failed' | 'cancelled'

/** One run of an agent in a conversation. Times are ISO-8601 texts. */
export interface AgentRun {
  id: string
  sessionId: string
  runnableAgentSlug: string
  status: AgentRunStatus
  input: Record<string, unknown>
  output?: unknown
  error?: string
  /** The answer that completed the run. */
  messageId?: string
  turnId?: string
  /** The user message that started the run. */
  submittedMessageId?: string
  createdAt: string
  updatedAt: string
  completedAt?: string
}
