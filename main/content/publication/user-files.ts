import { lstatSync } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { isSensitiveAbsolutePath } from '../../permissions/fence/sensitive-paths'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { streamDigestOfFile } from '../../store/file-assets/durable-files'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { realPathOrSame } from '../../store/path-containment'
import { requireText, textOrNull } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import { KeyedQueue } from '../keyed-queue'
import { OF_WORKSET, SOURCE_PATH, selectAll, selectOne } from '../rows'
import { numberedName, outputDisplayName } from '../session/file-names'
import type { SqliteArtifactRepository } from './artifact-repository'
import type { Artifact } from './records'

/** Each delivery has the page list all of them again, and there may be thousands. */
const SIZE_HOLDS_MS = 2_000

/**
 * Decides what in people's folders is the program's own, and where a delivered file lies. Those are two facts: an
 * artifact's `deliveryPath` is the file that the user has, and `writtenPath` the copy that the program itself wrote
 * there. Only such a copy is ever replaced, and only while it has the hash with which it was written.
 */
export class UserFiles {
  /** By folder: a name that was found free stays so until its copy is there. */
  private readonly placements = new KeyedQueue()
  /** By artifact. */
  private readonly sizes = new Map<string, { size?: number; until: number }>()

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly artifacts: SqliteArtifactRepository,
    private readonly files: Pick<FileAssetService, 'projectToPath' | 'removeUnfinishedCopy'>,
    /** Holds the folders of workspaces that have none of their own. */
    private readonly deliveryRoot: string,
  ) {}

  rootFolder(workspaceId: string): string | undefined {
    const root = textOrNull(
      this.database.read(connection => findLiveWorkspace(connection, workspaceId, ['id']))?.rootPath,
    )
    return root === null ? undefined : resolve(root)
  }

  /** Where the user finds a workspace's results: the partner's folder. */
  resolveUserVisibleWorkspaceDirectory(workspaceId: string): string {
    const id = requireText('workspaceId', workspaceId)
    const root = this.rootFolder(id)
    if (root) return root
    if (!/^[\w-]{1,128}$/.test(id)) throw new Error('Workspace identity is invalid for user-visible output')
    return join(this.deliveryRoot, id)
  }

  /** The real path of the user's file, whatever the user has made of it, as long as a file lies there. */
  find({ workspaceId, deliveryPath }: Artifact): string | undefined {
    if (!deliveryPath) return undefined
    const place = realPathOrSame(deliveryPath)
    if (!lstatSync(place, { throwIfNoEntry: false })?.isFile()) return undefined
    const folder = this.resolveUserVisibleWorkspaceDirectory(workspaceId)
    const placeInFolder = resolve(realPathOrSame(folder), relative(folder, deliveryPath))
    if (place === deliveryPath || place === placeInFolder) return place
    // People move files to another disk and link them back. But a command of the agent's can make a link too.
    return isSensitiveAbsolutePath(place, true, folder) ? undefined : place
  }

  /** Of the user's file, while it is there. */
  async sizeOf(artifactId: string, deliveryPath: string | null): Promise<number | undefined> {
    if (!deliveryPath) return undefined
    const known = this.sizes.get(artifactId)
    if (known && known.until > performance.now()) return known.size
    const file = await stat(deliveryPath).catch(() => undefined)
    const size = file?.isFile() ? file.size : undefined
    this.sizes.set(artifactId, { size, until: performance.now() + SIZE_HOLDS_MS })
    return size
  }

  async hasDeliveredBytes(artifact: Artifact): Promise<boolean> {
    const path = this.find(artifact)
    return path !== undefined && (await streamDigestOfFile(path)).sha256 === artifact.contentSha256
  }

  /** Puts a copy into the partner's folder, under the delivery's name or the next one that is free. */
  place(artifact: Artifact, sourceAssetId: string): Promise<Artifact> {
    const folder = this.resolveUserVisibleWorkspaceDirectory(artifact.workspaceId)
    return this.placements.run(folder, async () => {
      this.files.removeUnfinishedCopy({ assetId: sourceAssetId, folder })
      const name = this.displayName(artifact)
      for (let number = 1; ; number++) {
        const path = join(folder, numberedName(name, number))
        const found = await this.whatLiesAt(path, artifact)
        if (found === 'another file') continue
        if (found !== 'this delivery') {
          // Noted first: a copy that is there when the program stops is known at its next start.
          this.artifacts.noteWrittenCopy(artifact, path)
          const request = { assetId: sourceAssetId, destinationPath: path, replacedSha256: found?.ownSha256 }
          // The place may have been taken while the copy was made, or the earlier copy be open in another program.
          if (!(await this.files.projectToPath(request))) continue
        }
        return this.artifacts.setPlacedCopy(artifact, path)
      }
    })
  }

  private async whatLiesAt(path: string, artifact: Artifact) {
    const entry = await lstat(path).catch((error: NodeJS.ErrnoException) =>
      error.code === 'ENOENT' ? undefined : Promise.reject(error),
    )
    if (!entry) return undefined
    const written = this.database.read(connection =>
      selectAll<{ sha256: string; size: number }>(
        connection,
        `SELECT sha256, size FROM artifacts JOIN file_assets AS file ON file.id = file_asset_id
         WHERE ${OF_WORKSET} AND output_key = @outputKey AND written_path = @path`,
        { ...artifact, path },
      ),
    )
    if (!entry.isFile() || written.length === 0) return 'another file'
    const mayBeOwn = written.some(({ size }) => size === entry.size)
    const sha256 = mayBeOwn ? (await streamDigestOfFile(path)).sha256 : undefined
    if (!sha256 || !written.some(copy => copy.sha256 === sha256)) {
      // It stays the user's, also once an old version is put back.
      this.artifacts.forgetWrittenCopies(artifact, path)
      return 'another file'
    }
    return sha256 === artifact.contentSha256 ? 'this delivery' : { ownSha256: sha256 }
  }

  private displayName(artifact: Artifact): string {
    const output = this.database.read(connection =>
      selectOne<{ path?: string }>(
        connection,
        `SELECT ${SOURCE_PATH} AS path FROM workset_outputs WHERE ${OF_WORKSET} AND output_key = @outputKey`,
        artifact,
      ),
    )
    return outputDisplayName(output?.path, artifact.outputKey)
  }
}
