/*
 * Decides by ending what type of material a file is, cleans file names and turns a chosen path
 * into the files to import. One table of endings settles the type for all of this. A folder yields
 * only files whose type the table knows, while a file chosen by itself is taken whatever its
 * ending.
 */
import { readdir, stat } from 'node:fs/promises'
import { basename, extname, join, relative, resolve } from 'node:path'
import { cutText } from '../../../common/cut-text'
import { endingsOf, typeAmong } from '../../../common/file-kinds'
import type { MaterialType } from '../../../common/partners/material'

const LONGEST_NAME = 140

/** Without their dots. */
export const TYPE_EXTENSIONS: readonly [MaterialType, string[]][] = [
  ['image', endingsOf(({ family }) => family === 'image', 'svg bmp tiff tif ico icns heic heif psd')],
  ['video', endingsOf(({ family }) => family === 'video', 'wmv flv')],
  ['audio', endingsOf(({ family }) => family === 'audio', 'wma')],
  [
    'document',
    endingsOf(
      ({ reading }) => reading !== undefined,
      'odt odp ods rtf tsv markdown text log conf ini env htm xml yaml yml toml css',
    ),
  ],
]

export const extensionOf = (path: string): string => extname(path).toLowerCase()

/**
 * The dot is cut off because the table has none. The first type that lists the ending wins, so the
 * table's order matters.
 */
export const inferWorkspaceMaterialType = (path: string): MaterialType =>
  TYPE_EXTENSIONS.find(([, extensions]) => extensions.includes(extensionOf(path).slice(1)))?.[0] ?? 'unknown'

export const inferMimeType = typeAmong('jpg jpeg png webp mp4 mp3 pdf md txt json csv')

/** A long name keeps its extension: by that the partner's tools know the format. */
export function materialFileName(path: string): string {
  // Each run of forbidden characters becomes one underscore, then dots and blanks go from both
  // ends: "a<>b.svg" gives "a_b.svg" and ".env" gives "env". If nothing is left, the name is
  // "material".
  const name = basename(path)
    .replace(/[<>:"/\\|?*]+/g, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '')
  if (name.length <= LONGEST_NAME) return name || 'material'
  const extension = inferWorkspaceMaterialType(name) === 'unknown' ? '' : extname(name)
  // With ".svg" the stem is cut to 136, so that stem and ending fit into 140. An unknown ending is
  // cut like the rest of the name.
  return cutText(name, LONGEST_NAME - extension.length) + extension
}

export interface MaterialFile {
  path: string
  /** Below the chosen folder; nothing for a file that was chosen itself. */
  relativePath?: string
}

/** A chosen file itself, or the files of known types in a chosen folder. Links inside it are not followed. */
export async function expandMaterialPath(chosenPath: string): Promise<MaterialFile[]> {
  const root = resolve(chosenPath)
  const stats = await stat(root).catch(() => undefined)
  if (!stats) throw new Error('素材文件不存在')
  if (stats.isFile()) return [{ path: root }]
  if (!stats.isDirectory()) throw new Error('素材只能添加本地文件或文件夹')
  const files: MaterialFile[] = []
  async function visit(folder: string): Promise<void> {
    // The entries describe a link itself and not its target, so a link is neither folder nor file
    // here.
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name)
      if (entry.isDirectory()) await visit(path)
      else if (entry.isFile() && inferWorkspaceMaterialType(path) !== 'unknown') {
        files.push({ path, relativePath: relative(root, path) })
      }
    }
  }
  await visit(root)
  // Thrown so that an import can name the folder as failed instead of passing over it.
  if (files.length === 0) throw new Error('文件夹内没有可识别素材')
  return files
}
