/*
 * Checks that a role may run an agent, loads and validates the agent's package, and hands its
 * manifest and skill text back as instructions. Nothing here carries the agent out: "completed"
 * means that the instructions are ready for the session that asked. Each run is audited at its
 * start and at its end, and an accepted one also leaves a prompt snapshot in the store that all
 * repositories share. A refusal comes back as a failed run with an error code, not as an
 * exception.
 */
import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import { validateRunnableAgentPackage } from '../../../common/partners/agent-validation'
import type { RunnableAgent, RunnableAgentManifest } from '../../../common/partners/runnable-agent'
import { sha256 } from '../../../platform/sha256'
import type { RuntimePythonEnvironmentService } from '../../environments/python-environment'
import { createLogger } from '../../logging/debug-logger'
import type { RuntimeClock } from '../runtime-clock'
import { RuntimePromptSnapshotRepository } from './prompt-snapshots'
import type { RuntimeAuditLogService } from './runtime-audit-log'

/** Where runnable agents are kept. */
export interface RunnableAgentResolver {
  get(slug: string): MaybeAgent | Promise<MaybeAgent>
}

/**
 * A resolver may report an unknown slug as null or undefined; both end as RUNTIME_AGENT_NOT_FOUND.
 */
type MaybeAgent = RunnableAgent | null | undefined

export interface RuntimeAgentExecutionInput {
  sessionId: string
  workspaceTaskId?: string
  digitalHumanInstanceId?: string
  roleInstanceId?: string
  executionRunId: string
  executorId: string
  /** The agent's slug. */
  ref: string
  input: Record<string, unknown>
  /** The agents that the session's role may run. Without a list, all. */
  allowedAgentRefs?: readonly string[]
}

export interface RuntimeAgentRun {
  id: string
  executorId: string
  type: 'runnable_agent'
  ref: string
  status: 'completed' | 'failed'
  input: Record<string, unknown>
  output?: Record<string, unknown>
  /** A code such as "RUNTIME_AGENT_NOT_FOUND", or the message of an unexpected error. */
  error?: string
  /** The agent that asked for the run carries it out, by these instructions. */
  instructions?: RuntimeAgentInstructions
  startedAt: string
  endedAt: string
}

export interface RuntimeAgentInstructions {
  executionMode: 'current-session'
  manifest: RunnableAgentManifest
  /** The text of the agent's SKILL.md. */
  skill: string
}

interface ExecutorServices {
  agentResolver: RunnableAgentResolver
  auditLog: RuntimeAuditLogService
  pythonEnvironment: RuntimePythonEnvironmentService
  clock: RuntimeClock
}

/**
 * Success and failure share one event name, so a reader of the audit log has to look at the status
 * to tell them apart.
 */
const PHASES = {
  start: { event: 'runtime.executor.started', status: 'running' },
  complete: { event: 'runtime.executor.completed', status: 'completed' },
  fail: { event: 'runtime.executor.completed', status: 'failed' },
}

const logger = createLogger('runtime:executor')

/** Decides whether a role may run an agent, and prepares the run. */
export class RuntimeAgentExecutor {
  private readonly snapshots = new RuntimePromptSnapshotRepository()

  constructor(private readonly services: ExecutorServices) {}

  /**
   * Errors from the lookup up to the completion record become a failed run. What throws earlier,
   * such as writing the start record, rejects the promise, and so does a failure to write the
   * failure record.
   */
  async execute(request: RuntimeAgentExecutionInput): Promise<RuntimeAgentRun> {
    const { auditLog, pythonEnvironment, clock } = this.services
    // The subject keeps just the ids. The input and the allowed agents are taken out here, so the
    // audit records name the input's keys but not its values.
    const { executorId, ref, input, allowedAgentRefs, ...subject } = request
    const type = 'runnable_agent'
    const startedAt = clock.now()
    // Durations come from the monotonic timer, since the difference between two clock times would
    // be off if the system clock were set in between.
    const timer = performance.now()
    const { ref: pythonEnvRef, health } = pythonEnvironment.ensureDefault({ createIfMissing: false })
    const identity = { executorId, type, ref, pythonEnvRef }
    const record = (phase: keyof typeof PHASES, details: Record<string, unknown>) => {
      const { event, status } = PHASES[phase]
      logger.debug(`[runtime:executor] runtime-agent ${phase}`, { ...subject, ...identity, ...details })
      auditLog.write(event, { ...subject, status, details: { ...identity, ...details } })
    }
    // Shared by both outcomes. The const assertion keeps the type field a literal, as
    // RuntimeAgentRun demands.
    const run = { id: request.executionRunId, executorId, type, ref, input, startedAt } as const

    record('start', { inputKeys: Object.keys(input), pythonEnvStatus: health.status })
    try {
      // Must come before the description, which saves a snapshot: a refused agent leaves none.
      const agent = await this.findAgent(ref, allowedAgentRefs)
      const payload = this.describeRun(request, agent, pythonEnvRef)
      const output = toOutput(agent.manifest, payload)
      const { promptSnapshotId, transcriptRef } = payload
      // Still inside the try: if this record can't be written, the run is reported as failed.
      record('complete', {
        outputKeys: Object.keys(output),
        promptSnapshotId,
        transcriptRef,
        durationMs: Math.round(performance.now() - timer),
      })
      const { manifest, skill } = agent
      const instructions = { executionMode: 'current-session', manifest, skill } as const
      return { ...run, status: 'completed', output, instructions, endedAt: clock.now() }
    } catch (thrown) {
      const error = errorText(thrown)
      const durationMs = Math.round(performance.now() - timer)
      record('fail', { errorCode: error, durationMs })
      return { ...run, status: 'failed', error, endedAt: clock.now() }
    }
  }

  private async findAgent(slug: string, allowed: readonly string[] | undefined): Promise<RunnableAgent> {
    // Asked before the lookup, so a slug outside the role's scope gets the same answer whether or
    // not such an agent exists. An empty list denies every agent; an absent one denies none.
    if (allowed && !allowed.includes(slug)) throw new Error('RUNTIME_AGENT_SCOPE_DENIED')
    const agent = await this.services.agentResolver.get(slug)
    if (!agent) throw new Error('RUNTIME_AGENT_NOT_FOUND')
    if (!validateRunnableAgentPackage(agent.manifest, agent.skill).valid) {
      throw new Error('RUNTIME_AGENT_INVALID_PACKAGE')
    }
    return agent
  }

  /**
   * Saves the run's snapshot and returns the payload that becomes the output. The input's values
   * stay out of both; just their keys are kept.
   */
  private describeRun(request: RuntimeAgentExecutionInput, agent: RunnableAgent, pythonEnvRef: string) {
    const { sessionId, roleInstanceId = 'unknown-role', workspaceTaskId, executionRunId, executorId, ref } = request
    const { manifest, skill, currentVersion } = agent
    const agentVersion = String(currentVersion ?? manifest.version)
    const inputKeys = Object.keys(request.input)
    // Serialised as it stands, so the same manifest with its keys in another order gives another
    // hash.
    const manifestHash = sha256(JSON.stringify(manifest))
    const skillHash = sha256(skill)
    // The agent "writer" at current version 3 gives "writer@3", and "runnable-agent:writer@3" as
    // the version of the role prompt.
    const executorVersion = `${ref}@${agentVersion}`
    // The id follows from the run's id, so describing the same run again replaces its snapshot and
    // does not use up a second place in the store.
    const { id: promptSnapshotId } = this.snapshots.save({
      id: `prompt-snapshot-${executionRunId}`,
      sessionId,
      roleInstanceId,
      workspaceTaskId,
      executorId,
      platformPromptVersion: 'runtime-agent-executor@0.1.0',
      rolePromptVersion: `runnable-agent:${executorVersion}`,
      executorVersion,
      assembledHash: sha256(JSON.stringify({ manifestHash, skillHash, inputKeys, pythonEnvRef })),
      createdAt: this.services.clock.now(),
    })
    return {
      title: manifest.name,
      agentSlug: ref,
      agentVersion,
      executorId,
      inputKeys,
      promptSnapshotId,
      transcriptRef: `audit:runtime-executor/${executionRunId}`,
      manifestHash,
      skillHash,
      pythonEnvRef,
      status: 'pending_real_agent_runtime',
    }
  }
}

/** Under each name that the agent's output has, or under "result". */
function toOutput({ outputSchema }: RunnableAgentManifest, payload: object): Record<string, unknown> {
  // A schema without usable properties counts as one without names, which leads to the single key
  // "result".
  const properties = isRecord(outputSchema?.properties) ? outputSchema.properties : {}
  const names = Object.keys(properties).filter(Boolean)
  // All names share one payload object: properties "summary" and "score" give { summary: payload,
  // score: payload }, and a change through one shows in the other.
  return Object.fromEntries((names.length > 0 ? names : ['result']).map(name => [name, payload]))
}
