/*
 * Turns the permission modes, the sandbox state and the folders of a turn into one record of where
 * the agent may write at once, where it needs approval and what happens elsewhere.
 * resolveEffectiveCapabilities cleans the session folders and patterns of duplicates, and
 * resolveWriteRoots sorts the folders into the two lists by mode. No state is kept between calls.
 */
import { isAbsolute, relative, resolve } from 'node:path'
import {
  type FilePermissionMode,
  type PermissionMode,
  type PermissionModeDisplay,
  toCanonicalPermissionMode,
} from '../../../common/config/permission-modes'
import type { BashSandboxStatus } from '../../../common/config/permissions'
import { uniqueStrings } from '../../../common/unique-strings'

type SandboxState = Pick<BashSandboxStatus, 'status' | 'backend' | 'platform'>

export interface EffectiveCapabilitiesInput {
  permissionMode: PermissionMode
  filePermissionMode: FilePermissionMode
  sandbox: SandboxState
  /** What the user has opened to the agent. */
  candidateWriteRoots: readonly string[]
  /** What is writable inside the sandbox. */
  sandboxWriteRoots: readonly string[]
  /** What Explore mode may write. */
  allowedWritePatterns: readonly string[]
  sessionFolders: { plans: string; data: string }
  runtimeHome?: string
}

/** What the agent may write in one turn. It informs the model; the checks of each tool call decide. */
export interface EffectiveCapabilities {
  mode: PermissionModeDisplay['canonicalName']
  filePermissionMode: FilePermissionMode
  sandbox: SandboxState
  filesystem: {
    automaticWriteRoots: string[]
    approvalWriteRoots: string[]
    allowedWritePatterns: string[]
    /** What happens to writes outside these roots. */
    outsideScope: 'blocked' | 'approval' | 'automatic-host-access'
  }
  /**
   * Left out when the input has none or an empty one.
   */
  runtimeHome?: string
}

export function resolveEffectiveCapabilities(input: EffectiveCapabilitiesInput): EffectiveCapabilities {
  const { permissionMode, filePermissionMode, sandbox, sessionFolders, runtimeHome } = input
  return {
    mode: toCanonicalPermissionMode(permissionMode),
    filePermissionMode,
    sandbox,
    filesystem: {
      ...resolveWriteRoots(input, uniquePaths([sessionFolders.data, sessionFolders.plans])),
      allowedWritePatterns: uniqueStrings(input.allowedWritePatterns.filter(pattern => pattern !== '')),
    },
    ...(runtimeHome && { runtimeHome }),
  }
}

/**
 * The order of the cases matters: 'safe' wins over any file mode, and full access is settled
 * before the sandbox is looked at.
 */
function resolveWriteRoots(
  { permissionMode, filePermissionMode, sandbox, candidateWriteRoots, sandboxWriteRoots }: EffectiveCapabilitiesInput,
  sessionRoots: string[],
): Omit<EffectiveCapabilities['filesystem'], 'allowedWritePatterns'> {
  if (permissionMode === 'safe') {
    return { automaticWriteRoots: sessionRoots, approvalWriteRoots: [], outsideScope: 'blocked' }
  }
  const allRoots = uniquePaths([...sessionRoots, ...candidateWriteRoots])
  if (permissionMode === 'allow-all' && filePermissionMode === 'full-access') {
    return { automaticWriteRoots: allRoots, approvalWriteRoots: [], outsideScope: 'automatic-host-access' }
  }
  if (permissionMode === 'allow-all' && sandbox.status === 'enforced') {
    // A root outside the sandbox lands in neither list: with the sandbox roots /ws and /run,
    // /elsewhere is dropped and falls under outsideScope 'approval'.
    const confined = allRoots.filter(root => sandboxWriteRoots.some(sandboxRoot => isInside(sandboxRoot, root)))
    return { automaticWriteRoots: confined, approvalWriteRoots: [], outsideScope: 'approval' }
  }
  return { automaticWriteRoots: [], approvalWriteRoots: allRoots, outsideScope: 'approval' }
}

/**
 * Serves comparison only and is not shown: "C:\Work\" and "c:/work" both give "c:/work".
 */
const pathKey = (path: string): string => path.trim().replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()

/** Each path as it was first written. */
function uniquePaths(paths: readonly string[]): string[] {
  // A Map keeps the order of insertion, so the session folders stay ahead of the candidates.
  const byKey = new Map<string, string>()
  for (const path of paths.map(value => value.trim())) {
    if (path !== '' && !byKey.has(pathKey(path))) byKey.set(pathKey(path), path)
  }
  return [...byKey.values()]
}

function isInside(root: string, target: string): boolean {
  // Relative paths are not resolved, which would tie them to the folder of the process; they count
  // only when their keys are equal.
  if (!isAbsolute(root) || !isAbsolute(target)) return pathKey(root) === pathKey(target)
  const path = relative(resolve(root), resolve(target))
  // The relative path is empty for the same folder, "../x" for one outside and absolute for
  // another Windows drive. The separator in the pattern keeps a folder named "..cache" inside.
  return !(path === '..' || /^\.\.[/\\]/.test(path) || isAbsolute(path))
}
