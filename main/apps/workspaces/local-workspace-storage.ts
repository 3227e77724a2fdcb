import { randomInt } from 'node:crypto'
import { cp, mkdir, readdir, realpath, rename, rm, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { log } from '../../logging/product-log'
import { isPathWithinDirectoryForCreation, isRealPathWithinDirectory } from '../../store/path-containment'

const PARTNER_FOLDER = /^workspace_(\d+)/
const SUFFIX_CHARACTERS = '0123456789abcdefghijklmnopqrstuvwxyz'

/** Makes the folder of a new partner below the root and tells its name. */
export async function createWorkspaceFolder(rootPath: string): Promise<string> {
  await mkdir(rootPath, { recursive: true })
  const entries = await readdir(rootPath, { withFileTypes: true })
  const numbers = entries.map(entry => Number((entry.isDirectory() && PARTNER_FOLDER.exec(entry.name)?.[1]) || 0))
  const number = String(Math.max(0, ...numbers) + 1).padStart(3, '0')
  const suffix = Array.from({ length: 6 }, () => SUFFIX_CHARACTERS[randomInt(SUFFIX_CHARACTERS.length)]).join('')
  const folderName = `workspace_${number}_${suffix}`
  await mkdir(join(rootPath, folderName))
  return folderName
}

/** Says whether there was a folder to delete. */
export async function deleteDirectory(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => undefined)
  if (!stats) return false
  if (!stats.isDirectory()) throw new Error('目标路径不是目录，无法删除')
  await rm(path, { recursive: true })
  return true
}

/**
 * Whether a folder is or contains the user's home, the program's own data or a whole disk. Any folder can be chosen as
 * workspace root; what else lies in such a one is not ours to delete or move.
 */
export async function holdsMoreThanWorkspaces(path: string): Promise<boolean> {
  const { app } = desktopShell()
  const [folder, ...others] = await Promise.all([path, app.path('home'), app.path('userData')].map(realPath))
  return (
    folder === undefined || dirname(folder) === folder || others.some(other => isRealPathWithinDirectory(other, folder))
  )
}

/** Moves all entries or none, and tells how many. */
export async function migrateWorkspaceRootContents(oldRoot: string, newRoot: string): Promise<number> {
  const [from, to] = [resolve(oldRoot), resolve(newRoot)]
  if (from === to) return 0
  if (isPathWithinDirectoryForCreation(to, from)) throw new Error('新根目录不能位于旧根目录内部')
  await mkdir(to, { recursive: true })
  const entries = await namesIn(from)
  const names = (await holdsMoreThanWorkspaces(from)) ? entries.filter(name => PARTNER_FOLDER.test(name)) : entries
  const taken = new Set(await namesIn(to))
  const clash = names.find(name => taken.has(name))
  if (clash !== undefined) throw new Error(`目标目录已存在同名项目：${clash}`)

  const moved: string[] = []
  try {
    for (const name of names) {
      await move(join(from, name), join(to, name))
      moved.push(name)
    }
  } catch (error) {
    for (const name of moved.reverse()) await move(join(to, name), join(from, name))
    throw error
  }
  return names.length
}

/** Deletes every entry and tells how many there were. */
export async function clearWorkspaceRootContents(rootPath: string): Promise<number> {
  if (await holdsMoreThanWorkspaces(rootPath)) throw new Error('不允许直接清理磁盘根目录')
  await mkdir(rootPath, { recursive: true })
  const names = await namesIn(rootPath)
  for (const name of names) await rm(join(rootPath, name), { recursive: true })
  return names.length
}

async function move(source: string, target: string): Promise<void> {
  try {
    await rename(source, target)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await copyAndRemove(source, target)
  }
}

/** The way to another disk. The source goes only once the copy is complete. */
async function copyAndRemove(source: string, target: string): Promise<void> {
  try {
    await cp(source, target, {
      recursive: true,
      preserveTimestamps: true,
      force: false,
      errorOnExist: true,
      verbatimSymlinks: true,
    })
  } catch (error) {
    await rm(target, { recursive: true, force: true })
    throw error
  }
  await rm(source, { recursive: true }).catch(error => log.warn('[workspace-root] old copy left behind:', error))
}

const namesIn = async (folder: string): Promise<string[]> => {
  try {
    return await readdir(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}

const realPath = (path: string): Promise<string> => realpath(path).catch(() => resolve(path))
