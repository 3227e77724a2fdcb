/*
 * Keeps the policies of digital humans as numbered revisions that are added and not overwritten.
 * Saving reads the newest revision of the same reference, takes over the prompt details that the
 * new policy leaves out, and inserts the next number. In the same transaction it binds the prompt
 * assets to the digital human and marks the tool snapshots of its sessions stale. Reading returns
 * the policy JSON of the highest revision. Both go through normalizePolicyRef, so they agree on
 * the key.
 */
import { sha256 } from '../../platform/sha256'
import type { Connection, DatabaseRuntime } from '../store/database-runtime'
import { textOrNull } from '../store/stored-values'
import type { PromptKind } from './prompt-assets'
import type { DigitalHumanRuntimePolicy } from './runtime-records'
import { parseStoredRecord, toMilliseconds } from './stored-columns'

/**
 * What a revision records about one prompt. The text itself is not among it, just its hash and
 * length.
 */
interface PromptColumns {
  ref: string | null
  hash: string | null
  chars: number | null
  assetId: string | null
}

/**
 * Spells the column names from the prompt kinds, for example system_prompt_hash and
 * role_prompt_chars, so promptColumns can pick a column by kind with its type intact.
 */
type RevisionRow = { policy_revision: number } & Record<
  `${PromptKind}_prompt_${'ref' | 'hash' | 'asset_id'}`,
  string | null
> &
  Record<`${PromptKind}_prompt_chars`, number | null>

/** Adds the next revision. What it doesn't say about a prompt stays as in the revision before. */
export function savePolicyRevision(
  database: DatabaseRuntime,
  policyRef: string,
  policy: DigitalHumanRuntimePolicy,
): void {
  const digitalHumanId = nonEmpty('digitalHumanInstanceId', policy.digitalHumanInstanceId)
  const ref = normalizePolicyRef(policyRef)
  // Taken once, so that the bindings and the stale marks of one save carry the same time.
  const now = Date.now()
  database.transaction(connection => {
    const previous = connection
      .prepare<[string], RevisionRow>(
        'SELECT * FROM digital_human_policies WHERE policy_ref = ? ORDER BY policy_revision DESC LIMIT 1',
      )
      .get(ref)
    // The first revision of a reference is 1. The number is read inside the transaction that
    // inserts it, because it depends on no other revision being added in between.
    const revision = (previous?.policy_revision ?? 0) + 1
    // Takes the two prompt texts out, so they do not end up in policy_json.
    const { systemPrompt, rolePrompt, ...stored } = policy
    const system = promptColumns('system', policy, previous)
    const role = promptColumns('role', policy, previous)
    // A first revision has nothing to take over and must name both assets. Later ones may leave
    // them out. The check comes before the insert, so a refused policy writes nothing.
    if (!system.assetId || !role.assetId) {
      throw new Error(`Digital human prompt assets are required: ${digitalHumanId}`)
    }
    connection
      .prepare(
        `INSERT INTO digital_human_policies (id, digital_human_id, policy_ref, policy_revision,
           system_prompt_ref, system_prompt_hash, system_prompt_chars, system_prompt_asset_id,
           role_prompt_ref, role_prompt_hash, role_prompt_chars, role_prompt_asset_id,
           tool_scope_json, policy_json, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        `policy-${sha256(ref).slice(0, 16)}-${revision}`,
        digitalHumanId,
        ref,
        revision,
        ...[system.ref, system.hash, system.chars, system.assetId],
        ...[role.ref, role.hash, role.chars, role.assetId],
        JSON.stringify(policy.roleProfile?.toolScope ?? {}),
        JSON.stringify(stored),
        toMilliseconds(policy.createdAt, now),
        toMilliseconds(policy.updatedAt, now),
      )
    bindPrompts(connection, digitalHumanId, { system: system.assetId, role: role.assetId }, now)
    markToolSnapshotsStale(connection, digitalHumanId, now)
  })
}

export function readNewestPolicy(connection: Connection, policyRef: string): DigitalHumanRuntimePolicy | null {
  // pluck returns the column's value in place of a row, and undefined when the reference has no
  // revision. That case becomes null.
  const json = connection
    .prepare<[string], string>(
      'SELECT policy_json FROM digital_human_policies WHERE policy_ref = ? ORDER BY policy_revision DESC LIMIT 1',
    )
    .pluck()
    .get(normalizePolicyRef(policyRef))
  if (json === undefined) return null
  // Only this module writes the column.
  return parseStoredRecord(`policy:${policyRef}`, json) as unknown as DigitalHumanRuntimePolicy
}

function promptColumns(kind: PromptKind, policy: DigitalHumanRuntimePolicy, previous?: RevisionRow): PromptColumns {
  const text = policy[`${kind}Prompt` as const]
  // Reference, asset and text are decided separately, so a policy may replace one and keep the
  // others.
  const ref = textOrNull(policy[`${kind}PromptRef` as const]) ?? previous?.[`${kind}_prompt_ref` as const]
  const assetId = textOrNull(policy[`${kind}PromptAssetId` as const]) ?? previous?.[`${kind}_prompt_asset_id` as const]
  // Hash and length follow the text. An undefined text keeps both previous values, or null in a
  // first revision. An empty text is a new text: it gets its own hash and the length 0.
  return {
    ref: ref ?? null,
    assetId: assetId ?? null,
    hash: text === undefined ? (previous?.[`${kind}_prompt_hash` as const] ?? null) : sha256(text),
    chars: text === undefined ? (previous?.[`${kind}_prompt_chars` as const] ?? null) : text.length,
  }
}

function bindPrompts(
  connection: Connection,
  digitalHumanId: string,
  assets: { system: string; role: string },
  now: number,
): void {
  // There is one row for each digital human and prompt kind. The version starts at 1 and grows
  // with each save, even if the asset stays the same: after three saves it is 3.
  const bind = connection.prepare(
    `INSERT INTO digital_human_prompt_assets
       (digital_human_id, prompt_kind, file_asset_id, version, created_at, updated_at)
     VALUES (?, ?, ?, 1, ?, ?)
     ON CONFLICT (digital_human_id, prompt_kind) DO UPDATE
       SET file_asset_id = excluded.file_asset_id, version = version + 1, updated_at = excluded.updated_at`,
  )
  // The keys of assets are written as the prompt_kind, so renaming one would change what is
  // stored.
  for (const [kind, assetId] of Object.entries(assets)) bind.run(digitalHumanId, kind, assetId, now, now)
}

/**
 * Touches snapshots that are not stale yet, so one that went stale earlier keeps its first reason
 * and time. Sessions marked as deleted are left alone.
 */
function markToolSnapshotsStale(connection: Connection, digitalHumanId: string, now: number): void {
  connection
    .prepare(
      `UPDATE session_tool_snapshots
       SET stale = 1, stale_reason = 'digital-human-policy-changed', updated_at = ?
       WHERE stale = 0
         AND session_id IN (SELECT id FROM sessions WHERE digital_human_id = ? AND deleted_at IS NULL)`,
    )
    .run(now, digitalHumanId)
}

/** One reference is one series of revisions, whichever way its slashes lean. */
const normalizePolicyRef = (policyRef: string) => nonEmpty('policyRef', policyRef).replaceAll('\\', '/')

/**
 * Takes unknown, so it also guards against values that do not keep to their declared type at run
 * time. The label tells which field was at fault.
 */
function nonEmpty(label: string, value: unknown): string {
  const text = textOrNull(value)
  if (text === null) throw new Error(`${label} must be a non-empty string`)
  return text
}
