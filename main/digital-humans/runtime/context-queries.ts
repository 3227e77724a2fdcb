import type { Connection } from '../../store/database-runtime'

/**
 * What a partner has to know of its work. The model reads the rows as they come from the database: columns are named
 * and ordered as its JSON keys, and every order is complete, so that an unchanged state gives the same text.
 */
export interface BusinessContext {
  /** The task that an open attempt of the session works on. */
  activeTask: ActiveTask | null
  recentRuns: RecentRun[]
  recentArtifacts: RecentArtifact[]
  permissionState: PermissionState
  memories: ContextMemory[]
  workspacePolicies: { kind: string; revision: number }[]
  permissionRuleSets: { id: string; scopeType: string; sourceSlug: string | null; updatedAt: string }[]
}

export interface ContextOwner {
  sessionId: string
  workspaceId: string
  digitalHumanId: string
}

interface ActiveTask {
  id: string
  kind: 'business'
  goal: string
  status: string
  currentStepId: string | null
  updatedAt: string
}

interface RecentRun {
  id: string
  workspaceTaskId: string | null
  type: string
  ref: null
  status: string
  createdAt: string
  completedAt: string | null
}

interface RecentArtifact {
  id: string
  workspaceTaskId: string | null
  executionRunId: string | null
  displayName: string
  status: string
  relativePath: string
  sha256: string | null
  updatedAt: string
}

interface PermissionState {
  permissionMode: string
  previousPermissionMode: string | null
  filePermissionMode: string
  workspaceDefaultPermissionMode: string
  modeVersion: number
  lastChangedAt: string | null
}

interface ContextMemory {
  id: string
  ownerKind: string
  kind: string
  content: string
  sensitivity: string
  retention: string
  confidence: number
  sourceSessionId: string | null
  sourceTaskId: string | null
  createdAt: string
}

/** The same text as `toISOString` gives for the milliseconds in the column. */
const isoTime = (column: string) => `strftime('%Y-%m-%dT%H:%M:%fZ', ${column} / 1000.0, 'unixepoch')`

const PERMISSION_STATE = `
  SELECT COALESCE(session.permission_mode, settings.permission_mode, 'allow-all') AS permissionMode,
    session.previous_permission_mode AS previousPermissionMode,
    COALESCE(settings.file_permission_mode, 'default') AS filePermissionMode,
    COALESCE(settings.permission_mode, 'allow-all') AS workspaceDefaultPermissionMode,
    COALESCE(state.mode_version, 0) AS modeVersion,
    ${isoTime('state.last_changed_at')} AS lastChangedAt
  FROM sessions session
  LEFT JOIN workspace_settings settings ON settings.workspace_id = session.workspace_id
  LEFT JOIN session_permission_state state ON state.session_id = session.id
  WHERE session.id = @sessionId AND session.workspace_id = @workspaceId
    AND session.digital_human_id = @digitalHumanId AND session.deleted_at IS NULL`

const ACTIVE_TASK = `
  SELECT task.id, 'business' AS kind, task.goal, task.status,
    (SELECT step.id FROM workspace_task_steps step WHERE step.task_id = task.id AND step.status = 'active'
     ORDER BY step.position, step.id LIMIT 1) AS currentStepId,
    ${isoTime('task.updated_at')} AS updatedAt
  FROM execution_runs run
  JOIN task_attempts attempt ON attempt.workspace_id = run.workspace_id AND attempt.id = run.attempt_id
  JOIN workspace_tasks task ON task.id = attempt.task_id
  WHERE run.session_id = @sessionId AND run.parent_execution_run_id IS NULL
    AND attempt.status IN ('queued', 'running', 'waiting_input') AND task.status = 'active'
  ORDER BY attempt.created_at DESC, attempt.id DESC LIMIT 1`

const RECENT_RUNS = `
  SELECT run.id, attempt.task_id AS workspaceTaskId, run.kind AS type, NULL AS ref, run.status,
    ${isoTime('run.created_at')} AS createdAt, ${isoTime('run.ended_at')} AS completedAt
  FROM execution_runs run
  LEFT JOIN task_attempts attempt ON attempt.workspace_id = run.workspace_id AND attempt.id = run.attempt_id
  WHERE run.session_id = @sessionId
  ORDER BY run.created_at DESC, run.id DESC LIMIT 20`

const RECENT_ARTIFACTS = `
  SELECT artifact.id, attempt.task_id AS workspaceTaskId, artifact.produced_by_execution_run_id AS executionRunId,
    COALESCE(json_extract(artifact.effective_policy_manifest, '$.sourcePath'), file.relative_path) AS displayName,
    artifact.status, file.relative_path AS relativePath, file.sha256,
    ${isoTime('COALESCE(artifact.available_at, artifact.published_at, artifact.created_at)')} AS updatedAt
  FROM artifacts artifact
  JOIN execution_runs run ON run.workspace_id = artifact.workspace_id
    AND run.id = COALESCE(artifact.produced_by_execution_run_id, artifact.produced_by_root_execution_run_id)
  JOIN file_assets file ON file.id = artifact.file_asset_id
  LEFT JOIN task_attempts attempt ON attempt.workspace_id = artifact.workspace_id
    AND attempt.id = artifact.produced_by_attempt_id
  WHERE artifact.workspace_id = @workspaceId AND run.session_id = @sessionId
  ORDER BY artifact.created_at DESC, artifact.id DESC LIMIT 20`

// What somebody wanted remembered comes first. A summary is written after nearly every answer, so by their time alone
// those would soon be all. The inner query leaves the contents alone: a partner collects thousands of memories, and
// most are not among these.
const MEMORY_ORDER = "kind = 'session_summary', created_at DESC, id DESC"
const MEMORIES = `
  SELECT id, owner_kind AS ownerKind, kind, content, sensitivity, retention, confidence,
    source_session_id AS sourceSessionId, source_task_id AS sourceTaskId, ${isoTime('created_at')} AS createdAt
  FROM memories
  WHERE id IN (
    SELECT id FROM memories
    WHERE ((owner_kind = 'workspace' AND workspace_id = @workspaceId)
        OR (owner_kind = 'digital_human' AND digital_human_id = @digitalHumanId))
      AND (retention = 'long_term' OR source_session_id = @sessionId)
    ORDER BY ${MEMORY_ORDER} LIMIT 50
  )
  ORDER BY ${MEMORY_ORDER}`

/** Memories are only ever added, and a model's window has to hold more than them. */
const MEMORY_CHARS = 20_000

/** The first of them that fit. */
function takeFitting(memories: ContextMemory[]): ContextMemory[] {
  let room = MEMORY_CHARS
  return memories.filter(({ content }) => {
    const fits = content.length <= room
    if (fits) room -= content.length
    return fits
  })
}

const WORKSPACE_POLICIES = `
  SELECT policy_kind AS kind, revision FROM workspace_policies WHERE workspace_id = @workspaceId ORDER BY policy_kind`

const PERMISSION_RULE_SETS = `
  SELECT id, scope_type AS scopeType, source_slug AS sourceSlug, ${isoTime('updated_at')} AS updatedAt
  FROM permission_rule_sets WHERE scope_type = 'user' OR workspace_id = @workspaceId
  ORDER BY scope_type, source_slug, id`

/** Nothing when the session doesn't belong to this workspace and digital human. */
export function readBusinessContext(connection: Connection, owner: ContextOwner): BusinessContext | undefined {
  const first = <Row>(sql: string) => connection.prepare<[ContextOwner], Row>(sql).get(owner)
  const all = <Row>(sql: string) => connection.prepare<[ContextOwner], Row>(sql).all(owner)
  const permissionState = first<PermissionState>(PERMISSION_STATE)
  return (
    permissionState && {
      activeTask: first<ActiveTask>(ACTIVE_TASK) ?? null,
      recentRuns: all(RECENT_RUNS),
      recentArtifacts: all(RECENT_ARTIFACTS),
      permissionState,
      memories: takeFitting(all(MEMORIES)),
      workspacePolicies: all(WORKSPACE_POLICIES),
      permissionRuleSets: all(PERMISSION_RULE_SETS),
    }
  )
}
