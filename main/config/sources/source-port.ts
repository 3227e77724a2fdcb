import type { FolderSourceConfig } from '../../../common/sources/source-types'
import { installOnce } from '../../store/install-once'

/** Where sources are kept. A workspace is named by its id, its business code or its root folder. */
export interface SourceApplicationPort {
  getWorkspaceId(workspace: string): string
  /** The source's own folder in the content area, which may not exist yet. */
  getSourcePath(workspace: string, slug: string): string
  loadConfig(workspace: string, slug: string): FolderSourceConfig | null
  /** The oldest comes first. */
  listConfigs(workspace: string): FolderSourceConfig[]
  /** Takes configurations without secrets only. */
  saveConfig(workspace: string, config: FolderSourceConfig): void
  loadGuide(workspace: string, slug: string): string | null
  saveGuide(workspace: string, slug: string, text: string): void
  /** Answers whether there was such a source. */
  delete(workspace: string, slug: string): boolean
  exists(workspace: string, slug: string): boolean
}

const port = installOnce<SourceApplicationPort>('Source application gateway is not configured')

export const configureSourceApplicationPort = port.install
export const getSourceApplicationPort = port.reach
