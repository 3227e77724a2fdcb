import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { getSourcePath } from '../../config/sources/sources'

/** Removes the credentials that tool servers keep for sources that a session has switched off. */
export async function cleanupSourceRuntimeArtifacts(
  workspaceRootPath: string,
  disabledSourceSlugs: readonly string[],
): Promise<void> {
  for (const slug of disabledSourceSlugs) {
    await rm(join(getSourcePath(workspaceRootPath, slug), '.credential-cache.json'), { force: true })
  }
}
