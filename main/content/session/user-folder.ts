/*
 * Finds the folder in which a user looks for results and puts copies of deliveries there. The
 * workspace's own root comes first, then a folder below `deliveryRoot`; with neither there is no
 * folder and no copy. Copying tries numbered names and asks what lies at each, by size first and
 * then by hash. The pass over unplaced deliveries takes the same steps, so a copy that was made
 * but not recorded is found again, not doubled.
 */
import { lstat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { log } from '../../logging/product-log'
import { streamDigestOfFile } from '../../store/file-assets/durable-files'
import { requireText, textOrNull } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import type { Artifact } from '../publication/records'
import { OF_WORKSET, SOURCE_PATH } from '../rows'
import type { ContentServices } from './content-services'
import { numberedName, outputDisplayName } from './file-names'
import { unlessMissing } from './final-files'
import { select } from './worksets'

export function workspaceRootFolder({ database }: ContentServices, workspaceId: string): string | undefined {
  // An unknown workspace and one without a root path both end as undefined.
  const root = textOrNull(database.read(connection => findLiveWorkspace(connection, workspaceId, ['id']))?.rootPath)
  return root === null ? undefined : resolve(root)
}

/** Where the user finds a workspace's results: the partner's folder. */
export function resolveUserVisibleWorkspaceDirectory(services: ContentServices, workspaceId: string) {
  const id = requireText('workspaceId', workspaceId)
  const root = workspaceRootFolder(services, id)
  if (root || !services.deliveryRoot) return root
  // The id becomes a folder name here. The pattern allows no dot or separator, so the joined path
  // stays directly below `deliveryRoot`.
  if (!/^[\w-]{1,128}$/.test(id)) throw new Error('Workspace identity is invalid for user-visible output')
  return join(services.deliveryRoot, id)
}

/**
 * Puts a copy of the delivery into the folder and says where. The folder is the user's: the only file that is ever
 * replaced there is an earlier delivery of the same output that nobody has changed.
 */
export function placeCopy(
  services: ContentServices,
  artifact: Artifact,
  folder: string,
  name: string,
): Promise<string> {
  // Looking at a name and writing to it belong together, or two deliveries could pick the same
  // free name. `placements` gets both as one piece of work under the folder.
  return services.placements.run(folder, async () => {
    // There is no upper bound: if the first two names hold other files, the third is tried, and so
    // on.
    for (let number = 1; ; number++) {
      const path = join(folder, numberedName(name, number))
      const found = await whatLiesAt(services, artifact, path)
      if (found === 'another file') continue
      // A free name and an unchanged earlier delivery both lead to a write. This delivery is
      // already in place, so only its path is returned.
      if (found !== 'this delivery') {
        await services.files.projectToPath({ assetId: artifact.fileAssetId, destinationPath: path })
      }
      return path
    }
  })
}

/** For the start: people look for their results in the partner's folder, also when the last process died before that. */
export async function placeInterruptedDeliveries(services: ContentServices): Promise<void> {
  const { artifacts } = services
  for (const artifact of artifacts.listUnplaced()) {
    const { id, workspaceId, outputKey } = artifact
    // One `try` for each artifact, so a folder that cannot be written does not hold up the rest.
    try {
      const folder = resolveUserVisibleWorkspaceDirectory(services, workspaceId)
      const [sourcePath] = select<{ path: string }>(
        services,
        `SELECT ${SOURCE_PATH} AS path FROM workset_outputs WHERE ${OF_WORKSET} AND output_key = @outputKey`,
        artifact,
      )
      const name = outputDisplayName(sourcePath?.path, outputKey)
      // The path is recorded after the copy exists. If the process ends in between, the next pass
      // meets 'this delivery' and only records it.
      if (folder) artifacts.setDeliveryPath(workspaceId, id, await placeCopy(services, artifact, folder, name))
    } catch (error) {
      log.warn(`[workspace-content] interrupted delivery ${id} has no copy in the partner's folder:`, error)
    }
  }
}

async function whatLiesAt(services: ContentServices, artifact: Artifact, path: string) {
  // `lstat` does not follow links, so a symbolic link fails `isFile` below and is left alone.
  const entry = await unlessMissing(lstat(path))
  if (!entry) return 'nothing'
  // Takes this delivery, or one recorded at this very path, if its size equals that of the file
  // found. With no such row the file cannot be ours, and it is never read.
  const ofThisSize = select<{ sha256: string }>(
    services,
    `SELECT sha256 FROM artifacts JOIN file_assets AS file ON file.id = file_asset_id
     WHERE ${OF_WORKSET} AND output_key = @outputKey AND size = @size AND (artifacts.id = @id OR delivery_path = @path)`,
    { ...artifact, path, size: entry.size },
  )
  if (!entry.isFile() || ofThisSize.length === 0) return 'another file'
  const { sha256 } = await streamDigestOfFile(path)
  if (sha256 === artifact.contentSha256) return 'this delivery'
  // The hash settles it: an earlier delivery that was edited without changing its length is
  // 'another file' and is kept.
  return ofThisSize.some(earlier => earlier.sha256 === sha256) ? 'an earlier delivery' : 'another file'
}
