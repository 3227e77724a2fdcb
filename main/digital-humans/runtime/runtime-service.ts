/*
 * Puts memories, agent runs, prompt snapshots and the Python check behind one service. A session
 * id is first turned into a digital human and role by the injected `sessions`, and that context
 * decides who owns a memory, what an agent may do and whom an audit event names. Memory calls go
 * to their stores and then leave an event with metadata only. An agent run is opened in the
 * ledger, carried out by the executor and closed in the ledger whichever way it ends.
 */
import type { RoleMemory } from '../../../common/digital-humans/memory'
import type { RuntimeScope } from '../../../common/digital-humans/tool-scope'
import { errorText } from '../../../common/error-text'
import { type RuntimePythonEnsureInput, RuntimePythonEnvironmentService } from '../../environments/python-environment'
import type { RuntimePythonEnvStatus } from '../../environments/python-environment-records'
import { createRuntimeHomePaths, type RuntimeHomePaths } from '../../environments/runtime-home'
import { createLogger } from '../../logging/debug-logger'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { type NewMemory, type ProjectMemory, ProjectMemoryService, RoleMemoryService } from '../memories'
import type { RuntimeMemoryFilter } from '../memory-store'
import { SqliteExecutionRunRepository } from '../runs/execution-run-repository'
import { type RuntimeClock, runtimeClock } from '../runtime-clock'
import type { RuntimePromptSnapshot } from '../runtime-records'
import { RuntimePromptSnapshotRepository } from './prompt-snapshots'
import {
  type RunnableAgentResolver,
  RuntimeAgentExecutor,
  type RuntimeAgentInstructions,
  type RuntimeAgentRun,
} from './runtime-agent-executor'
import { RuntimeAuditLogService, type RuntimeAuditPayload } from './runtime-audit-log'

/** The digital human and the role that an agent session speaks as. */
export interface RuntimeSessionContext {
  sessionId: string
  /** The digital human, which owns what its sessions remember. */
  ownerId: string
  roleInstanceId: string | undefined
}

/** How the service learns about agent sessions. */
export interface RuntimeSessions {
  /** Nothing for a session that is not bound to a digital human. */
  resolveSessionContext(sessionId: string): RuntimeSessionContext | null
  /**
   * Null means that no scope is known, and the executor then receives no list of allowed agents at
   * all, which is not the same as an empty list.
   */
  resolveRuntimeScope(request: { sessionId: string; workspaceTaskId?: string }): RuntimeScope | null
}

export interface RuntimeServiceOptions {
  databaseRuntime: DatabaseRuntime
  agentResolver: RunnableAgentResolver
  /** Read from the environment when left out. */
  runtimeHome?: RuntimeHomePaths
  runtimePythonEnvironment?: RuntimePythonEnsureInput
  clock?: RuntimeClock
}

/**
 * `query` is the callers' word; `toFilter` turns it into the `textIncludes` of the stores.
 */
type MemoryQuestion = Pick<RuntimeMemoryFilter, 'kind' | 'limit'> & { query?: string }
type MemoryInput = Pick<NewMemory, 'kind' | 'content' | 'confidence'> & { workspaceTaskId?: string }

export interface RuntimeAgentRequest {
  sessionId: string
  workspaceId: string
  workspaceTaskId?: string
  /** The run of the turn that starts the agent. */
  rootExecutionRunId?: string
  /** The ledger has the run already, and whoever put it there ends it. */
  recordedRunId?: string
  /** The agent's slug. */
  agentRef: string
  executorId?: string
  input: Record<string, unknown>
}

/** With instructions, whoever asked for the run carries it out. */
export interface RuntimeAgentAnswer extends Partial<RuntimeAgentInstructions> {
  run: Omit<RuntimeAgentRun, 'instructions'>
  rootExecutionRunId: string
  executionRunId: string
}

const logger = createLogger('runtime:service')

/** Memories, agent runs and the audit trail of digital humans. */
export class RuntimeService {
  readonly runtimeHome: RuntimeHomePaths
  readonly auditLog: RuntimeAuditLogService
  readonly pythonEnvironment: RuntimePythonEnvironmentService
  private readonly clock: RuntimeClock
  private readonly runs: SqliteExecutionRunRepository
  private readonly roleMemories: RoleMemoryService
  private readonly projectMemories: ProjectMemoryService
  private readonly snapshots = new RuntimePromptSnapshotRepository()
  private readonly executor: RuntimeAgentExecutor

  constructor(
    { databaseRuntime, agentResolver, clock = runtimeClock, ...options }: RuntimeServiceOptions,
    private readonly sessions: RuntimeSessions,
  ) {
    this.clock = clock
    this.runtimeHome = options.runtimeHome ?? createRuntimeHomePaths()
    this.runs = new SqliteExecutionRunRepository(databaseRuntime)
    this.auditLog = new RuntimeAuditLogService(databaseRuntime, clock)
    this.roleMemories = new RoleMemoryService(databaseRuntime, clock)
    this.projectMemories = new ProjectMemoryService(databaseRuntime, clock)
    this.pythonEnvironment = new RuntimePythonEnvironmentService(this.runtimeHome, {
      now: clock.now,
      defaultEnsureOptions: options.runtimePythonEnvironment,
    })
    // The executor is made last because it shares the audit log and the Python environment built
    // above.
    const { auditLog, pythonEnvironment } = this
    this.executor = new RuntimeAgentExecutor({ agentResolver, auditLog, pythonEnvironment, clock })
  }

  writeAuditEvent(event: string, payload?: RuntimeAuditPayload): void {
    this.auditLog.write(event, payload)
  }

  savePromptSnapshot(snapshot: RuntimePromptSnapshot): RuntimePromptSnapshot {
    return this.snapshots.save(snapshot)
  }

  /** For pages: what the session's partner remembers, without an audit event. */
  listRoleMemory(sessionId: string, filter?: RuntimeMemoryFilter): RoleMemory[] {
    const context = this.sessions.resolveSessionContext(sessionId)
    // The owner is the digital human, not the session, so memories written in its other sessions
    // are found too.
    return context ? this.roleMemories.query(context.ownerId, filter) : []
  }

  readRuntimeMemory({ sessionId, ...question }: MemoryQuestion & { sessionId: string }): RoleMemory[] {
    const context = this.sessions.resolveSessionContext(sessionId)
    // An unbound session has no memories to read, so it gets an empty list and no audit event.
    // Writing is stricter and throws.
    if (!context) return []
    const memories = this.roleMemories.query(context.ownerId, toFilter(question))
    this.auditQuery(context, question, memories)
    return memories
  }

  listRuntimeMemory(request: Omit<MemoryQuestion, 'query'> & { sessionId: string }): RoleMemory[] {
    // Leaves the same `runtime.memory.queried` event as a read, with `hasQuery` false because the
    // type allows no query.
    return this.readRuntimeMemory(request)
  }

  writeRuntimeMemory({ sessionId, workspaceTaskId, ...memory }: MemoryInput & { sessionId: string }): RoleMemory {
    const context = this.requireSessionContext(sessionId)
    const { ownerId, roleInstanceId } = context
    const source = { sessionId, taskId: workspaceTaskId }
    // Owner, role and source are spread after the caller's fields, so they come from the session's
    // context even if the input has keys of the same names.
    const written = this.roleMemories.writeMemory({ ...memory, ownerId, roleInstanceId, source })
    this.auditWrite(context, workspaceTaskId, written)
    return written
  }

  readProjectMemory(request: MemoryQuestion & { workspaceId: string; sessionId?: string }): ProjectMemory[] {
    const { workspaceId, sessionId, ...question } = request
    // Without a session id the workspace alone is enough and the event names no digital human. A
    // session id that is given must be bound, or the call throws before it reads anything.
    const context = sessionId === undefined ? undefined : this.requireSessionContext(sessionId)
    const memories = this.projectMemories.query(workspaceId, toFilter(question))
    this.auditQuery(context, question, memories, { scope: 'project', workspaceId })
    return memories
  }

  writeProjectMemory(request: MemoryInput & { workspaceId: string; sessionId?: string }): ProjectMemory {
    const { workspaceId, sessionId, workspaceTaskId, ...memory } = request
    const context = sessionId === undefined ? undefined : this.requireSessionContext(sessionId)
    // The empty object lets the fields come out undefined when no session was given, and the
    // memory's source then names no digital human or role.
    const { ownerId: digitalHumanInstanceId, roleInstanceId } = context ?? {}
    const source = { sessionId, taskId: workspaceTaskId, digitalHumanInstanceId, roleInstanceId }
    const written = this.projectMemories.writeMemory({ ...memory, workspaceId, source })
    this.auditWrite(context, workspaceTaskId, written, { scope: 'project', workspaceId })
    return written
  }

  /** Records the agent's run in the ledger. A refused agent gives a failed run, not an error. */
  async runRuntimeAgent(request: RuntimeAgentRequest): Promise<RuntimeAgentAnswer> {
    const { sessionId, workspaceId, workspaceTaskId, agentRef, executorId = agentRef, input } = request
    // Resolved before the run is opened, so an error here leaves no running row behind.
    const scope = this.sessions.resolveRuntimeScope({ sessionId, workspaceTaskId })
    const { recordedRunId } = request
    // A run that is already recorded is not started again and counts as its own root: with
    // `recordedRunId` `r1`, both ids in the answer are `r1` and a root in the request is not
    // looked up.
    const { id: executionRunId, rootExecutionRunId } = recordedRunId
      ? { id: recordedRunId, rootExecutionRunId: recordedRunId }
      : this.startRun(request)
    // The one place where a run is closed. It does nothing for a recorded run, whose status
    // belongs to whoever put it in the ledger; a change from here would end it twice.
    const finish = (status: 'succeeded' | 'failed', at: string, result: Record<string, Record<string, unknown>>) => {
      if (!recordedRunId) this.runs.transition(workspaceId, executionRunId, status, at, result)
    }
    // Starts after the run is opened, so that whatever fails inside can still close the row.
    try {
      const context = this.sessions.resolveSessionContext(sessionId)
      // Takes the instructions out of the run, which keeps them out of `run` in the answer and out
      // of the ledger.
      const { instructions, ...run } = await this.executor.execute({
        sessionId,
        workspaceTaskId,
        executionRunId,
        executorId,
        ref: agentRef,
        input,
        digitalHumanInstanceId: context?.ownerId,
        roleInstanceId: context?.roleInstanceId,
        allowedAgentRefs: scope?.agents,
      })
      // The executor says `completed` where the ledger says `succeeded`. Any other status is a
      // failure with the run's error as its message, and the method still returns normally.
      if (run.status === 'completed') finish('succeeded', run.endedAt, { output: run.output ?? {} })
      else finish('failed', run.endedAt, { error: { message: run.error ?? 'Runnable agent failed' } })
      // For a refused agent the instructions are undefined, and spreading that adds no keys.
      return { ...instructions, run, rootExecutionRunId, executionRunId }
    } catch (error) {
      // An exception gives no end time, so the clock supplies one. The error is thrown again after
      // the row is closed, because the caller must learn of it too.
      finish('failed', this.clock.now(), { error: { message: errorText(error) } })
      throw error
    }
  }

  /** Tells which Python a tool will run with. None is an answer too, not an error. */
  checkRuntimePythonEnvironment(request: {
    sessionId: string
    workspaceTaskId?: string
    executionKind: string
    ref: string
    createIfMissing?: boolean
  }): { pythonEnvRef: string; pythonEnvStatus: RuntimePythonEnvStatus } {
    // By default the check doesn't ask for a missing environment to be created; a caller has to
    // request that.
    const { sessionId, workspaceTaskId, executionKind, ref, createIfMissing = false } = request
    const context = this.sessions.resolveSessionContext(sessionId) ?? undefined
    const { ref: pythonEnvRef, health } = this.pythonEnvironment.ensureDefault({ createIfMissing })
    const environment = { pythonEnvRef, pythonEnvStatus: health.status }
    // The session id is set again after the spread, because an unbound session has no context and
    // its event would otherwise name no session.
    const subject = { ...auditSubject(context), sessionId, workspaceTaskId }
    const details = { executionKind, ref, ...environment, createIfMissing }
    logger.debug('[runtime:python-env] readiness checked', { ...subject, ...details })
    this.auditLog.write('runtime.execution-env.checked', { ...subject, status: health.status, details })
    return environment
  }

  /**
   * For the calls that can't go on without an owner. Reading a digital human's own memories
   * handles null itself.
   */
  private requireSessionContext(sessionId: string): RuntimeSessionContext {
    const context = this.sessions.resolveSessionContext(sessionId)
    if (!context) throw new Error(`Runtime session not found: ${sessionId}`)
    return context
  }

  /** A run below the turn's, or one of its own. */
  private startRun(request: RuntimeAgentRequest) {
    const { sessionId, workspaceId, rootExecutionRunId, agentRef, input } = request
    // The parent is looked up within the request's workspace, and one that isn't found stops the
    // call before a new row exists.
    const parent = rootExecutionRunId ? this.runs.get(workspaceId, rootExecutionRunId) : undefined
    if (rootExecutionRunId && !parent) throw new Error(`Root Execution Run not found: ${rootExecutionRunId}`)
    const now = this.clock.now()
    // The root is taken from the parent's own root, not from the parent's id. If B runs below A
    // and C below B, C gets A as root and B as parent, so the entire tree shares one root id.
    // Without a parent these fields are left out.
    const { id } = this.runs.create({
      id: this.clock.createId('execution-run'),
      workspaceId,
      sessionId,
      kind: 'agent',
      createdAt: now,
      input: { agentRef, ...input },
      ...(parent && {
        rootExecutionRunId: parent.rootExecutionRunId,
        parentExecutionRunId: parent.id,
        attemptId: parent.attemptId,
      }),
    })
    // Uses the same time as the creation. The returned record supplies the id and the root that
    // `runRuntimeAgent` puts in its answer.
    return this.runs.transition(workspaceId, id, 'running', now)
  }

  private auditQuery(
    context: RuntimeSessionContext | undefined,
    { kind, query }: MemoryQuestion,
    found: readonly unknown[],
    place: Record<string, string> = {},
  ): void {
    // Records that there was a query but not its text. A query of spaces counts as none.
    const details = { ...place, kind, hasQuery: Boolean(query?.trim()), resultCount: found.length }
    this.auditLog.write('runtime.memory.queried', { ...auditSubject(context), status: 'completed', details })
  }

  private auditWrite(
    context: RuntimeSessionContext | undefined,
    workspaceTaskId: string | undefined,
    { id: memoryId, kind, sensitivity, retention, confidence }: RoleMemory | ProjectMemory,
    place: Record<string, string> = {},
  ): void {
    // Lists the fields one by one so that the memory's content stays out of the audit trail. A
    // project memory adds its scope and workspace through `place`.
    const details = { ...place, kind, sensitivity, retention, confidence }
    const subject = { ...auditSubject(context), workspaceTaskId, memoryId }
    this.auditLog.write('runtime.memory.written', { ...subject, status: 'completed', details })
  }
}

const toFilter = ({ kind, query, limit }: MemoryQuestion): RuntimeMemoryFilter => ({ kind, textIncludes: query, limit })

const auditSubject = (context: RuntimeSessionContext | undefined) => ({
  sessionId: context?.sessionId,
  digitalHumanInstanceId: context?.ownerId,
  roleInstanceId: context?.roleInstanceId,
})
