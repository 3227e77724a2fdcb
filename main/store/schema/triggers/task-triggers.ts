/*
 * Builds one SQL string of triggers that keep tasks, attempts, execution runs and output budgets
 * consistent. The transition maps feed two kinds of guard: allowedMoves lists the permitted status
 * pairs, and hasEnded derives from the same maps which statuses require an end time, so editing a
 * map changes both. Other guards compare the new row with the old one or look up rows in other
 * tables. Because those lookups run before the insert, a root run must be stored before its
 * provider turns and budgets, and an available artifact before the completion output that selects
 * it.
 */
import { ATTEMPT_TRANSITIONS, RUN_TRANSITIONS, TASK_TRANSITIONS } from '../state-machines'
import {
  allowedMoves,
  changed,
  columnsFixed,
  exists,
  hasEnded,
  neverChanges,
  refuse,
  refuseUnless,
  refuseWhen,
  same,
} from './guard-text'

/**
 * Conditions to spread into a lookup on execution_runs, for written tables that have workspace_id
 * and root_execution_run_id. A child run never matches, as its root id differs from its own id.
 * The provider turn guard adds the attempt to these.
 */
const rootRun = [
  same('workspace_id'),
  'id = NEW.root_execution_run_id',
  'root_execution_run_id = id',
  'parent_execution_run_id IS NULL',
]

/**
 * Comparing two truth values with <> is true when they disagree, so a time must be set exactly
 * when its status holds. The insert and update guards differ on purpose for archived tasks: a row
 * inserted as archived with completed_at set is refused, but a completed task that is archived
 * later may keep that time. Every update of an output requirement must raise contract_version by
 * one, so a completion output that still names version 1 after the step to 2 finds no requirement
 * and is refused.
 */
const taskTriggers = [
  allowedMoves(
    'workspace_tasks_state_transition_guard',
    'workspace_tasks',
    TASK_TRANSITIONS,
    'invalid workspace task transition',
  ),
  columnsFixed(
    'workspace_tasks_identity_immutable',
    'workspace_tasks',
    ['id', 'workspace_id', 'created_at'],
    'workspace task identity is immutable',
  ),
  refuseWhen(
    'workspace_tasks_timestamp_guard_insert',
    'INSERT ON workspace_tasks',
    `(NEW.completed_at IS NOT NULL) <> (NEW.status = 'completed')
  OR (NEW.archived_at IS NOT NULL) <> (NEW.status = 'archived')`,
    'workspace task timestamps do not match state',
  ),
  // An archived task may keep the time of its earlier completion.
  refuseWhen(
    'workspace_tasks_timestamp_guard_update',
    'UPDATE ON workspace_tasks',
    `NEW.status <> 'archived' AND (NEW.completed_at IS NOT NULL) <> (NEW.status = 'completed')
  OR (NEW.archived_at IS NOT NULL) <> (NEW.status = 'archived')`,
    'workspace task timestamps do not match state',
  ),
  refuseUnless(
    'workspace_task_sessions_workspace_guard',
    'INSERT ON workspace_task_sessions',
    exists('sessions', 'id = NEW.session_id', same('workspace_id')),
    'session must belong to the same workspace',
  ),
  refuseWhen(
    'workspace_task_output_requirements_version_guard',
    'UPDATE ON workspace_task_output_requirements',
    `${changed('id', 'workspace_id', 'task_id', 'workset_id', 'task_workset_ref_id', 'output_key', 'created_at')}
  OR NEW.contract_version <> OLD.contract_version + 1`,
    'task output requirement identity is immutable and version must advance by one',
  ),
  neverChanges('workspace_task_completions_immutable', 'workspace_task_completions', 'task completions are immutable'),
  refuseUnless(
    'workspace_task_completion_outputs_exact_guard',
    'INSERT ON workspace_task_completion_outputs',
    `${exists(
      'workspace_task_output_requirements',
      'id = NEW.task_output_requirement_id',
      same('workspace_id', 'task_id', 'workset_id', 'output_key'),
      'contract_version = NEW.output_contract_version',
      'policy_fingerprint = NEW.requirement_fingerprint',
    )}
  AND ${exists(
    'artifacts',
    'id = NEW.artifact_id',
    same('workspace_id', 'workset_id', 'revision_id', 'output_key', 'content_sha256'),
    'source_derived_file_id = NEW.derived_file_id',
    'validation_observation_id = NEW.publication_observation_id',
    'effective_policy_fingerprint = NEW.requirement_fingerprint',
    "status = 'available'",
  )}`,
    'completion output must select exact available Artifact fulfillment',
  ),
  neverChanges(
    'workspace_task_completion_outputs_immutable',
    'workspace_task_completion_outputs',
    'task completion outputs are immutable',
  ),
]

/**
 * The timestamp guard runs on every update, so an ending status and ended_at must be written in
 * one statement. A status outside its list, such as queued, may lack started_at. The snapshot
 * lookup uses IS for the output key so that a reference without a selected key matches a snapshot
 * without one. neverChanges covers UPDATE only, which is why turns and snapshots have a separate
 * DELETE guard.
 */
const attemptTriggers = [
  allowedMoves(
    'task_attempts_state_transition_guard',
    'task_attempts',
    ATTEMPT_TRANSITIONS,
    'invalid task attempt transition',
  ),
  columnsFixed(
    'task_attempts_identity_immutable',
    'task_attempts',
    ['id', 'workspace_id', 'task_id', 'created_at'],
    'task attempt identity is immutable',
  ),
  refuseWhen(
    'task_attempts_timestamp_guard',
    'UPDATE ON task_attempts',
    `(NEW.ended_at IS NOT NULL) <> (${hasEnded(ATTEMPT_TRANSITIONS)})
  OR NEW.started_at IS NULL AND NEW.status IN ('running', 'waiting_input', 'succeeded', 'failed')`,
    'task attempt timestamps do not match state',
  ),
  refuseUnless(
    'attempt_provider_turns_root_guard',
    'INSERT ON attempt_provider_turns',
    exists('execution_runs', ...rootRun, same('attempt_id')),
    'provider turn must bind a root execution run',
  ),
  neverChanges(
    'attempt_provider_turns_immutable_update',
    'attempt_provider_turns',
    'provider turn bindings are immutable',
  ),
  refuse(
    'attempt_provider_turns_immutable_delete',
    'DELETE ON attempt_provider_turns',
    'provider turn bindings are immutable',
  ),
  refuseUnless(
    'attempt_workset_snapshots_reference_guard',
    'INSERT ON attempt_workset_snapshots',
    exists(
      'workspace_task_workset_refs',
      'id = NEW.task_workset_ref_id',
      same('workspace_id', 'task_id', 'workset_id', 'role'),
      'selected_output_key IS NEW.output_key',
    ),
    'attempt snapshot must exactly copy its Task Workset reference',
  ),
  neverChanges(
    'attempt_workset_snapshots_immutable_update',
    'attempt_workset_snapshots',
    'attempt workset snapshots are immutable',
  ),
  refuse(
    'attempt_workset_snapshots_immutable_delete',
    'DELETE ON attempt_workset_snapshots',
    'attempt workset snapshots are immutable',
  ),
]

/**
 * The NULL test lets a run exist without a session; without it the lookup would compare with NULL,
 * find nothing and refuse such runs. Setting ended_at on a run that is still running gives 1 <> 0
 * and is refused.
 */
const runTriggers = [
  refuseUnless(
    'execution_runs_session_workspace_guard',
    'INSERT ON execution_runs',
    `NEW.session_id IS NULL OR ${exists('sessions', 'id = NEW.session_id', same('workspace_id'))}`,
    'execution session must belong to the same workspace',
  ),
  allowedMoves(
    'execution_runs_state_transition_guard',
    'execution_runs',
    RUN_TRANSITIONS,
    'invalid execution run transition',
  ),
  columnsFixed(
    'execution_runs_identity_immutable',
    'execution_runs',
    [
      'id',
      'workspace_id',
      'attempt_id',
      'session_id',
      'root_execution_run_id',
      'parent_execution_run_id',
      'kind',
      'input_json',
      'created_at',
    ],
    'execution run identity and input are immutable',
  ),
  refuseWhen(
    'execution_runs_timestamp_guard',
    'UPDATE ON execution_runs',
    `(NEW.ended_at IS NOT NULL) <> (${hasEnded(RUN_TRANSITIONS)})
  OR NEW.started_at IS NULL AND NEW.status IN ('running', 'succeeded', 'failed')`,
    'execution run timestamps do not match state',
  ),
]

/**
 * These are stems, not columns: the budget guard appends _used to each.
 */
const counters = ['repair_rounds', 'visual_requests', 'visual_input_tokens', 'visual_output_tokens']
/**
 * Full column names, frozen after the insert. Their stems are singular where the counters are
 * plural, so neither list can be made from the other by swapping the suffix.
 */
const limits = ['repair_round_limit', 'visual_request_limit', 'visual_input_token_limit', 'visual_output_token_limit']

/**
 * With one repair round used out of two, an update to 2 passes, 0 is refused as a decrease, and a
 * new limit is refused whatever its value. The trigger doesn't compare use with limit.
 */
const budgetTriggers = [
  refuseUnless(
    'execution_run_output_budgets_root_guard',
    'INSERT ON execution_run_output_budgets',
    exists('execution_runs', ...rootRun),
    'budget must belong to a root execution run',
  ),
  refuseWhen(
    'execution_run_output_budgets_monotonic',
    'UPDATE ON execution_run_output_budgets',
    `${changed('id', 'workspace_id', 'root_execution_run_id', 'workset_id', 'output_key', 'created_at', ...limits)}
  OR ${counters.map(counter => `NEW.${counter}_used < OLD.${counter}_used`).join(' OR ')}`,
    'budget consumption is monotonic and policy is immutable',
  ),
  neverChanges(
    'execution_run_budget_reservations_immutable_update',
    'execution_run_budget_reservations',
    'budget reservations are immutable',
  ),
  refuse(
    'execution_run_budget_reservations_immutable_delete',
    'DELETE ON execution_run_budget_reservations',
    'budget reservations are immutable',
  ),
]

/**
 * Each entry is a complete statement ending in a semicolon, so the joined text has to be run as a
 * script of several statements, after the guarded tables exist.
 */
export const taskTriggers9 = [...taskTriggers, ...attemptTriggers, ...runTriggers, ...budgetTriggers].join('\n')
