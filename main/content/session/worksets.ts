/*
 * Answers the lookups that session work starts from: which workspace a session or locator means,
 * which worksets it holds, and whether a named workset or revision exists there. An absent row
 * becomes an error, so callers use the result without a check of their own. Workset and revision
 * lookups carry the workspace id, so an id from another workspace is simply not found. Opening a
 * workset is the one operation that writes.
 */
import type { WorksetSummary } from '../../../common/content/worksets'
import { requireText } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import type { OfWorkset } from '../ports'
import { selectAll } from '../rows'
import type { StoredRevision, Workset } from '../worksets/records'
import { attachWorkset } from '../worksets/session-refs'
import type { ContentRunOwner } from './content-runs'
import type { ContentServices } from './content-services'

/**
 * Rows are read by camel-case keys, `workspace_id` as `workspaceId`, so `T` has to follow the
 * columns and aliases of the query.
 */
export const select = <T>({ database }: ContentServices, query: string, parameters: object): T[] =>
  database.read(connection => selectAll<T>(connection, query, parameters))

export function resolveSessionWorkspace(services: ContentServices, sessionId: string): string {
  const [session] = select<{ workspaceId: string }>(
    services,
    'SELECT workspace_id FROM sessions WHERE id = @id AND deleted_at IS NULL',
    { id: requireText('sessionId', sessionId) },
  )
  if (!session) throw new Error('Session not found or unavailable')
  return session.workspaceId
}

export function resolveWorkspaceLocator({ database }: ContentServices, locator: string): string {
  const workspace = database.read(connection => findLiveWorkspace(connection, requireText('workspaceLocator', locator)))
  if (!workspace) throw new Error('Workspace not found')
  return workspace.id
}

export function listWorksets(services: ContentServices, owner: ContentRunOwner): WorksetSummary[] {
  // The left join keeps worksets that this session has no link to. The session id has to stay in
  // the join condition, because in the WHERE clause it would drop them. Equal times are ordered by
  // id, which keeps the cut at 500 stable.
  const rows = select<WorksetSummary & { isActive?: number }>(
    services,
    `SELECT workset.id AS workset_id, title, workset_kind AS kind, head_revision_id, updated_at, is_active
     FROM workspace_worksets AS workset
     LEFT JOIN workset_session_refs AS ref ON ref.workset_id = workset.id AND ref.session_id = @sessionId
     WHERE workset.workspace_id = @workspaceId ORDER BY updated_at DESC, workset.id LIMIT 500`,
    owner,
  )
  // A NULL column is seen here as undefined, hence the defaults. So `isActive` tells three states
  // apart: undefined is not attached, 1 is attached and active, any other value is attached only.
  return rows.map(({ worksetId, title = null, kind, headRevisionId = null, updatedAt, isActive }) => ({
    worksetId,
    title,
    kind,
    headRevisionId,
    attachedToSession: isActive !== undefined,
    activeInSession: isActive === 1,
    updatedAt,
  }))
}

/** Makes the workset the one that gets the session's next output. */
export function openWorkset(services: ContentServices, reference: ContentRunOwner & OfWorkset) {
  return services.database.transaction(connection => {
    // Comes first in the transaction, so an unknown workset throws before a link is written.
    const { id: worksetId, headRevisionId } = requireWorkset(services, reference)
    attachWorkset(connection, reference, true, new Date().toISOString())
    return { worksetId, headRevisionId }
  })
}

export function requireWorkset({ commit }: ContentServices, { workspaceId, worksetId }: OfWorkset): Workset {
  const workset = commit.getWorkset(workspaceId, worksetId)
  if (!workset) throw new Error('Workset not found in this Workspace')
  return workset
}

/**
 * The workset id is part of the search, so a revision of a sibling workset is not found either.
 * The result's `gitOid` may be null, and readers then turn to the revision's assets.
 */
export function getStoredRevision(
  { commit }: ContentServices,
  { workspaceId, worksetId }: OfWorkset,
  revisionId: string,
): StoredRevision {
  const stored = commit.getRevision(workspaceId, worksetId, revisionId)
  if (!stored) throw new Error('Workset Revision not found')
  return stored
}
