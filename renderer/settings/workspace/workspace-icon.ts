import { getAiApi } from '../../shell/bridge/bridge'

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
  const address = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
  // The type is only the file's ending, and the upload replaces the icon that is there.
  const picture = new Image()
  picture.src = address
  await picture.decode().catch(() => {
    throw new Error('无法读取这张图片，文件可能已损坏')
  })
  const base64 = address.slice(address.indexOf(',') + 1)
  await getAiApi().writeWorkspaceImage(workspaceId, `./icon.${extension}`, base64, file.type)
}
