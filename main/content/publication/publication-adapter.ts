import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'
import { makeReadOnly } from '../../store/file-assets/durable-files'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { explainFullDisk } from '../../store/full-disk'
import { KeyedQueue } from '../keyed-queue'
import type { PublicationPort, PublicationRequest } from '../ports'
import type { SqliteArtifactRepository } from './artifact-repository'
import { type Artifact, type Published, type Refusal, refusal } from './records'

const now = () => new Date().toISOString()

/** Publishes in three steps: authorise, copy, complete. What a crash leaves between them, the next start finishes. */
export class SqliteWorkspaceContentPublicationAdapter implements PublicationPort {
  private readonly byArtifact = new KeyedQueue()

  constructor(
    private readonly artifacts: SqliteArtifactRepository,
    private readonly files: Pick<FileAssetService, 'materializePendingFromAsset'>,
  ) {}

  publish(request: PublicationRequest): Promise<Published | Refusal> {
    return this.byArtifact
      .run(request.artifactId, () => this.authorizeAndCopy(request))
      .catch(error => refusal('PUBLICATION_FAILED', errorText(explainFullDisk(error))))
  }

  /** The authorisation stands: head and policy are not looked at again. */
  async recoverPending(limit = 100): Promise<void> {
    for (const artifact of this.artifacts.listPendingMaterializations(limit)) {
      try {
        await this.copyAndComplete(artifact, artifact.sourceFileAssetId)
      } catch (error) {
        log.warn(`[workspace-content] interrupted delivery ${artifact.id} could not be finished:`, error)
        this.fail(artifact)
      }
    }
  }

  private async authorizeAndCopy(request: PublicationRequest): Promise<Published | Refusal> {
    const authorized = this.artifacts.authorizePublication(request)
    if (!authorized.ok || authorized.artifact.status === 'available') return authorized
    const { artifact } = authorized
    if (artifact.status !== 'pending') throw new Error(`Publication cannot continue in status ${artifact.status}`)
    return { ...authorized, artifact: await this.copyAndComplete(artifact, request.derivedFile.fileAssetId) }
  }

  /** Once the copy is there, a failure leaves the artifact pending. */
  private async copyAndComplete(artifact: Artifact, sourceAssetId: string): Promise<Artifact> {
    const { id, workspaceId, fileAssetId: assetId, contentSha256: expectedSha256 } = artifact
    const copy = await this.files
      .materializePendingFromAsset({ assetId, sourceAssetId, expectedSha256 })
      .catch(error => {
        this.fail(artifact)
        throw error
      })
    await makeReadOnly(copy.absolutePath)
    return this.artifacts.completePublication(workspaceId, id, copy, now())
  }

  private fail({ id, workspaceId }: Artifact): void {
    try {
      this.artifacts.failPublication(workspaceId, id, now())
    } catch (error) {
      log.warn(`[workspace-content] delivery ${id} stays pending:`, error)
    }
  }
}
