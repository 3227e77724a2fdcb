/*
 * Reads and writes the workspace's icon, an image named `icon` with one of the allowed endings.
 * Reading tries all endings, while writing derives the ending from the type of the chosen file.
 */
import { fileKindOf } from '../../../common/file-kinds'
import { WORKSPACE_ICON_ENDINGS } from '../../../common/partners/workspace-icon'
import { getAiApi } from '../../shell/bridge/bridge'
import { readPicture } from '../../shell/read-picture'

/**
 * Undefined for a type that none of the endings stands for, which `writeIcon` turns into an error.
 */
const endingOf = (type: string) => WORKSPACE_ICON_ENDINGS.find(ending => fileKindOf(`icon.${ending}`)?.type === type)

export const ICON_TYPES = WORKSPACE_ICON_ENDINGS.map(ending => `.${ending}`).join(',')

/** As a data address. */
export async function readIcon(workspaceId: string): Promise<string | null> {
  const reads = WORKSPACE_ICON_ENDINGS.map(ending =>
    getAiApi()
      .readWorkspaceImage(workspaceId, `./icon.${ending}`)
      .catch(() => null),
  )
  // The order of the endings decides, not which read ends first; failed reads count as null.
  return (await Promise.all(reads)).find(Boolean) ?? null
}

export async function writeIcon(workspaceId: string, file: File): Promise<void> {
  const ending = endingOf(file.type)
  if (!ending) throw new Error('请选择 PNG、JPG、SVG、WebP 或 GIF 图片')
  const address = await readPicture(file)
  // The bridge takes bare base64: "data:image/png;base64,AAAA" becomes "AAAA".
  const base64 = address.slice(address.indexOf(',') + 1)
  await getAiApi().writeWorkspaceImage(workspaceId, `./icon.${ending}`, base64, file.type)
}
