import { closeSync, constants, openSync, readSync } from 'node:fs'
import { getUserCredentialPlaces } from './closed-places'
import type { SessionFolders } from './fence-types'
import {
  getCanonicalFencePaths,
  getInjectedRoots,
  isComparableWithin,
  isExistingFolder,
  isPathWithinCanonicalFence,
  isPathWithinFence,
  normalizePathForFence,
  resolveRealFencePath,
  toWorkspaceFenceRelativePath,
  uniqueRootPaths,
} from './paths'

const CREDENTIAL_FILES = [
  /^\.env(?:\..*)?$/is,
  /^(?:tokens?|secrets?|credentials?|o?auth)(?:\..*)?$/is,
  /\.(?:token|secret|credentials?|key|pem|p12|pfx)$/i,
  /clientsecret|client[-_]secret|channel[-_]secret|(?:access|refresh)[-_]token/i,
]
const CREDENTIAL_FOLDER = /^(?:secrets?|credentials?|tokens?)$/i

/** Whether the components of a path look like one that leads to keys or passwords. */
export function isCredentialLikePath(components: readonly string[]): boolean {
  const fileName = components.at(-1) ?? ''
  return (
    CREDENTIAL_FILES.some(pattern => pattern.test(fileName)) || components.some(name => CREDENTIAL_FOLDER.test(name))
  )
}

function namesUserCredentials(path: string): boolean {
  const components = path.split('/')
  return components.some(name => name.toLowerCase() === '.ssh') || isCredentialLikePath(components)
}

const normalizeRelative = (relativePath: string): string =>
  relativePath.replaceAll('\\', '/').replace(/^\/+/, '').toLowerCase()

/** The folder in which the application keeps a workspace's settings. */
export const isApplicationWorkspaceControlPath = (relativePath: string): boolean =>
  /^\.ai(?:\/|$)/.test(normalizeRelative(relativePath))

/** It shows the values of a process's private variables. */
const PROCESS_ENVIRONMENT = /^\/proc\/[^/]+\/(?:task\/[^/]+\/)?environ$/

/**
 * Whether a path belongs to the application or, where these count, looks like the user's credentials. The names above
 * the workspace say nothing about the files in it.
 */
export function isSensitiveAbsolutePath(path: string, includeUserCredentials = true, workspaceRoot?: string): boolean {
  const targets = getCanonicalFencePaths(path)
  if (targets.some(target => PROCESS_ENVIRONMENT.test(normalizePathForFence(target)))) return true
  const roots = getInjectedRoots().flatMap(getCanonicalFencePaths)
  if (roots.some(root => targets.some(target => isPathWithinFence(root, target)))) return true
  if (!includeUserCredentials) return false
  if (targets.some(userCredentialPlaceTest())) return true
  return targets.some(target => {
    const [relativePath] = workspaceRoot ? getWorkspaceViews(workspaceRoot, target) : []
    const named = relativePath ?? normalizePathForFence(target)
    if (!namesUserCredentials(named)) return false
    return !/\.key$/i.test(named) || namesUserCredentials(named.slice(0, -'.key'.length)) || !isPresentation(target)
  })
}

/** Keynote gives its documents the ending of key files. They are ZIP archives, which no key file is. */
function isPresentation(path: string): boolean {
  const start = Buffer.alloc(4)
  let file: number | undefined
  try {
    // Else this would wait for somebody who writes into a named pipe.
    file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
    readSync(file, start, 0, start.length, 0)
  } catch {
    return false
  } finally {
    if (file !== undefined) closeSync(file)
  }
  return start.equals(Buffer.from('PK\x03\x04'))
}

/** A test for whether a path lies in one of the home folder's places for credentials. */
export function userCredentialPlaceTest(): (path: string) => boolean {
  const places = getUserCredentialPlaces().flatMap(getCanonicalFencePaths).map(normalizePathForFence)
  return path => {
    const comparable = normalizePathForFence(path)
    return places.some(place => isComparableWithin(place, comparable))
  }
}

/** A target's paths inside the workspace, as written and behind all links. */
export function getWorkspaceViews(workspaceRoot: string, target: string): string[] {
  const targets = getCanonicalFencePaths(target)
  return getCanonicalFencePaths(workspaceRoot).flatMap(root =>
    targets.flatMap(path => toWorkspaceFenceRelativePath(root, path) ?? []),
  )
}

/** A source's guide is the one file below ".ai" that the agent may read. */
export const isAllowedInternalReadPath = (toolName: string, relativePath: string): boolean =>
  toolName === 'Read' && /^\.ai\/sources\/[^/]+\/guide\.md$/.test(normalizeRelative(relativePath))

/** Whether the user gave the target, or a folder around it, to the current turn. */
export function isAuthorizedInputTarget(input: string, target: string): boolean {
  const realInput = resolveRealFencePath(input) ?? input
  const realTarget = resolveRealFencePath(target) ?? target
  if (!isPathWithinFence(realInput, realTarget)) return false
  return normalizePathForFence(realInput) === normalizePathForFence(realTarget) || isExistingFolder(realInput)
}

export const isAuthorizedInputWriteTarget = (target: string, inputs: readonly string[] = []): boolean =>
  inputs.some(input => isAuthorizedInputTarget(input, target))

type WorkingFolders = Pick<SessionFolders, 'plansFolderPath' | 'dataFolderPath' | 'outputsFolderPath'>

/** Whether a path is the session's own although it lies inside the application's folders. */
export const isAllowedInternalSessionToolPath = (
  target: string,
  folders: WorkingFolders,
  inputs: readonly string[] = [],
): boolean =>
  isAuthorizedInputWriteTarget(target, inputs) ||
  getSessionToolFolders(folders).some(folder => isPathWithinCanonicalFence(folder, target))

/** The session's working folders, unless they lie where no session has its files. */
export function getSessionToolFolders(folders: WorkingFolders): string[] {
  const { KORVANE_RUNTIME_HOME, KORVANE_SECURITY_HOME, KORVANE_SDK_HOME } = process.env
  const isWithin = (root: string | undefined, folder: string) =>
    root !== undefined && root.trim() !== '' && isPathWithinCanonicalFence(root.trim(), folder)
  return uniqueRootPaths([folders.plansFolderPath, folders.dataFolderPath, folders.outputsFolderPath]).filter(
    folder => {
      if (isWithin(KORVANE_SECURITY_HOME, folder) || isWithin(KORVANE_SDK_HOME, folder)) return false
      return isWithin(KORVANE_RUNTIME_HOME, folder) || !isSensitiveAbsolutePath(folder)
    },
  )
}

/** A test for real paths: whether one lies inside a folder of the application, or around one where that counts too. */
export function injectedRootOverlap({ onlyInside = false } = {}): (realPath: string) => boolean {
  const roots = getInjectedRoots().map(root => normalizePathForFence(resolveRealFencePath(root) ?? root))
  return realPath => {
    const path = normalizePathForFence(realPath)
    return (
      PROCESS_ENVIRONMENT.test(path) ||
      roots.some(root => isComparableWithin(root, path) || (!onlyInside && isComparableWithin(path, root)))
    )
  }
}

export const pathOverlapsInjectedRoot = (path: string): boolean =>
  injectedRootOverlap()(resolveRealFencePath(path) ?? path)

/** Whether a folder of the application lies somewhere below a path. */
export const isAroundInjectedRoot = (path: string): boolean =>
  pathOverlapsInjectedRoot(path) && !isSensitiveAbsolutePath(path, false)

/** Whether a text that can't be resolved names such a path. */
export function textDirectlyReferencesSensitivePath(text: string, includeUserCredentials = true): boolean {
  const plain = text.replaceAll('\\', '/').toLowerCase()
  if (includeUserCredentials && namesUserCredentials(plain)) return true
  return getInjectedRoots().some(root => plain.includes(normalizePathForFence(root).toLowerCase()))
}
