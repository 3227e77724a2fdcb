/*
 * Turns an outbox event about a workset, a revision or an artifact into a notice that names its
 * workspace. The event does not supply the workspace, so it is looked up in the database by the
 * artifact's or the workset's id. Without a workspace there is no notice.
 */
import type { WorkspaceContentChangedEvent } from '../../../common/content/views'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { OutboxEvent } from '../../store/outbox-dispatcher'

const CONTENT_AGGREGATES = ['workset', 'workset_revision', 'artifact'] as const

/** The notice for the pages that watch the changed object's workspace; nothing for events of other kinds. */
export function toWorkspaceContentChangedEvent(
  database: DatabaseRuntime,
  event: OutboxEvent,
): WorkspaceContentChangedEvent | undefined {
  // find returns the matching literal, which narrows the event's type for the notice below.
  const aggregateType = CONTENT_AGGREGATES.find(type => type === event.aggregateType)
  if (!aggregateType) return undefined

  const { aggregateId } = event
  const isArtifact = aggregateType === 'artifact'
  // A workset's own event may leave its id out of the payload, as the aggregate id is the same. A
  // revision has no such fallback.
  const worksetId = textOf(event.payload, 'worksetId') ?? (aggregateType === 'workset' ? aggregateId : undefined)
  const revisionId = textOf(event.payload, 'revisionId')
  // An artifact is looked up by its own id, even when its payload names a workset.
  const workspaceId = isArtifact
    ? findWorkspace(database, 'SELECT workspace_id FROM artifacts WHERE id = ?', aggregateId)
    : worksetId && findWorkspace(database, 'SELECT workspace_id FROM workspace_worksets WHERE id = ?', worksetId)
  if (!workspaceId) return undefined

  return {
    workspaceId,
    aggregateType,
    aggregateId,
    version: event.version,
    action: event.eventType,
    occurredAt: new Date(event.createdAt).toISOString(),
    ...(worksetId ? { worksetId } : {}),
    ...(revisionId ? { revisionId } : {}),
    ...(isArtifact ? { artifactId: aggregateId } : {}),
  }
}

function textOf(payload: unknown, key: string): string | undefined {
  if (typeof payload !== 'object' || payload === null || Array.isArray(payload)) return undefined
  const value: unknown = Reflect.get(payload, key)
  return typeof value === 'string' ? value : undefined
}

/**
 * pluck makes get return the bare workspace_id instead of a row, and undefined when no row
 * matches.
 */
const findWorkspace = (database: DatabaseRuntime, query: string, id: string): string | undefined =>
  database.read(connection => connection.prepare<[string], string>(query).pluck().get(id))
