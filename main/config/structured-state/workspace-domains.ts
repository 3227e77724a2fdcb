/*
 * Splits a document into its list, which goes into rows, and the rest, which is kept as JSON in a
 * policy record. Saving replaces the list, upserts the policy and adds an event to the outbox;
 * these steps stand or fall together only inside the caller's transaction. Loading asks for the
 * policy first, returns null without one, and otherwise puts the list back under the name of its
 * domain.
 */
import type { Connection } from '../../store/database-runtime'
import { insertOutbox } from '../../store/domain-events'
import { parseJsonRecord, requireRecord, toJson } from '../../store/stored-values'
import { automationRows } from './automation-rows'
import { statusRows, viewRows } from './definition-rows'
import type { DomainRows } from './domain-rows'
import { labelRows } from './label-rows'
import type { ConfigurationDocument, WorkspaceDomain } from './structured-state-store'

// A document holds one list, named like its domain, which lies in rows of its own. The policy record holds the rest
// of the document, and its existence says that the domain is configured.
const ROWS: Readonly<Record<WorkspaceDomain, DomainRows>> = {
  labels: labelRows,
  statuses: statusRows,
  views: viewRows,
  automations: automationRows,
}

export function loadDomain(
  connection: Connection,
  workspaceId: string,
  domain: WorkspaceDomain,
): ConfigurationDocument | null {
  const policyKind = `metadata:${domain}`
  const policy = connection
    .prepare<[string, string], string>(
      'SELECT policy_json FROM workspace_policies WHERE workspace_id = ? AND policy_kind = ?',
    )
    .pluck()
    .get(workspaceId, policyKind)
  if (policy === undefined) return null
  return {
    ...parseJsonRecord(`workspace policy:${policyKind}`, policy),
    [domain]: ROWS[domain].load(connection, workspaceId),
  }
}

export function saveDomain(
  connection: Connection,
  workspaceId: string,
  domain: WorkspaceDomain,
  document: ConfigurationDocument,
): void {
  const now = Date.now()
  // Separates the list by its key: { version: 3, labels: [...] } leaves { version: 3 } for the
  // policy. The given document is not changed. If labels, statuses or views lack their list,
  // replace gets undefined and throws.
  const { [domain]: list, ...policy } = requireRecord(`${domain} config`, document)
  ROWS[domain].replace(connection, workspaceId, list, now)
  // A later save adds one to the revision and keeps created_at, so the revision counts saves even
  // when the content is the same.
  connection
    .prepare(
      `INSERT INTO workspace_policies (workspace_id, policy_kind, policy_json, created_at, updated_at)
       VALUES (@workspaceId, @policyKind, @policy, @now, @now)
       ON CONFLICT (workspace_id, policy_kind) DO UPDATE SET
         revision = revision + 1, policy_json = excluded.policy_json, updated_at = excluded.updated_at`,
    )
    .run({ workspaceId, policyKind: `metadata:${domain}`, policy: toJson(`${domain} config`, policy), now })
  insertOutbox(connection, `workspace.${domain}.changed`, 'workspace', workspaceId, { workspaceId }, now)
}
