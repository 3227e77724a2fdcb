import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { AiSessionModule } from './ai-session-modules'

/** The pictures that a workspace may have, of which it has one at a time. */
const IMAGE_TYPES: Readonly<Record<string, string>> = {
  'icon.png': 'image/png',
  'icon.jpg': 'image/jpeg',
  'icon.jpeg': 'image/jpeg',
  'icon.webp': 'image/webp',
  'icon.gif': 'image/gif',
  'icon.svg': 'image/svg+xml',
}

/** The picture by which the user knows a workspace. */
export class WorkspaceImage implements AiSessionModule<'image'> {
  constructor(
    private readonly workspaces: Pick<AiSessionModule<'workspaces'>, 'getWorkspaceOrThrow'>,
    private readonly files: Pick<FileAssetService, 'findByPath' | 'read' | 'write' | 'delete'>,
  ) {}

  readWorkspaceImage(workspace: string, relativePath: string): string | null {
    const fileName = workspaceImageFileName(relativePath)
    const image = this.files.findByPath('content', this.pathOf(workspace, fileName))
    if (image?.status !== 'available') return null
    return `data:${IMAGE_TYPES[fileName]};base64,${Buffer.from(this.files.read(image.id)).toString('base64')}`
  }

  writeWorkspaceImage(workspace: string, relativePath: string, base64: string, mimeType: string): void {
    if (!mimeType.startsWith('image/')) throw new Error(`Unsupported workspace image mime type: ${mimeType}`)
    const fileName = workspaceImageFileName(relativePath)
    const path = this.pathOf(workspace, fileName)
    const data = Buffer.from(base64, 'base64')
    this.files.write({ storageArea: 'content', relativePath: path, mimeType, data, replace: true })
    for (const otherName of Object.keys(IMAGE_TYPES)) {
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
  if (!Object.hasOwn(IMAGE_TYPES, name)) throw new Error(`Unsupported workspace image path: ${path}`)
  return name
}
