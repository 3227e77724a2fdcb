import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'
import { makeReadOnly } from '../../store/file-assets/durable-files'
import type { CopyResult, FileAssetService } from '../../store/file-assets/file-asset-service'
import { explainFullDisk } from '../../store/full-disk'
import { KeyedQueue } from '../keyed-queue'
import type { PublicationPort, PublicationRequest } from '../ports'
import type { SqliteArtifactRepository } from './artifact-repository'
import { type Artifact, type Published, type Refusal, refusal } from './records'
import type { UserFiles } from './user-files'

const now = () => new Date().toISOString()

/**
 * Publishes in steps: authorise, place the user's copy, keep a safe one, complete. An available delivery thus lies where
 * people look for it. What a crash leaves between the steps, the next start finishes.
 */
export class SqliteWorkspaceContentPublicationAdapter implements PublicationPort {
  private readonly byArtifact = new KeyedQueue()

  constructor(
    private readonly artifacts: SqliteArtifactRepository,
    private readonly files: Pick<FileAssetService, 'materializePendingFromAsset'>,
    private readonly userFiles: UserFiles,
  ) {}

  publish(request: PublicationRequest): Promise<Published | Refusal> {
    return this.byArtifact
      .run(request.artifactId, () => this.authorizeAndCopy(request))
      .catch(error => refusal('PUBLICATION_FAILED', errorText(explainFullDisk(error))))
  }

  /**
   * The authorisation stands: head and policy are not looked at again. Whoever publishes one of these meanwhile waits
   * for it.
   */
  async recoverPending(limit = 100): Promise<void> {
    for (const { id, workspaceId, sourceFileAssetId } of this.artifacts.listPendingMaterializations(limit)) {
      await this.byArtifact
        .run(id, async () => {
          const artifact = this.artifacts.get(workspaceId, id)
          if (artifact?.status === 'pending') await this.copyAndComplete(artifact, sourceFileAssetId)
        })
        .catch(error => log.warn(`[workspace-content] interrupted delivery ${id} could not be finished:`, error))
    }
  }

  private async authorizeAndCopy(request: PublicationRequest): Promise<Published | Refusal> {
    const authorized = this.artifacts.authorizePublication(request)
    if (!authorized.ok || authorized.artifact.status === 'available') return authorized
    const { artifact } = authorized
    if (artifact.status !== 'pending') throw new Error(`Publication cannot continue in status ${artifact.status}`)
    return { ...authorized, artifact: await this.copyAndComplete(artifact, request.derivedFile.fileAssetId) }
  }

  /** Once the copies are there, a failure leaves the artifact pending. */
  private async copyAndComplete(artifact: Artifact, sourceAssetId: string): Promise<Artifact> {
    const { id, workspaceId } = artifact
    const copy = await this.makeCopies(artifact, sourceAssetId).catch(error => {
      this.fail(artifact)
      throw error
    })
    return this.artifacts.completePublication(workspaceId, id, copy, now())
  }

  private async makeCopies(artifact: Artifact, sourceAssetId: string): Promise<CopyResult> {
    const { fileAssetId: assetId, contentSha256: expectedSha256, deliveryPath, effectivePolicyManifest } = artifact
    // What a user publishes by hand stays in the delivery area.
    const isForUser = effectivePolicyManifest.automaticPresentation === true
    if (isForUser && !deliveryPath) await this.userFiles.place(artifact, sourceAssetId)
    const copy = await this.files.materializePendingFromAsset({ assetId, sourceAssetId, expectedSha256 })
    await makeReadOnly(copy.absolutePath)
    return copy
  }

  private fail({ id, workspaceId }: Artifact): void {
    try {
      this.artifacts.failPublication(workspaceId, id, now())
    } catch (error) {
      log.warn(`[workspace-content] delivery ${id} stays pending:`, error)
    }
  }
}
