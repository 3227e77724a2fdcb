/*
 * Builds the session hooks through which an agent lists, inspects, queries and receives the files
 * of a message. A projection service stands in the middle: it finds a file through the resolver
 * for its origin, and the workspace, the native inputs and the queries all work on that one
 * projection. The hooks mostly reshape their arguments, separating what is asked for from who is
 * asking.
 */
import { resolveRuntimeWorkspaceId } from '../../config/sessions/agent-session-folders'
import type { StoredFileReference } from '../../content/session/content-files'
import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import { nativeImageProcessor } from '../../desktop/images'
import { FileResourceNativeImageOptimizer } from '../../knowledge/file-resources/native-image-optimizer'
import type { FileResourceAudit } from '../../knowledge/file-resources/native-input'
import { FileResourceNativeInputResolver } from '../../knowledge/file-resources/native-input-resolver'
import { FileResourceNativeQueryService } from '../../knowledge/file-resources/native-query-service'
import type { FileResourceOriginResolvers } from '../../knowledge/file-resources/origin-adapters'
import { FileResourceProjectionService } from '../../knowledge/file-resources/projection-service'
import { TurnExecutionWorkspace } from '../../knowledge/file-resources/turn-execution-workspace'
import type { SessionManager } from '../../sessions/session-manager'
import type { SessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import type { PartnerServices } from './context'

/**
 * 64 KiB, used when a query sets no limit of its own.
 */
const DEFAULT_QUERY_RESULT_BYTES = 65_536

/** How the files of a message reach the agent. */
export function createFileResourceHooks(
  content: WorkspaceContentSessionService,
  partners: PartnerServices,
  sessions: SessionManager,
) {
  const { runtimeService } = partners.digitalHumanRuntimeService
  // Native inputs and text queries share this function, so their audit events go through the same
  // runtime service.
  const audit: FileResourceAudit = (event, details) => runtimeService.writeAuditEvent(event, { details })
  const owners = createOriginResolvers(content, partners, sessions)
  const projection = new FileResourceProjectionService(runtimeService.runtimeHome, owners)
  const workspace = new TurnExecutionWorkspace(projection)
  const optimizer = new FileResourceNativeImageOptimizer(nativeImageProcessor)
  const nativeInputs = new FileResourceNativeInputResolver(projection, optimizer, audit)
  const queries = new FileResourceNativeQueryService(projection, audit)
  return {
    resolveTurnFileResources: turn => projection.projectTurn(turn),
    // The turn is passed twice: its fields spread out next to the runtime workspace id, and whole
    // as the context.
    materializeTurnFileResources: turn =>
      workspace.materializeTurn({ ...turn, runtimeWorkspaceId: resolveRuntimeWorkspaceId(turn), context: turn }),
    // What remains after taking out resources and allowImages is the asker, and it is passed on
    // separately.
    resolveTurnFileResourceNativeInputs: ({ resources, allowImages, ...asker }) =>
      nativeInputs.resolve(resources, asker, { allowImages }),
    listFileResources: projection.list,
    inspectFileResource: ({ resourceId, ...asker }) => projection.inspect(resourceId, asker),
    // The same split as above: the four named fields make up the query, the rest says who asks.
    queryFileResourceNativeText: ({ resourceId, expectedRevision, query, maxResultBytes, ...asker }) =>
      queries.query(
        { resourceId, expectedRevision, query, maxResultBytes: maxResultBytes ?? DEFAULT_QUERY_RESULT_BYTES },
        asker,
      ),
  } satisfies Partial<SessionRuntimeHooks>
}

function createOriginResolvers(
  content: WorkspaceContentSessionService,
  { workspaceSessionService: partners, knowledgeLibrary }: PartnerServices,
  sessions: SessionManager,
): FileResourceOriginResolvers {
  // Shared by artifacts and derived files. Any failure to resolve becomes undefined, so a missing
  // file and a failed lookup look alike to the caller.
  async function findContentFile(workspaceId: string, reference: StoredFileReference) {
    try {
      // The await has to stay inside the try, or a rejection would pass the catch by. The
      // workspace id and status come after the spread and win over fields of the same name.
      return { ...(await content.resolveContentFile(workspaceId, reference)), workspaceId, status: 'available' }
    } catch {
      return undefined
    }
  }
  // The first three functions are handed over detached from their objects, so they must not depend
  // on being called as methods of them.
  return {
    resolveSessionUpload: sessions.findSessionAttachment,
    resolveMaterial: partners.getMaterial,
    resolveKnowledgeSource: knowledgeLibrary.resolveKnowledgeSourceOriginal,
    // An artifact is looked up as a delivery, a derived file as a candidate.
    resolveArtifact: (workspaceId, artifactId) => findContentFile(workspaceId, { kind: 'delivery', artifactId }),
    resolveDerived: (derivedFileId, { workspaceId }) =>
      findContentFile(workspaceId, { kind: 'candidate', derivedFileId }),
  }
}
