/*
 * Keeps digital humans, their sessions, teams, roles, policies and prompt snapshots in SQLite and
 * turns the rows back into runtime records. Instances, teams and roles are checked before they are
 * written, and each save runs in a transaction. Saving an aggregate wraps the single saves in one
 * more, in an order in which each part finds what it refers to. Sessions and teams are put
 * together from several tables, so they are read in a read transaction. Policies and prompt
 * snapshots are handed to modules of their own.
 */
import type { Connection, DatabaseRuntime } from '../store/database-runtime'
import { findLiveWorkspace } from '../store/workspace-lookup'
import { readNewestPolicy, savePolicyRevision } from './policy-revisions'
import { insertPromptSnapshot, readPromptSnapshots } from './prompt-snapshot-rows'
import {
  type DigitalHumanInstance,
  type DigitalHumanRuntimePolicy,
  isDigitalHumanInstance,
  isRoleInstance,
  isTeamInstance,
  type RoleInstance,
  type RuntimeEntityStatus,
  type RuntimeMemoryRefs,
  type RuntimePromptSnapshot,
  type RuntimeSession,
  type TeamInstance,
} from './runtime-records'
import type { DigitalHumanRuntimeRegistry, RuntimeAggregate } from './runtime-registry'
import { parseStoredRecord, toIsoTime, toMilliseconds } from './stored-columns'

interface InstanceRow {
  id: string
  status: RuntimeEntityStatus
  template_id: string | null
  template_version: string | null
  role_id: string | null
  runtime_policy_ref: string | null
  python_environment_ref: string | null
  memory_refs_json: string
  created_at: number
  updated_at: number
  /**
   * Comes from the joined workspace, not from the instance's own table.
   */
  root_path: string | null
}

interface SessionRow {
  id: string
  workspace_id: string
  digital_human_id: string
  /**
   * Null is read as active.
   */
  runtime_status: string | null
  created_at: number
  last_used_at: number
  root_path: string | null
}

interface TeamRow {
  id: string
  lead_session_id: string
  status: RuntimeEntityStatus
  /**
   * Holds only the folder. The members are rows of their own.
   */
  configuration_json: string
  created_at: number
  updated_at: number
}

// An instance's folder is the one that its workspace has now, wherever it lay when the instance was saved.
const SELECT_INSTANCES = `
  SELECT digital_humans.*, workspaces.root_path
  FROM digital_humans JOIN workspaces ON workspaces.id = digital_humans.workspace_id`

/**
 * Ends inside its WHERE clause, so a caller may add a further AND or an ORDER BY, but no second
 * WHERE.
 */
const SELECT_BOUND_SESSIONS = `
  SELECT sessions.*, workspaces.root_path
  FROM sessions JOIN workspaces ON workspaces.id = sessions.workspace_id
  WHERE sessions.deleted_at IS NULL AND sessions.digital_human_id IS NOT NULL`

export class SqliteDigitalHumanRuntimeStore implements DigitalHumanRuntimeRegistry {
  constructor(private readonly database: DatabaseRuntime) {}

  /**
   * The order counts. The team takes its workspace from the lead session, and the role enters
   * itself into the team, so the role comes last. When one part throws, the outer transaction
   * undoes the ones before it. The policy is skipped unless both it and its reference are given.
   */
  saveRuntimeAggregate({ instance, policyRef, policy, session, team, role }: RuntimeAggregate): void {
    this.database.transaction(() => {
      this.saveDigitalHumanInstance(instance)
      if (policyRef && policy) this.savePolicy(policyRef, policy)
      this.saveSession(session)
      this.saveTeam(team)
      this.saveRole(role)
    })
  }

  saveDigitalHumanInstance(instance: DigitalHumanInstance): DigitalHumanInstance {
    if (!isDigitalHumanInstance(instance)) throw new Error('Invalid digital human instance')
    this.database.transaction(connection => {
      // The role id also serves as the name. On a second save the creation time stays as first
      // stored, since the update leaves it out, and an instance marked as deleted comes back.
      connection
        .prepare(
          `INSERT INTO digital_humans (id, workspace_id, name, status, template_id, template_version, role_id,
             runtime_policy_ref, python_environment_ref, memory_refs_json, created_at, updated_at)
           VALUES (@id, @workspaceId, @roleId, @status, @templateId, @templateVersion, @roleId,
             @runtimePolicyRef, @pythonRef, @memoryRefs, @createdAt, @updatedAt)
           ON CONFLICT (id) DO UPDATE SET workspace_id = excluded.workspace_id, name = excluded.name,
             status = excluded.status, template_id = excluded.template_id, template_version = excluded.template_version,
             role_id = excluded.role_id, runtime_policy_ref = excluded.runtime_policy_ref,
             python_environment_ref = excluded.python_environment_ref, memory_refs_json = excluded.memory_refs_json,
             updated_at = excluded.updated_at, deleted_at = NULL`,
        )
        .run({
          id: instance.id,
          workspaceId: resolveInstanceWorkspace(connection, instance),
          status: instance.status,
          templateId: instance.templateId,
          templateVersion: instance.templateVersion,
          roleId: instance.roleId,
          runtimePolicyRef: instance.runtimePolicyRef,
          pythonRef: instance.runtimeEnvironmentRefs?.python ?? null,
          memoryRefs: JSON.stringify(instance.memoryRefs),
          createdAt: toMilliseconds(instance.createdAt),
          updatedAt: toMilliseconds(instance.updatedAt),
        })
    })
    return instance
  }

  getDigitalHumanInstance(instanceId: string): DigitalHumanInstance | null {
    const row = this.database.read(connection =>
      connection.prepare<[string], InstanceRow>(`${SELECT_INSTANCES} WHERE digital_humans.id = ?`).get(instanceId),
    )
    return row ? toInstance(row) : null
  }

  /**
   * The most recently updated come first, with the id deciding between equal times. The folder is
   * compared as it is given and must equal the stored root path. Without one, instances of all
   * workspaces are listed.
   */
  listDigitalHumanInstances(workspaceRoot?: string): DigitalHumanInstance[] {
    return this.database
      .read(connection =>
        connection
          .prepare<{ workspaceRoot?: string }, InstanceRow>(
            `${SELECT_INSTANCES} ${workspaceRoot === undefined ? '' : 'WHERE workspaces.root_path = @workspaceRoot'}
             ORDER BY digital_humans.updated_at DESC, digital_humans.id`,
          )
          .all({ workspaceRoot }),
      )
      .map(toInstance)
  }

  /**
   * Binds a session that exists already and never creates one. Only the digital human and the
   * status are stored; the other fields are worked out again on reading.
   */
  saveSession(session: RuntimeSession): RuntimeSession {
    const { changes } = this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE sessions SET digital_human_id = @digitalHumanInstanceId, runtime_status = @status
           WHERE id = @id AND workspace_id = @workspaceId AND deleted_at IS NULL`,
        )
        .run(session),
    )
    // No row changes when the session is missing, deleted or in another workspace. Throwing here
    // also ends a surrounding aggregate save.
    if (changes !== 1) throw new Error(`Session runtime binding not found: ${session.id}`)
    return session
  }

  getSession(sessionId: string): RuntimeSession | null {
    // The team and the roles are read by further queries, and the shared transaction keeps them in
    // step with the session's row.
    return this.database.readTransaction(connection => {
      const row = connection
        .prepare<[string], SessionRow>(`${SELECT_BOUND_SESSIONS} AND sessions.id = ?`)
        .get(sessionId)
      return row ? toSession(connection, row) : null
    })
  }

  listSessions(): RuntimeSession[] {
    return this.database.readTransaction(connection =>
      connection
        .prepare<[], SessionRow>(`${SELECT_BOUND_SESSIONS} ORDER BY sessions.id`)
        .all()
        .map(row => toSession(connection, row)),
    )
  }

  saveTeam(team: TeamInstance): TeamInstance {
    if (!isTeamInstance(team)) throw new Error('Invalid team instance')
    this.database.transaction(connection => {
      // A team has no workspace field of its own, so it is taken from the lead session, which must
      // not be deleted.
      const workspaceId = connection
        .prepare<[string]>('SELECT workspace_id FROM sessions WHERE id = ? AND deleted_at IS NULL')
        .pluck()
        .get(team.leadSessionId)
      if (!workspaceId) throw new Error(`Lead session not found: ${team.leadSessionId}`)
      const createdAt = toMilliseconds(team.createdAt)
      const updatedAt = toMilliseconds(team.updatedAt)
      // The id doubles as the name. A second save replaces everything but the creation time.
      connection
        .prepare(
          `INSERT INTO team_instances
             (id, workspace_id, lead_session_id, name, status, configuration_json, created_at, updated_at)
           VALUES (@id, @workspaceId, @leadSessionId, @id, @status, @configuration, @createdAt, @updatedAt)
           ON CONFLICT (id) DO UPDATE SET workspace_id = excluded.workspace_id,
             lead_session_id = excluded.lead_session_id, name = excluded.name, status = excluded.status,
             configuration_json = excluded.configuration_json, updated_at = excluded.updated_at`,
        )
        .run({
          id: team.id,
          workspaceId,
          leadSessionId: team.leadSessionId,
          status: team.status,
          configuration: JSON.stringify({ cwd: team.cwd }),
          createdAt,
          updatedAt,
        })
      // A new team is saved before its roles; each role adds itself when it is saved.
      const placeMember = connection.prepare(
        `INSERT INTO team_members (team_id, role_instance_id, position, created_at, updated_at)
         SELECT ?, id, ?, ?, ? FROM role_instances WHERE id = ?
         ON CONFLICT (team_id, role_instance_id) DO UPDATE
           SET position = excluded.position, updated_at = excluded.updated_at`,
      )
      // The index in the list becomes the position. A member without a role row inserts nothing
      // and leaves a gap: of role-s2, role-gone and role-s1, the first gets 0 and the last 2,
      // which still sorts correctly.
      for (const [position, roleId] of team.members.entries()) {
        placeMember.run(team.id, position, createdAt, updatedAt, roleId)
      }
    })
    return team
  }

  getTeam(teamId: string): TeamInstance | null {
    return this.database.readTransaction(connection => {
      const row = connection.prepare<[string], TeamRow>('SELECT * FROM team_instances WHERE id = ?').get(teamId)
      return row ? toTeam(connection, row) : null
    })
  }

  listTeams(): TeamInstance[] {
    return this.database.readTransaction(connection =>
      connection
        .prepare<[], TeamRow>('SELECT * FROM team_instances ORDER BY id')
        .all()
        .map(row => toTeam(connection, row)),
    )
  }

  saveRole(role: RoleInstance): RoleInstance {
    if (!isRoleInstance(role)) throw new Error('Invalid role instance')
    this.database.transaction(connection => {
      const createdAt = toMilliseconds(role.createdAt)
      const updatedAt = toMilliseconds(role.updatedAt)
      // The whole role is stored as JSON, and reading uses that text alone. The other columns
      // repeat some of its fields for queries, so both must be written together.
      connection
        .prepare(
          `INSERT INTO role_instances (id, digital_human_id, session_id, team_instance_id, role_key, name, status,
             configuration_json, created_at, updated_at)
           VALUES (@id, @digitalHumanInstanceId, @sessionId, @teamInstanceId, @roleId, @roleId, @status,
             @configuration, @createdAt, @updatedAt)
           ON CONFLICT (id) DO UPDATE SET digital_human_id = excluded.digital_human_id,
             session_id = excluded.session_id, team_instance_id = excluded.team_instance_id,
             role_key = excluded.role_key, name = excluded.name, status = excluded.status,
             configuration_json = excluded.configuration_json, updated_at = excluded.updated_at`,
        )
        .run({
          id: role.id,
          digitalHumanInstanceId: role.digitalHumanInstanceId,
          sessionId: role.sessionId,
          teamInstanceId: role.teamInstanceId,
          roleId: role.roleId,
          status: role.status,
          configuration: JSON.stringify(role),
          createdAt,
          updatedAt,
        })
      // Gives no position, and an existing row only gets a new time. The place that the team's
      // list has set therefore survives a later save of the role.
      connection
        .prepare(
          `INSERT INTO team_members (team_id, role_instance_id, created_at, updated_at) VALUES (?, ?, ?, ?)
           ON CONFLICT (team_id, role_instance_id) DO UPDATE SET updated_at = excluded.updated_at`,
        )
        .run(role.teamInstanceId, role.id, createdAt, updatedAt)
    })
    return role
  }

  getRole(roleInstanceId: string): RoleInstance | null {
    const json = this.database.read(connection =>
      connection
        .prepare<[string], string>('SELECT configuration_json FROM role_instances WHERE id = ?')
        .pluck()
        .get(roleInstanceId),
    )
    // Undefined means that there is no such role. Damaged text throws instead, so it is not
    // mistaken for a missing role.
    return json === undefined ? null : toRole(json)
  }

  listRoles(): RoleInstance[] {
    const query = 'SELECT configuration_json FROM role_instances ORDER BY updated_at DESC, id'
    // One damaged role makes the whole list fail.
    return this.database.read(connection => connection.prepare<[], string>(query).pluck().all()).map(toRole)
  }

  savePolicy(policyRef: string, policy: DigitalHumanRuntimePolicy): DigitalHumanRuntimePolicy {
    // What is returned below is the policy as given. The stored revision can differ, because
    // prompt fields that were left out are taken from the one before.
    savePolicyRevision(this.database, policyRef, policy)
    return policy
  }

  getPolicy(policyRef: string): DigitalHumanRuntimePolicy | null {
    return this.database.read(connection => readNewestPolicy(connection, policyRef))
  }

  savePromptSnapshot(snapshot: RuntimePromptSnapshot): RuntimePromptSnapshot {
    // The result can hold more than was passed in, as the tool snapshot in force is added to it.
    return this.database.transaction(connection => insertPromptSnapshot(connection, snapshot))
  }

  getPromptSnapshot(sessionId: string, snapshotId: string): RuntimePromptSnapshot | null {
    // Uses the same query as the list, narrowed to one id, so a snapshot of another session is not
    // found.
    return this.database.read(connection => readPromptSnapshots(connection, sessionId, snapshotId))[0] ?? null
  }

  listPromptSnapshots(sessionId: string): RuntimePromptSnapshot[] {
    return this.database.read(connection => readPromptSnapshots(connection, sessionId))
  }
}

function resolveInstanceWorkspace(connection: Connection, { id, defaultWorkspaceRoot }: DigitalHumanInstance): string {
  // The folder decides first, so an instance saved with the folder of another live workspace moves
  // there.
  const ofFolder = defaultWorkspaceRoot && findLiveWorkspace(connection, defaultWorkspaceRoot, ['rootPath'])?.id
  // An unknown or missing folder leaves the instance in the workspace it was saved with. Only a
  // new instance can end up with none.
  const workspaceId =
    ofFolder ||
    connection.prepare<[string], string>('SELECT workspace_id FROM digital_humans WHERE id = ?').pluck().get(id)
  if (!workspaceId) throw new Error(`Workspace not found for digital human: ${id}`)
  return workspaceId
}

function toInstance(row: InstanceRow): DigitalHumanInstance {
  // Columns that may be null get a default. An instance dh with none of them set has the role dh
  // and the policy reference policies/dh.json.
  return {
    id: row.id,
    templateId: row.template_id ?? 'runtime-role',
    templateVersion: row.template_version ?? 'runtime-role@1',
    roleId: row.role_id ?? row.id,
    ...(row.root_path && { defaultWorkspaceRoot: row.root_path }),
    runtimePolicyRef: row.runtime_policy_ref ?? `policies/${row.id}.json`,
    ...(row.python_environment_ref && { runtimeEnvironmentRefs: { python: row.python_environment_ref } }),
    // Only checked instances are written.
    memoryRefs: parseStoredRecord(`digital-human:${row.id}`, row.memory_refs_json) as unknown as RuntimeMemoryRefs,
    status: row.status,
    createdAt: toIsoTime(row.created_at),
    updatedAt: toIsoTime(row.updated_at),
  }
}

function toSession(connection: Connection, row: SessionRow): RuntimeSession {
  // A session may lead several teams, and the one updated last counts. Before any is saved,
  // session s1 answers with team-s1.
  const teamInstanceId = connection
    .prepare<[string], string>(
      'SELECT id FROM team_instances WHERE lead_session_id = ? ORDER BY updated_at DESC, id LIMIT 1',
    )
    .pluck()
    .get(row.id)
  // Folder and transcript reference are derived from the rows, so other values in a saved session
  // do not come back. The update time is the time of last use.
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    digitalHumanInstanceId: row.digital_human_id,
    teamInstanceId: teamInstanceId ?? `team-${row.id}`,
    roleInstanceIds: connection
      .prepare<[string], string>('SELECT id FROM role_instances WHERE session_id = ? ORDER BY created_at, id')
      .pluck()
      .all(row.id),
    workspaceRoot: row.root_path ?? '',
    transcriptRef: `sessions/${row.id}`,
    status: row.runtime_status ?? 'active',
    createdAt: toIsoTime(row.created_at),
    updatedAt: toIsoTime(row.last_used_at),
  }
}

function toRole(json: string): RoleInstance {
  const role = parseStoredRecord('role', json)
  // Parsing only proves that the text is an object. This check makes sure that it has a role's
  // fields.
  if (!isRoleInstance(role)) throw new Error('Corrupt role instance JSON in SQLite')
  return role
}

function toTeam(connection: Connection, row: TeamRow): TeamInstance {
  // The folder is the one field read from this text, and it becomes empty if it is missing or no
  // text.
  const { cwd } = parseStoredRecord(`team:${row.id}`, row.configuration_json)
  return {
    id: row.id,
    leadSessionId: row.lead_session_id,
    cwd: typeof cwd === 'string' ? cwd : '',
    members: connection
      .prepare<[string], string>(
        'SELECT role_instance_id FROM team_members WHERE team_id = ? ORDER BY position, role_instance_id',
      )
      .pluck()
      .all(row.id),
    status: row.status,
    createdAt: toIsoTime(row.created_at),
    updatedAt: toIsoTime(row.updated_at),
  }
}
