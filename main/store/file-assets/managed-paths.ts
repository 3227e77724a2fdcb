import { chmodSync, existsSync, lstatSync, mkdirSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, sep, win32 } from 'node:path'
import { cutToBytes } from '../../../common/cut-text'
import { MAX_FILE_NAME_BYTES } from '../fit-file-name'
import type { AppStorageLayout } from '../storage-layout'
import { partialPath } from './durable-files'

const AREA_FOLDERS = {
  content: 'contentDir',
  runtime: 'runtimeDir',
  delivery: 'artifactsRootDir',
  sdk: 'sdkDir',
  browser: 'browserDir',
  'execution-envs': 'executionEnvsDir',
  security: 'securityDir',
} as const satisfies Record<string, keyof AppStorageLayout>

export type StorageArea = keyof typeof AREA_FOLDERS

/** A validated place below a storage area's folder. */
export interface ManagedPlace {
  storageArea: StorageArea
  relativePath: string
  root: string
  path: string
}

// Windows opens the device whatever stands after the point: "con.txt" is the console.
const WINDOWS_RESERVED_NAME = /^(con|prn|aux|nul|(com|lpt)[1-9])(\..*)?$/is

export function isStorageArea(value: string): value is StorageArea {
  return Object.hasOwn(AREA_FOLDERS, value)
}

export function storageAreaRoot(layout: AppStorageLayout, area: string): string {
  if (!isStorageArea(area)) throw new Error(`Unsupported file asset storage area: ${area}`)
  return layout[AREA_FOLDERS[area]]
}

export function validateIdentifier(label: 'fileAssetId' | 'sessionId', value: string): string {
  const id = value.trim()
  if (!/^[A-Za-z0-9_-]{1,128}$/.test(id) || WINDOWS_RESERVED_NAME.test(id)) {
    throw new Error(`Invalid ${label}: ${value}`)
  }
  return id
}

export function normalizeRelativePath(value: string): string {
  const path = value.trim().replaceAll('\\', '/')
  if (path === '' || path.includes('\0') || isAbsolute(path) || win32.isAbsolute(path)) {
    throw new Error(`Invalid managed relative path: ${value}`)
  }
  for (const segment of path.split('/')) {
    // Windows drops points and spaces at the end of a name, so two names would mean one file.
    if (segment === '' || /[. ]$/.test(segment) || WINDOWS_RESERVED_NAME.test(segment)) {
      throw new Error(`Invalid managed path segment: ${segment}`)
    }
  }
  return path
}

/** People's folders may have names, such as "Ltd.", that not every disk takes. */
export function canBeManaged(relativePath: string): boolean {
  try {
    return normalizeRelativePath(relativePath) === relativePath
  } catch {
    return false
  }
}

/** Names the place of a managed file; touches no disk. */
export function resolveManagedPath(layout: AppStorageLayout, storageArea: string, relativePath: string): ManagedPlace {
  const root = storageAreaRoot(layout, storageArea)
  const normalized = normalizeRelativePath(relativePath)
  const path = join(root, ...normalized.split('/'))
  const below = relative(root, path)
  if (below === '') throw new Error('Managed file path must identify a file below its storage root')
  if (leavesFolder(below)) throw new Error(`Managed file path escapes storage root: ${relativePath}`)
  return { storageArea: storageArea as StorageArea, relativePath: normalized, root, path }
}

/** The complete file waits here, beside its target, until it is renamed into place. */
export function pendingPath(place: ManagedPlace, assetId: string): string {
  const name = cutToBytes(
    basename(place.path),
    MAX_FILE_NAME_BYTES - Buffer.byteLength(partialPath(`..${assetId}.tmp`)),
  )
  return join(dirname(place.path), `.${name}.${assetId}.tmp`)
}

/** Secrets are for the owner's eyes only; other areas follow the user's own settings. */
export function fileMode(area: StorageArea): number | undefined {
  return area === 'security' ? 0o600 : undefined
}

/**
 * Creates the folders on the way to a managed file, one by one: creating them all at once would follow
 * a symbolic link and make folders outside the storage area before anybody notices.
 */
export function ensureSafeParent({ storageArea, root, path }: ManagedPlace): void {
  const mode = storageArea === 'security' ? 0o700 : undefined
  mkdirSync(root, { recursive: true, mode })
  if (mode !== undefined) chmodSync(root, mode)
  const parent = dirname(path)
  let folder = root
  for (const segment of relative(root, parent).split(sep).filter(Boolean)) {
    folder = join(folder, segment)
    const found = lstatSync(folder, { throwIfNoEntry: false })
    if (found?.isSymbolicLink()) throw new Error(`Managed file parent cannot be a symbolic link: ${folder}`)
    if (!found?.isDirectory()) mkdirSync(folder, { mode })
  }
  if (leavesFolder(relative(realpathSync(root), realpathSync(parent)))) {
    throw new Error(`Managed file parent escapes storage root: ${parent}`)
  }
}

export function ensureSafeExistingPath({ root, path }: ManagedPlace): void {
  if (lstatSync(path).isSymbolicLink()) throw new Error(`Managed file cannot be a symbolic link: ${path}`)
  const below = relative(realpathSync(root), realpathSync(path))
  if (below === '' || leavesFolder(below)) throw new Error(`Managed file escapes storage root: ${path}`)
}

/** Whether a managed file lies in place and may be trusted to be inside its storage area. */
export function isSafelyInPlace(place: ManagedPlace): boolean {
  if (!existsSync(place.path)) return false
  try {
    ensureSafeExistingPath(place)
    return true
  } catch {
    return false
  }
}

// Between two Windows drives the relative path is absolute.
const leavesFolder = (path: string) => path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path)
