/*
 * Builds the set of records with which an agent session acts as a digital human: instance,
 * session, team, role and policy. One pass reads what the store holds, fills the gaps with
 * defaults, saves the set in a single call and then writes the audit events. The session comes
 * first, because its ids are the keys for the other lookups. The policy must be complete before
 * the instance and the role are put together, since the instance takes its environment refs from
 * it and a new role its profile and tool scope.
 */
import { resolve } from 'node:path'
import { createLogger } from '../../logging/debug-logger'
import { shortLogHash } from '../../logging/log-hash'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { ensurePromptAsset, promptRef, readPromptAsset } from '../prompt-assets'
import type { RuntimeClock } from '../runtime-clock'
import type {
  DigitalHumanInstance,
  DigitalHumanRuntimePolicy,
  RoleInstance,
  RuntimeSession,
  TeamInstance,
} from '../runtime-records'
import { getDigitalHumanRuntimeStore } from '../runtime-registry'
import { findRuntimeTemplateInstall } from '../template-install'
import {
  buildDefaultRuntimeRoleProfile,
  DEFAULT_PROMPTS,
  defaultRuntimeToolScope,
  normalizeRoleId,
  safeRuntimeId,
} from './role-defaults'
import type { RuntimeAuditLogService } from './runtime-audit-log'
import { roleProfileToolScope } from './runtime-scope'

/** An agent session, the workspace that it belongs to and that workspace's folder. */
export interface RuntimeSessionRequest {
  sessionId: string
  workspaceId: string
  workspaceRoot: string
}

export interface DigitalHumanRuntimeContext {
  instance: DigitalHumanInstance
  roleInstanceId: string
}

interface FoundationServices {
  files: FileAssetService
  auditLog: RuntimeAuditLogService
  /** Reference of the Python that digital humans work with. */
  defaultPythonRef: string
  clock: Pick<RuntimeClock, 'now'>
}

const logger = createLogger('digital-human:runtime-foundation')

/**
 * Gives an agent session its digital human, and a team and a role of its own. A session keeps its digital human for
 * good; a new session takes the one that is in force in its workspace's folder, or makes the first one there.
 */
export class DigitalHumanRuntimeFoundation {
  constructor(private readonly services: FoundationServices) {}

  /** Creates what is missing. Everything else stays as it is, except for the role's time of last use. */
  ensureRuntimeContext(request: RuntimeSessionRequest): DigitalHumanRuntimeContext {
    const { sessionId, workspaceId, workspaceRoot } = request
    const store = getDigitalHumanRuntimeStore()
    const now = this.services.clock.now()
    const bound = store.getSession(sessionId)
    // A bound session wins whole, so the request's workspace and folder count only for a new one.
    // For a new session the digital human of an installed template comes first; without an install
    // the id is derived from the session id.
    const session: RuntimeSession = bound ?? {
      id: sessionId,
      workspaceId,
      digitalHumanInstanceId: findRuntimeTemplateInstall(workspaceRoot)?.instance.id ?? safeRuntimeId('dh', sessionId),
      teamInstanceId: safeRuntimeId('team', sessionId),
      roleInstanceIds: [],
      workspaceRoot,
      transcriptRef: `sessions/${sessionId}`,
      ...newEntity(now),
    }
    // A new session has an empty list, so its role id is derived from the session id. A stored
    // list gives its first entry.
    const roleInstanceId = session.roleInstanceIds[0] ?? safeRuntimeId('role', sessionId)
    const storedInstance = store.getDigitalHumanInstance(session.digitalHumanInstanceId)
    // The stored instance may name its own policy file. The path built from the id, such as
    // `policies/dh.json` for `dh`, is only for an instance without a ref.
    const policyRef = storedInstance?.runtimePolicyRef ?? `policies/${session.digitalHumanInstanceId}.json`
    const storedPolicy = store.getPolicy(policyRef)
    const policy = this.completePolicy(storedPolicy, session, now)
    // Built even when an instance is stored, because its memory refs serve below as defaults for
    // refs that the stored instance or role lacks.
    const newInstance = newDigitalHuman(session, policyRef, policy, now)
    // The newest instance is the role of new sessions: with a new time, a message in an old chat would bring back the
    // role of that chat.
    const instance: DigitalHumanInstance = {
      ...(storedInstance ?? newInstance),
      runtimeEnvironmentRefs: policy.runtimeEnvironmentRefs,
      memoryRefs: { ...newInstance.memoryRefs, ...storedInstance?.memoryRefs },
    }
    // A stored team is taken as it is. A new one is led by this session and begins with the
    // session's role as its one member.
    const team: TeamInstance = store.getTeam(session.teamInstanceId) ?? {
      id: session.teamInstanceId,
      leadSessionId: sessionId,
      cwd: workspaceRoot,
      members: [roleInstanceId],
      ...newEntity(now),
    }
    const storedRole = store.getRole(roleInstanceId)
    // The stored role is spread first, so its tool scope and prompt ref survive a later change of
    // the policy. Memory refs are merged key by key with stored ones winning, and the new time has
    // to come last to replace the stored one.
    const role: RoleInstance = {
      ...(storedRole ?? newRole(roleInstanceId, session, instance, policy, now)),
      memoryScope: { ...newInstance.memoryRefs, ...storedRole?.memoryScope },
      updatedAt: now,
    }
    // The policy is compared by identity: `completePolicy` hands back the stored object when it
    // has nothing to add, and then no policy is passed to the save. Returning a copy there would
    // write the policy on each call.
    store.saveRuntimeAggregate({
      instance,
      session,
      team,
      role,
      ...(policy !== storedPolicy && { policyRef, policy }),
    })
    // Runs after the save, so a save that throws leaves no event claiming that the session is
    // ready.
    this.record(request, { instance, team, role, policy, bound })
    return { instance, roleInstanceId }
  }

  /** The stored policy itself when nothing is missing in it. */
  private completePolicy(
    stored: DigitalHumanRuntimePolicy | null,
    { digitalHumanInstanceId, workspaceId, workspaceRoot }: RuntimeSession,
    now: string,
  ): DigitalHumanRuntimePolicy {
    // Both prompt assets are ensured before the early return below, so this also happens for a
    // policy that needs no change.
    const { files, defaultPythonRef } = this.services
    const systemPromptAssetId = ensurePromptAsset(files, digitalHumanInstanceId, 'system', DEFAULT_PROMPTS.system).id
    const rolePromptAssetId = ensurePromptAsset(files, digitalHumanInstanceId, 'role', DEFAULT_PROMPTS.role).id
    // Must return the same object and not a copy, as the caller tells by identity whether to save.
    // A null policy, or one without environment refs, falls through to the defaults.
    if (stored?.runtimeEnvironmentRefs?.python) return stored
    // The place of `...stored` decides who wins. Fields above it are defaults that a stored policy
    // overrides, so an old `createdAt` or role profile stays. Fields below it replace stored ones:
    // prompts are read afresh from their assets, the Python ref is filled in and `updatedAt` moves
    // to now.
    return {
      kind: 'digital-human.runtime-policy',
      digitalHumanInstanceId,
      templateRef: { id: `runtime-${workspaceId}`, version: 'runtime', name: 'Runtime Digital Human' },
      roleProfile: buildDefaultRuntimeRoleProfile(),
      systemPromptRef: promptRef(digitalHumanInstanceId, 'system'),
      rolePromptRef: promptRef(digitalHumanInstanceId, 'role'),
      workspaceRoot: resolve(workspaceRoot),
      createdAt: now,
      ...stored,
      systemPromptAssetId,
      systemPrompt: readPromptAsset(files, digitalHumanInstanceId, 'system'),
      rolePromptAssetId,
      rolePrompt: readPromptAsset(files, digitalHumanInstanceId, 'role'),
      runtimeEnvironmentRefs: { python: defaultPythonRef },
      updatedAt: now,
    }
  }

  /**
   * Writes two events for each call and a third, `runtime.resume`, only for a session that was
   * bound before it.
   */
  private record(
    { sessionId, workspaceId, workspaceRoot }: RuntimeSessionRequest,
    made: {
      instance: DigitalHumanInstance
      team: TeamInstance
      role: RoleInstance
      policy: DigitalHumanRuntimePolicy
      bound: RuntimeSession | null
    },
  ): void {
    const { auditLog } = this.services
    const { instance, team, role, policy, bound } = made
    const { runtimePolicyRef } = instance
    const { systemPromptRef, rolePromptRef, runtimeEnvironmentRefs } = policy
    const teamInstanceId = team.id
    const subject = { sessionId, digitalHumanInstanceId: instance.id, roleInstanceId: role.id }
    const pythonEnvRef = runtimeEnvironmentRefs?.python
    const assets = { runtimePolicyRef, systemPromptRef, rolePromptRef, pythonEnvRef }
    // The log gets a hash in place of the folder's path. Resolving first makes spellings such as
    // `/partner` and `/partner/` reach the hash as the same text.
    const workspaceRootHash = shortLogHash(resolve(workspaceRoot))
    logger.debug('[digital-human:runtime-home] service-context ensured', {
      ...subject,
      teamInstanceId,
      workspaceRootHash,
      ...assets,
    })
    auditLog.write('runtime.assets.initialized', { ...subject, status: 'ready', details: assets })
    const binding = { workspaceId, runtimePolicyRef, pythonEnvRef }
    auditLog.write('runtime.session.ensure', { ...subject, status: 'active', details: binding })
    // Null means that this call made the session, so there is nothing to resume.
    if (!bound) return
    // Status and transcript come from the session as it was read before the save.
    const { status, transcriptRef } = bound
    const details = { workspaceId, teamInstanceId, runtimePolicyRef, transcriptRef }
    auditLog.write('runtime.resume', { ...subject, status, details })
  }
}

/**
 * Both times are equal on a new record. The const assertion keeps the status as the literal
 * `active`, where a plain string would not fit a narrower status type.
 */
const newEntity = (now: string) => ({ status: 'active' as const, createdAt: now, updatedAt: now })

/**
 * Role memory is keyed by the digital human and project memory by the workspace. With id `dh` and
 * workspace `ws` the refs are `memory/roles/dh` and `memory/projects/ws`, so two digital humans in
 * one workspace get the same project ref.
 */
function newDigitalHuman(
  { digitalHumanInstanceId: id, workspaceId, workspaceRoot }: RuntimeSession,
  runtimePolicyRef: string,
  { roleProfile }: DigitalHumanRuntimePolicy,
  now: string,
): DigitalHumanInstance {
  return {
    id,
    templateId: 'runtime-role',
    templateVersion: 'runtime-role@1',
    roleId: normalizeRoleId(roleProfile),
    defaultWorkspaceRoot: workspaceRoot,
    runtimePolicyRef,
    memoryRefs: { roleMemoryRef: `memory/roles/${id}`, projectMemoryRef: `memory/projects/${workspaceId}` },
    ...newEntity(now),
  }
}

/**
 * The role's transcript lies below that of its session: `sessions/s1` becomes `sessions/s1/roles/`
 * and the role id. The profile is referred to by a fragment of the policy's path, while the tool
 * scope is worked out here and stored with the role.
 */
function newRole(
  id: string,
  { id: sessionId, teamInstanceId, workspaceRoot, transcriptRef }: RuntimeSession,
  instance: DigitalHumanInstance,
  { roleProfile, rolePromptRef }: DigitalHumanRuntimePolicy,
  now: string,
): RoleInstance {
  return {
    id,
    digitalHumanInstanceId: instance.id,
    sessionId,
    teamInstanceId,
    roleId: normalizeRoleId(roleProfile),
    rolePromptRef: rolePromptRef ?? promptRef(instance.id, 'role'),
    roleProfileRef: `${instance.runtimePolicyRef}#roleProfile`,
    cwd: workspaceRoot,
    allowedWorkspaceRoots: [workspaceRoot],
    toolScope: roleProfileToolScope(roleProfile, defaultRuntimeToolScope()),
    permissionMode: 'ask',
    transcriptRef: `${transcriptRef}/roles/${id}`,
    memoryScope: instance.memoryRefs,
    ...newEntity(now),
  }
}
