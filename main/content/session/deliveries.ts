import type { DeliveryStatus, DeliverySummary } from '../../../common/content/delivery'
import { previewKind } from '../../../common/content/preview-kind'
import type { RevisionOutput } from '../../../common/content/worksets'
import { requireText } from '../../store/stored-values'
import type { Artifact } from '../publication/records'
import { isoTime, SOURCE_PATH } from '../rows'
import { severalAtOnce } from '../several-at-once'
import { UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import type { ContentServices } from './content-services'
import { outputDisplayName } from './file-names'

export interface DeliveryQuery extends Partial<RevisionOutput> {
  workspaceId: string
  /** Only worksets that this session is attached to. */
  sessionId?: string
}

type DeliveryRow = [
  artifactId: string,
  worksetId: string,
  revisionId: string,
  outputKey: string,
  status: DeliveryStatus,
  createdAt: number,
  availableAt: number | null,
  mimeType: string | null,
  size: number,
  sourcePath: string,
  userPath: string | null,
]

// The chat page asks again at every notice of a change, so this is a single query, and its rows are plain lists.
const DELIVERIES = `
  SELECT artifact.id, artifact.workset_id, revision_id, artifact.output_key, artifact.status, artifact.created_at,
    available_at, mime_type, COALESCE(size, 0), COALESCE(NULLIF(${SOURCE_PATH}, ''), relative_path), delivery_path
  FROM artifacts AS artifact JOIN file_assets AS file ON file.id = file_asset_id
  JOIN workset_outputs AS output ON output.workset_id = artifact.workset_id AND output.output_key = artifact.output_key
  WHERE artifact.workspace_id = @workspaceId
    AND (@worksetId IS NULL OR artifact.workset_id = @worksetId)
    AND (@revisionId IS NULL OR revision_id = @revisionId)
    AND (@outputKey IS NULL OR artifact.output_key = @outputKey)
    AND (@sessionId IS NULL
      OR artifact.workset_id IN (SELECT workset_id FROM workset_session_refs WHERE session_id = @sessionId))
  ORDER BY artifact.created_at DESC, artifact.id DESC`

/** The newest delivery of each output, whatever became of it; newest first. */
export const listDeliveries = (services: ContentServices, query: DeliveryQuery): DeliverySummary[] =>
  newestDeliveries(services, query).map(toSummary)

/** The same with the sizes of the files that open: the user may have gone on writing. */
export async function listDeliveriesForUser(
  services: ContentServices,
  query: DeliveryQuery,
): Promise<DeliverySummary[]> {
  const rows = newestDeliveries(services, query)
  const sizes = new Map<string, number>()
  await severalAtOnce(rows, async row => {
    const [artifactId] = row
    const size = await services.userFiles.sizeOf(artifactId, row[10])
    if (size !== undefined) sizes.set(artifactId, size)
  })
  return rows.map(toSummary).map(summary => ({ ...summary, size: sizes.get(summary.artifactId) ?? summary.size }))
}

function newestDeliveries({ database }: ContentServices, query: DeliveryQuery): DeliveryRow[] {
  const { worksetId = null, revisionId = null, outputKey = null, sessionId = null } = query
  const filters = { workspaceId: requireText('workspaceId', query.workspaceId), worksetId, revisionId, outputKey }
  const rows = database.read(connection =>
    connection
      .prepare<[object], DeliveryRow>(DELIVERIES)
      .raw()
      .all({ ...filters, sessionId }),
  )
  const newest = new Map<string, DeliveryRow>()
  for (const row of rows) {
    const output = `${row[1]}:${row[3]}`
    if (!newest.has(output)) newest.set(output, row)
  }
  return [...newest.values()]
}

function toSummary(row: DeliveryRow): DeliverySummary {
  const [artifactId, worksetId, revisionId, outputKey, status, time, availableAt, type, size, sourcePath] = row
  const displayName = outputDisplayName(sourcePath, outputKey)
  const mimeType = type ?? UNKNOWN_MEDIA_TYPE
  // An artifact is published at the moment at which it is created.
  const createdAt = isoTime(time)
  const summary: DeliverySummary = {
    artifactId,
    worksetId,
    revisionId,
    outputKey,
    displayName,
    mimeType,
    previewKind: previewKind(mimeType, displayName),
    size,
    status,
    createdAt,
    publishedAt: createdAt,
  }
  if (availableAt !== null) summary.availableAt = isoTime(availableAt)
  return summary
}

/** The artifact as it really is: "missing" once its managed file is gone or damaged. */
export async function noticeLostFile({ files, artifacts }: ContentServices, artifact: Artifact): Promise<Artifact> {
  if (artifact.status !== 'available' || (await files.isIntact(artifact.fileAssetId))) return artifact
  return artifacts.markMissing(artifact, new Date().toISOString())
}
