import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** The files that an agent writes for a source lie in the workspace, apart from the store's own folders. */
export const getWorkspaceAiInternalPath = (root: string): string => join(root, '.ai')
export const getWorkspaceSourcesPath = (root: string): string => join(getWorkspaceAiInternalPath(root), 'sources')
export const getWorkspaceSourceFolderPath = (root: string, slug: string): string =>
  join(getWorkspaceSourcesPath(root), slug)
export const getSourceConfigPath = (root: string, slug: string): string =>
  join(getWorkspaceSourceFolderPath(root, slug), 'config.json')
export const getWorkspaceSourceGuidePath = (root: string, slug: string): string =>
  join(getWorkspaceSourceFolderPath(root, slug), 'guide.md')
export const workspaceSourceFolderExists = (root: string, slug: string): boolean =>
  existsSync(getWorkspaceSourceFolderPath(root, slug))
