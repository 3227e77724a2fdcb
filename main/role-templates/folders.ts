import type { Dirent } from 'node:fs'
import { copyFile, lstat, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { isProcessRunning } from '../apps/executor/kill-process'
import { chineseOrder } from '../digital-humans/skill-assets'
import { log } from '../logging/product-log'
import { assertSafeRelativePath } from './naming'

export interface ListedFile {
  sourcePath: string
  /** Below the listed folder, with forward slashes. */
  relativePath: string
}

/** Every plain file at any depth. Links are neither followed nor listed, and a missing folder holds nothing. */
export async function toRelativeFileList(folder: string): Promise<ListedFile[]> {
  const files: ListedFile[] = []
  for await (const { entry, sourcePath, relativePath } of walkFolder(folder)) {
    if (entry.isFile()) files.push({ sourcePath, relativePath: assertSafeRelativePath(relativePath) })
  }
  return files.sort(byRelativePath)
}

export const byRelativePath = (a: ListedFile, b: ListedFile): number =>
  chineseOrder.compare(a.relativePath, b.relativePath)

/** All that lies below the folder, found only as far as somebody asks. */
export async function* walkFolder(folder: string): AsyncGenerator<ListedFile & { entry: Dirent }> {
  const open = ['']
  for (let inner = open.pop(); inner !== undefined; inner = open.pop()) {
    for (const entry of await listFolder(join(folder, inner))) {
      const relativePath = inner + entry.name
      if (entry.isDirectory()) open.push(`${relativePath}/`)
      yield { entry, relativePath, sourcePath: join(folder, relativePath) }
    }
  }
}

export async function listFolder(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}

export async function copyWithFolders(sourcePath: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true })
  await copyFile(sourcePath, target)
}

/** A new folder that only this user can enter. As in other places, its name tells which process works in it. */
export const makeTemporaryFolder = (prefix: string): Promise<string> =>
  mkdtemp(join(tmpdir(), `${prefix}korvane${process.pid}-`))

const OWNER_IN_NAME = /-korvane(\d+)-[A-Za-z0-9]{6}$/

/** What a killed program has left may hold a partner's knowledge. One that runs beside this keeps its own. Never fails. */
export async function removeAbandonedTemporaryFolders(): Promise<void> {
  const warn = (error: unknown) => log.warn('[role-templates] failed to remove abandoned temporary folders:', error)
  for (const entry of (await listFolder(tmpdir()).catch(warn)) ?? []) {
    const owner = OWNER_IN_NAME.exec(entry.name)?.[1]
    if (!owner || !entry.isDirectory() || isProcessRunning(Number(owner))) continue
    await removeOwnFolder(join(tmpdir(), entry.name)).catch(warn)
  }
}

/**
 * Another user could turn a part of his folder into a link while it is being removed. And one that others may enter was
 * not made here, whatever its name.
 */
async function removeOwnFolder(folder: string): Promise<void> {
  const { uid, mode } = await lstat(folder)
  if (!process.getuid || (uid === process.getuid() && (mode & 0o777) === 0o700)) await removeFolder(folder)
}

export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 })

/** The folder is gone when the work has ended. */
export async function inTemporaryFolder<T>(prefix: string, work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await makeTemporaryFolder(prefix)
  try {
    return await work(folder)
  } finally {
    await removeFolder(folder)
  }
}
