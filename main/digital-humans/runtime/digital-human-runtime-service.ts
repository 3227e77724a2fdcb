/*
 * Binds a session to its digital human and works out the prompt, the tools and the scope that its
 * turns run under. A turn first ensures the binding, then assembles the context, saves a snapshot
 * of what the prompt is made of, and returns the policy with the rendered text. A scope can also
 * be asked for apart from a turn; that path never binds, and answers null when there is no active
 * session or role. Both take the tool scope from the same snapshots, so they agree while the state
 * is unchanged. The service keeps no session data itself: bindings are looked up in the registry
 * when needed.
 */
import { resolve } from 'node:path'
import type { RoleMemory } from '../../../common/digital-humans/memory'
import type { SessionRuntimePolicy } from '../../../common/partners/runtime-policy'
import { uniqueStrings } from '../../../common/unique-strings'
import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET } from '../../config/sessions/session-fields'
import { createLogger } from '../../logging/debug-logger'
import { shortLogHash } from '../../logging/log-hash'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { RuntimeMemoryFilter } from '../memory-store'
import { promptContentHash } from '../prompt-assets'
import { runtimeClock } from '../runtime-clock'
import type { RuntimePromptSnapshot } from '../runtime-records'
import { getDigitalHumanRuntimeStore } from '../runtime-registry'
import { type AgentContext, AgentContextAssembler } from './agent-context-assembler'
import { RuntimePromptAssembler } from './prompt-assembler'
import { DigitalHumanRuntimeFoundation, type RuntimeSessionRequest } from './runtime-foundation'
import { type RuntimeScopeRequest, type RuntimeScopeResolution, resolveRuntimeScope } from './runtime-scope'
import { RuntimeService, type RuntimeServiceOptions, type RuntimeSessionContext } from './runtime-service'
import { renderTurnPrompt } from './turn-prompt'

/**
 * The request together with what the session is bound to. Asking again for a bound session gives
 * the same ids.
 */
export interface EnsureSessionResult extends RuntimeSessionRequest {
  digitalHumanInstanceId: string
  roleInstanceId: string
  runtimePolicyRef: string
}

export interface TurnPromptRequest extends RuntimeSessionRequest {
  userMessage: string
  /** Texts about the partner that other services have to say. */
  extraPromptSections?: readonly string[]
}

const logger = createLogger('digital-human:runtime-service')

/** Binds agent sessions to digital humans and says what each of their turns runs under. */
export class DigitalHumanRuntimeService {
  /** Memories, agent runs and the audit trail, for whoever needs only these. */
  readonly runtimeService: RuntimeService
  private readonly contexts: AgentContextAssembler
  private readonly foundation: DigitalHumanRuntimeFoundation
  private readonly prompts: RuntimePromptAssembler

  constructor({ fileAssetService: files, ...options }: RuntimeServiceOptions & { fileAssetService: FileAssetService }) {
    const { clock = runtimeClock } = options
    this.contexts = new AgentContextAssembler(options.databaseRuntime, files)
    // The two services need each other, so this one is handed over as callbacks. They look the
    // session up when they are called, not now.
    this.runtimeService = new RuntimeService(options, {
      resolveSessionContext: sessionId => this.resolveRuntimeSessionContext(sessionId),
      resolveRuntimeScope: request => this.resolveWorkspaceRuntimeScope(request)?.scope ?? null,
    })
    // Taken from the service just built, so it must come before the foundation. Both then write to
    // the same audit log.
    const { auditLog, pythonEnvironment } = this.runtimeService
    this.foundation = new DigitalHumanRuntimeFoundation({
      files,
      auditLog,
      clock,
      defaultPythonRef: pythonEnvironment.defaultRef(),
    })
    this.prompts = new RuntimePromptAssembler(clock)
  }

  ensureSession({ sessionId, workspaceId, workspaceRoot }: RuntimeSessionRequest): EnsureSessionResult {
    // Picked field by field, since a turn passes its larger request here: spreading that into the
    // result would carry the user's message along.
    const request = { sessionId, workspaceId, workspaceRoot }
    const { instance, roleInstanceId } = this.foundation.ensureRuntimeContext(request)
    const { id: digitalHumanInstanceId, runtimePolicyRef } = instance
    const binding = { digitalHumanInstanceId, roleInstanceId, runtimePolicyRef }
    // The folder is logged only as a hash. It is resolved first, so that "/partner" and
    // "/partner/" give the same one.
    logger.debug('[digital-human:runtime-home] session-ensured', {
      sessionId,
      workspaceId,
      workspaceRootHash: shortLogHash(resolve(workspaceRoot)),
      ...binding,
    })
    return { ...request, ...binding }
  }

  /** Every session matches; pages ask before they send. */
  startIfMatched(request: RuntimeSessionRequest): { matched: true; session: EnsureSessionResult } {
    return { matched: true, session: this.ensureSession(request) }
  }

  startOrResume(request: RuntimeSessionRequest): EnsureSessionResult {
    return this.startIfMatched(request).session
  }

  listRoleMemory(sessionId: string, filter?: RuntimeMemoryFilter): RoleMemory[] {
    return this.runtimeService.listRoleMemory(sessionId, filter)
  }

  prepareTurnPromptPolicy(request: TurnPromptRequest): SessionRuntimePolicy {
    const { sessionId, workspaceId, extraPromptSections = [] } = request
    // Has to come before the context is assembled: the business rows are found only for a session
    // that already carries this digital human's id.
    const { digitalHumanInstanceId, roleInstanceId, runtimePolicyRef } = this.ensureSession(request)
    const context = this.contexts.assemble({
      sessionId,
      workspaceId,
      roleInstanceId,
      digitalHumanId: digitalHumanInstanceId,
    })
    const { policy, systemPrompt, rolePrompt, business, tools } = context
    // Saved before the policy is built, because its id goes into the log, the audit event and the
    // result. The rendered text gets only the context and the extra sections, so the id, new each
    // turn, does not change it.
    const snapshot = this.saveSnapshot(request, context)
    const prompts = {
      systemPromptRef: policy.systemPromptRef,
      systemPromptHash: systemPrompt.hash,
      rolePromptRef: policy.rolePromptRef,
      rolePromptHash: rolePrompt.hash,
    }
    // One object for the log, the audit event and the result, so that they can be matched. It
    // names the prompts by reference and hash and holds none of their text.
    const origin = { runtimePolicyRef, ...prompts, promptSnapshotId: snapshot.id }
    const subject = { sessionId, digitalHumanInstanceId, roleInstanceId, workspaceTaskId: business.activeTask?.id }
    // Lengths and counts only; the texts themselves stay out of the log.
    logger.debug('[digital-human:runtime-prompt] turn-policy-prepared', {
      ...subject,
      workspaceId,
      ...origin,
      systemPromptChars: systemPrompt.text.length,
      rolePromptChars: rolePrompt.text.length,
      extraSectionCount: extraPromptSections.length,
    })
    this.runtimeService.writeAuditEvent('runtime.prompt.snapshot', {
      ...subject,
      status: 'ready',
      details: { ...origin, assembledHash: snapshot.assembledHash },
    })
    const { scope } = tools
    // Without any prompt text the append is undefined, not an empty string. Skills that the scope
    // leaves out become an empty list, but a missing material library setting means on: only an
    // explicit false switches it off.
    return {
      systemPromptAppend: renderTurnPrompt(context, extraPromptSections) || undefined,
      systemPromptPreset: DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET,
      enabledSourceSlugs: scope.sources,
      allowedAgentSlugs: scope.agents,
      allowedSkillSlugs: scope.skills ?? [],
      appDependencyIds: scope.apps,
      features: { materialLibrary: scope.features?.materialLibrary !== false },
      runtime: { source: 'runtime-policy', digitalHumanInstanceId, ...origin },
    }
  }

  /** Nothing for a session without an active role. */
  resolveWorkspaceRuntimeScope(
    request: Omit<RuntimeScopeRequest, 'role' | 'workspaceRoot'>,
  ): RuntimeScopeResolution | null {
    const { sessionId, workspaceTaskId } = request
    const store = getDigitalHumanRuntimeStore()
    const session = store.getSession(sessionId)
    // Covers a session that is not bound as well as one that is no longer active. Neither is
    // logged or audited.
    if (session?.status !== 'active') return null
    const { roleInstanceIds, workspaceRoot, digitalHumanInstanceId } = session
    // Only the first role counts. A session without roles ends up in the branch below, like one
    // whose role is paused.
    const role = roleInstanceIds[0] === undefined ? null : store.getRole(roleInstanceIds[0])
    if (role?.status !== 'active') {
      const reason = 'active-role-missing'
      logger.warn('[digital-human:scope] resolve failed', { sessionId, reason, roleInstanceIds })
      return null
    }
    // Brings the tool snapshot up to date if needed, so even this lookup may write to the
    // database.
    const { scope: toolScope } = this.contexts.resolveEffectiveToolScope(sessionId, role.id)
    // The request is spread first, so that the folder and the role come from the binding whatever
    // the caller passed. The role's saved tool scope is replaced by the one in force, in a copy.
    const resolution = resolveRuntimeScope({ ...request, workspaceRoot, role: { ...role, toolScope } })
    // Written for each successful resolution, including those asked for through the callback given
    // to the runtime service. The two available counts are undefined when the request brings no
    // such list, which differs from 0 for an empty one.
    this.runtimeService.writeAuditEvent('runtime.scope.resolved', {
      sessionId,
      digitalHumanInstanceId,
      roleInstanceId: role.id,
      workspaceTaskId,
      status: 'completed',
      details: {
        ...describeScope(resolution),
        workspaceAvailableAppCount: request.workspaceAvailableApps?.length,
        workspaceAvailableSourceCount: request.workspaceAvailableSources?.length,
      },
    })
    return resolution
  }

  /**
   * Answers for any bound session, whatever its status or that of its role. The role id is
   * undefined when the session has none.
   */
  private resolveRuntimeSessionContext(sessionId: string): RuntimeSessionContext | null {
    const session = getDigitalHumanRuntimeStore().getSession(sessionId)
    if (!session) return null
    return { sessionId, ownerId: session.digitalHumanInstanceId, roleInstanceId: session.roleInstanceIds[0] }
  }

  /** Says what the turn's prompt was made of. */
  private saveSnapshot(request: TurnPromptRequest, context: AgentContext): RuntimePromptSnapshot {
    const { sessionId, workspaceId, userMessage } = request
    const { role, policy, systemPrompt, rolePrompt, business, tools, policyId } = context
    // The policy's references win. Without them the system prompt gets a fixed name and the role
    // prompt the reference that the role itself holds.
    const { systemPromptRef = 'runtime-system', rolePromptRef = role.rolePromptRef } = policy
    const { roleMemoryRef, projectMemoryRef = '' } = role.memoryScope
    const { toolSnapshotId, workspaceRevision, policyRevision, toolRevision } = tools
    // Each prompt version is its reference and its hash, joined by "#". An edited text therefore
    // gets a new version although its reference stays the same.
    const { snapshot } = this.prompts.assemble({
      sessionId,
      role,
      platformPrompt: systemPrompt.text,
      rolePrompt: rolePrompt.text,
      platformPromptVersion: `${systemPromptRef}#${systemPrompt.hash}`,
      rolePromptVersion: `${rolePromptRef}#${rolePrompt.hash}`,
      turnGoal: userMessage,
      workspaceTaskId: business.activeTask?.id,
      memoryRefs: uniqueStrings([roleMemoryRef, projectMemoryRef]),
    })
    const ids = (records: readonly { id: string }[]) => records.map(({ id }) => id)
    // The records are kept by id, not by content. Policies also carry their state: revision 3 of
    // the kind "files" in "ws" becomes "ws:files:3", and a rule set gets its time of change, so a
    // later edit can be told from what this turn saw. A prompt without an asset id is left out of
    // the file references.
    return this.runtimeService.savePromptSnapshot({
      ...snapshot,
      toolSnapshotId,
      workspaceRevision,
      policyRevision,
      toolRevision,
      fileRefs: [
        { ref: policy.systemPromptAssetId, hash: systemPrompt.hash },
        { ref: policy.rolePromptAssetId, hash: rolePrompt.hash },
      ].flatMap(({ ref, hash }) => (ref ? { ref, hash } : [])),
      entityRefs: {
        workspaceTaskIds: business.activeTask ? [business.activeTask.id] : [],
        executionRunIds: ids(business.recentRuns),
        artifactIds: ids(business.recentArtifacts),
        memoryIds: ids(business.memories),
        policyIds: [
          policyId,
          ...business.workspacePolicies.map(({ kind, revision }) => `${workspaceId}:${kind}:${revision}`),
          ...business.permissionRuleSets.map(({ id, updatedAt }) => `${id}:${updatedAt}`),
        ],
      },
    })
  }
}

/**
 * Gives the audit trail the size of a scope and a hash to compare it by, without the names in it.
 */
function describeScope({ scope, denied }: RuntimeScopeResolution): Record<string, number | string> {
  const { apps, agents, sources } = scope
  const { apps: deniedApps, agents: deniedAgents, sources: deniedSources } = denied
  const deniedToolNameCount = denied.toolNames.length
  // The hash covers the lists themselves, so two scopes with equal counts can still be told apart.
  // It depends on their order: "a", "b" and "b", "a" give different hashes. Denied tool names go
  // in only as a number, so swapping one for another leaves the hash as it was.
  const content = { apps, agents, sources, deniedApps, deniedAgents, deniedSources, deniedToolNameCount }
  return {
    appCount: apps.length,
    agentCount: agents.length,
    sourceCount: sources.length,
    deniedAppCount: deniedApps.length,
    deniedAgentCount: deniedAgents.length,
    deniedSourceCount: deniedSources.length,
    deniedToolNameCount,
    scopeHash: promptContentHash(JSON.stringify(content)),
  }
}
