import { fileKindOf } from '../../../common/file-kinds'
import { WORKSPACE_ICON_ENDINGS } from '../../../common/partners/workspace-icon'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { AgentWorkspaces } from './agent-workspaces'

const IMAGE_NAMES = WORKSPACE_ICON_ENDINGS.map(ending => `icon.${ending}`)

/** The picture by which the user knows a workspace. */
export class WorkspaceImage {
  constructor(
    private readonly workspaces: Pick<AgentWorkspaces, 'getWorkspaceOrThrow'>,
    private readonly files: Pick<FileAssetService, 'findByPath' | 'read' | 'write' | 'delete'>,
  ) {}

  /** A data address, or null when there is none. */
  readWorkspaceImage(workspace: string, relativePath: string): string | null {
    const fileName = workspaceImageFileName(relativePath)
    const image = this.files.findByPath('content', this.pathOf(workspace, fileName))
    if (image?.status !== 'available') return null
    return `data:${fileKindOf(fileName)?.type};base64,${Buffer.from(this.files.read(image.id)).toString('base64')}`
  }

  /** Takes the place of every earlier picture, of whatever type. */
  writeWorkspaceImage(workspace: string, relativePath: string, base64: string, mimeType: string): void {
    if (!mimeType.startsWith('image/')) throw new Error(`Unsupported workspace image mime type: ${mimeType}`)
    const fileName = workspaceImageFileName(relativePath)
    const path = this.pathOf(workspace, fileName)
    const data = Buffer.from(base64, 'base64')
    this.files.write({ storageArea: 'content', relativePath: path, mimeType, data, replace: true })
    for (const otherName of IMAGE_NAMES) {
      const other = otherName !== fileName && this.files.findByPath('content', this.pathOf(workspace, otherName))
      if (other && other.status === 'available') this.files.delete(other.id)
    }
  }

  private pathOf(workspace: string, fileName: string): string {
    return `workspaces/${this.workspaces.getWorkspaceOrThrow(workspace).id}/images/${fileName}`
  }
}

function workspaceImageFileName(path: string): string {
  const name = path.trim().replaceAll('\\', '/').replace(/^\.\//, '').toLowerCase()
  if (!IMAGE_NAMES.includes(name)) throw new Error(`Unsupported workspace image path: ${path}`)
  return name
}
