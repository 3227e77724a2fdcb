import { getAiApi } from '../../shell/bridge/bridge'
import { readPicture } from '../../shell/read-picture'

const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'image/gif': 'gif',
}

export const ICON_TYPES = Object.keys(EXTENSIONS).join(',')

/** As a data address. */
export async function readIcon(workspaceId: string): Promise<string | null> {
  const reads = ['png', 'jpg', 'jpeg', 'svg', 'webp', 'gif'].map(extension =>
    getAiApi()
      .readWorkspaceImage(workspaceId, `./icon.${extension}`)
      .catch(() => null),
  )
  return (await Promise.all(reads)).find(Boolean) ?? null
}

export async function writeIcon(workspaceId: string, file: File): Promise<void> {
  const extension = EXTENSIONS[file.type]
  if (!extension) throw new Error('请选择 PNG、JPG、SVG、WebP 或 GIF 图片')
  const address = await readPicture(file)
  const base64 = address.slice(address.indexOf(',') + 1)
  await getAiApi().writeWorkspaceImage(workspaceId, `./icon.${extension}`, base64, file.type)
}
