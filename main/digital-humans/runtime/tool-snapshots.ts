/*
 * Works out which apps, agents, sources and skills a session may use now, and keeps a stored
 * record of it. The session's role and the newest policy of its digital human are read first, then
 * combined with the apps enabled in the workspace into one scope. Hashes over these inputs give
 * the revision, which is compared with that of the session's current row. Only a difference leads
 * to writes: the old row becomes stale, the new one is inserted or revived, and the session takes
 * the workspace's revision. All of it runs in one transaction, so the scope and the rows come from
 * the same state.
 */
import type { RuntimeToolScope } from '../../../common/digital-humans/tool-scope'
import { isMaterialLibraryOn } from '../../../common/partners/material-switch'
import { uniqueStrings } from '../../../common/unique-strings'
import { sha256 } from '../../../platform/sha256'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { type DigitalHumanRuntimePolicy, isRoleInstance, type RoleInstance } from '../runtime-records'
import { parseStoredRecord } from '../stored-columns'

/** Which apps, agents, sources and skills a session may use, and what that was computed from. */
export interface ToolSnapshot {
  scope: RuntimeToolScope
  /**
   * Made from the session and the tool revision, so the same tools in the same session give the
   * same id again.
   */
  toolSnapshotId: string
  /**
   * Changes with the enabled apps, the policy's revision, the role's update time or the resulting
   * scope.
   */
  toolRevision: string
  /**
   * Covers only the enabled app bindings, each with its capability revision.
   */
  workspaceRevision: string
  policyRevision: number
}

/** A session's role with the newest policy of its digital human. */
export interface RoleInForce {
  role: RoleInstance
  policy: DigitalHumanRuntimePolicy
  policyId: string
  policyRevision: number
  workspaceId: string
  /** The user has chosen the partner's apps, so an empty list means none. */
  isAppScopeChosen: boolean
}

interface RoleRow {
  workspaceId: string
  roleJson: string
  policyId: string
  policyRef: string
  policyRevision: number
  policyJson: string
  /**
   * Null when the workspace has no profile row, because that table is joined with LEFT JOIN. Only
   * 1 counts as chosen.
   */
  isAppScopeChosen: number | null
}

/** Brings the session's tool snapshot up to date. The one before becomes stale. */
export function ensureToolSnapshot(
  database: DatabaseRuntime,
  sessionId: string,
  roleInstanceId: string,
): { inForce: RoleInForce; snapshot: ToolSnapshot } {
  return database.transaction(connection => {
    const inForce = readRoleInForce(connection, sessionId, roleInstanceId)
    const snapshot = computeSnapshot(connection, sessionId, inForce)
    // Undefined when the session has no row that is still current, so a first call always goes on
    // to write.
    const current = connection
      .prepare<[string], string>(
        `SELECT revision FROM session_tool_snapshots WHERE session_id = ? AND stale = 0
         ORDER BY updated_at DESC, id DESC LIMIT 1`,
      )
      .pluck()
      .get(sessionId)
    // With an equal revision nothing is written, and the row keeps its update time.
    if (current !== snapshot.toolRevision) replaceSnapshot(connection, sessionId, snapshot)
    return { inForce, snapshot }
  })
}

function readRoleInForce(connection: Connection, sessionId: string, roleInstanceId: string): RoleInForce {
  // The inner joins need a session that is not deleted, a role of that very session, its digital
  // human and a policy under that human's reference. If one of them is missing there is no row at
  // all. Several revisions share a reference, and the descending order with LIMIT 1 picks the
  // highest.
  const row = connection
    .prepare<[string, string], RoleRow>(
      `SELECT session.workspace_id AS workspaceId, role.configuration_json AS roleJson,
         policy.id AS policyId, policy.policy_ref AS policyRef, policy.policy_revision AS policyRevision,
         policy.policy_json AS policyJson, profile.app_scope_configured AS isAppScopeChosen
       FROM sessions session
       JOIN role_instances role ON role.session_id = session.id
       JOIN digital_humans human ON human.id = session.digital_human_id
       JOIN digital_human_policies policy ON policy.policy_ref = human.runtime_policy_ref
       LEFT JOIN workspace_session_profiles profile ON profile.workspace_id = session.workspace_id
       WHERE session.id = ? AND session.deleted_at IS NULL AND role.id = ?
       ORDER BY policy.policy_revision DESC LIMIT 1`,
    )
    .get(sessionId, roleInstanceId)
  if (!row) throw new Error(`Runtime tool projection is incomplete for session: ${sessionId}`)
  const { workspaceId, policyId, policyRevision } = row
  const role: unknown = parseStoredRecord(`role:${roleInstanceId}`, row.roleJson)
  // The stored text may be valid JSON and still no role, and the scope is built from the fields
  // checked here.
  if (!isRoleInstance(role)) throw new Error(`Invalid runtime role: ${roleInstanceId}`)
  // Only the runtime store writes policies.
  const policy = parseStoredRecord(`policy:${row.policyRef}`, row.policyJson) as unknown as DigitalHumanRuntimePolicy
  return { role, policy, policyId, policyRevision, workspaceId, isAppScopeChosen: row.isAppScopeChosen === 1 }
}

function computeSnapshot(connection: Connection, sessionId: string, inForce: RoleInForce): ToolSnapshot {
  const { role, policyRevision, workspaceId } = inForce
  // The fixed order matters because the rows are hashed as they come: the same bindings read in
  // another order would look like a change.
  const bindings = connection
    .prepare<[string], { app_id: string; capability_revision: string }>(
      `SELECT app_id, capability_revision FROM workspace_app_bindings
       WHERE workspace_id = ? AND enabled = 1 ORDER BY app_id`,
    )
    .all(workspaceId)
  const scope = effectiveToolScope(
    inForce,
    bindings.map(binding => binding.app_id),
  )
  // Hashed texts: the order of the keys counts.
  const workspaceRevision = sha256(JSON.stringify(bindings))
  // Saving the role with a new time gives a new revision even if its scope stays the same.
  const roleUpdatedAt = role.updatedAt
  // The user's choice of apps is not hashed by itself. It counts through the scope, so switching
  // it changes nothing where the list of apps comes out the same.
  const toolRevision = sha256(JSON.stringify({ workspaceRevision, policyRevision, roleUpdatedAt, scope }))
  // Two sessions with equal tools share a revision, and the session id keeps their snapshot ids
  // apart.
  const toolSnapshotId = `tool-${sha256(`${sessionId}:${toolRevision}`).slice(0, 24)}`
  return { scope, toolSnapshotId, toolRevision, workspaceRevision, policyRevision }
}

/** A role that names no apps may use all of its workspace, unless the user has switched them off. */
function effectiveToolScope({ role, policy, isAppScopeChosen }: RoleInForce, boundApps: string[]): RuntimeToolScope {
  const { roleProfile } = policy
  const configured = roleProfile?.toolScope ?? {}
  const { skills, features, filesystem } = configured
  // Each list of the policy replaces the role's list as a whole. An empty list in the policy still
  // wins, since only a missing one falls back to the role.
  const apps = sortedUnique(configured.apps ?? role.toolScope.apps)
  // With a and c bound, the names b, a, b give only a. An app that is named but not bound gives an
  // empty list, not the whole workspace. No names at all give a and c, or nothing once the user
  // has chosen.
  return {
    apps: apps.length > 0 || isAppScopeChosen ? apps.filter(app => boundApps.includes(app)) : boundApps,
    agents: sortedUnique(configured.agents ?? role.toolScope.agents),
    sources: sortedUnique(configured.sources ?? role.toolScope.sources),
    ...(skills && { skills: sortedUnique(skills) }),
    // The agent gets its material tools only for an explicit yes.
    features: { ...features, materialLibrary: isMaterialLibraryOn(roleProfile) },
    ...(filesystem && { filesystem }),
  }
}

function replaceSnapshot(connection: Connection, sessionId: string, snapshot: ToolSnapshot): void {
  const { scope, toolSnapshotId, toolRevision, workspaceRevision, policyRevision } = snapshot
  const now = Date.now()
  // This has to run before the insert, or it would mark the new row stale too. Rows that are stale
  // already keep the reason they were given.
  connection
    .prepare(
      `UPDATE session_tool_snapshots SET stale = 1, stale_reason = 'context-revision-changed', updated_at = ?
       WHERE session_id = ? AND stale = 0`,
    )
    .run(now, sessionId)
  // A snapshot that others marked stale comes back when nothing has changed after all.
  connection
    .prepare(
      `INSERT INTO session_tool_snapshots (id, session_id, revision, workspace_revision, policy_revision,
         app_scope_json, agent_scope_json, source_scope_json, skill_scope_json, permission_scope_json,
         created_at, updated_at)
       VALUES (@toolSnapshotId, @sessionId, @toolRevision, @workspaceRevision, @policyRevision,
         @apps, @agents, @sources, @skills, @permissions, @now, @now)
       ON CONFLICT (session_id, revision) DO UPDATE
         SET stale = 0, stale_reason = NULL, updated_at = excluded.updated_at`,
    )
    .run({
      toolSnapshotId,
      sessionId,
      toolRevision,
      workspaceRevision,
      policyRevision,
      now,
      apps: JSON.stringify(scope.apps),
      agents: JSON.stringify(scope.agents),
      sources: JSON.stringify(scope.sources),
      skills: JSON.stringify(scope.skills ?? []),
      permissions: JSON.stringify({ features: scope.features, filesystem: scope.filesystem }),
    })
  // The session records the workspace's revision, not the tool revision, so this value moves only
  // with the app bindings.
  connection
    .prepare(
      `UPDATE sessions SET app_toolset_revision = ?, app_toolset_stale = 0, app_toolset_stale_reason = NULL,
         app_toolset_stale_at = NULL
       WHERE id = ?`,
    )
    .run(workspaceRevision, sessionId)
}

/** In the order of code units, which no language setting changes. */
const sortedUnique = (texts: readonly string[]): string[] => uniqueStrings(texts).sort()
