/*
 * Judges the paths that a file tool's call names and returns the first refusal, or undefined when
 * the call may go on. Each path is first resolved against the workspace and the folder in which
 * the tool runs, then passes through a fixed series of checks. The order decides which reason is
 * given, and later checks rely on what earlier ones have already stopped.
 */
import type { ToolInput } from '../checks/check-types'
import { FILE_PATH_TOOLS, FILE_WRITE_TOOLS_FOR_FENCE, getToolTargetPaths } from '../modes/tool-names'
import type { FenceContext, FenceViolation } from './fence-types'
import {
  hasFullFileAccess,
  resolveWorkspaceFencePath,
  toWorkspaceFenceRelativePath,
  withRealPathsRemembered,
} from './paths'
import {
  getWorkspaceViews,
  isAllowedInternalReadPath,
  isAllowedInternalSessionToolPath,
  isApplicationWorkspaceControlPath,
  isAuthorizedInputWriteTarget,
  isSensitiveAbsolutePath,
} from './sensitive-paths'
import {
  formatSensitiveFenceMessage,
  formatWorkspaceFenceOutsideRootMessage,
  getManagedWorkspaceWriteViolation,
} from './texts'

const SKILL_PACKAGE_READ_TOOLS: ReadonlySet<string> = new Set(['Read', 'Glob', 'Grep'])

/**
 * Keeps the file tools out of the application's own folders and, with default file access, away from credentials. It
 * does not confine them to the workspace.
 */
export function getWorkspaceFileToolFenceViolation(
  toolName: string,
  input: ToolInput,
  context: FenceContext,
): FenceViolation | undefined {
  if (!FILE_PATH_TOOLS.has(toolName)) return undefined
  const { workspaceRootPath, toolCwd, workingDirectory } = context
  // This stands before the loop, so a call without a path is refused as well.
  if (!workspaceRootPath.trim()) return { message: `${toolName} blocked: workspace root is not configured.` }
  return withRealPathsRemembered(() => {
    for (const path of getToolTargetPaths(input)) {
      const resolution = resolveWorkspaceFencePath(path, workspaceRootPath, toolCwd ?? workingDirectory)
      // A path that can't be resolved, such as "$PROJECT/x.md", is refused and not skipped, with
      // full access too.
      if (!resolution.ok) {
        return { message: formatWorkspaceFenceOutsideRootMessage(toolName, resolution.message, workspaceRootPath) }
      }
      const violation = judgeTarget(toolName, resolution.path, context)
      if (violation) return violation
    }
    return undefined
  })
}

function judgeTarget(toolName: string, target: string, context: FenceContext): FenceViolation | undefined {
  const { workspaceRootPath, filePermissionMode, authorizedInputPaths } = context
  const refuse = (detail: string) => ({ message: formatSensitiveFenceMessage(toolName, detail) })
  const writes = FILE_WRITE_TOOLS_FOR_FENCE.has(toolName)
  const isSkillReadable =
    SKILL_PACKAGE_READ_TOOLS.has(toolName) && (context.isAllowedSkillPackagePath?.(target) ?? false)

  // Writes to the inputs must be stopped here: the exemption for session paths below gets the same
  // inputs but is not told whether the tool writes.
  if (writes && isAuthorizedInputWriteTarget(target, authorizedInputPaths)) {
    return refuse('Current-turn File Resource inputs are read-only.')
  }
  if (context.isBuiltinSkillPath?.(target)) {
    if (writes) return refuse('Built-in Skill packages are read-only and cannot be modified.')
    if (!isSkillReadable) return refuse('Only the currently registered Built-in Skill package can be read.')
  }

  // Full access lifts only the check for credentials. The application's own places are still
  // looked for.
  const countCredentials = !hasFullFileAccess(filePermissionMode)
  // One closed view of the target is enough. Reading .ai/sources/github/guide.md is let through by
  // the exception for reads, while writing it is not.
  const isSensitive =
    isSensitiveAbsolutePath(target, countCredentials, workspaceRootPath) ||
    getWorkspaceViews(workspaceRootPath, target).some(
      view => isApplicationWorkspaceControlPath(view) && !isAllowedInternalReadPath(toolName, view),
    )
  // A registered skill or one of the session's own paths stays open even when its place or name
  // counts as sensitive.
  if (isSensitive && !isSkillReadable && !isAllowedInternalSessionToolPath(target, context, authorizedInputPaths)) {
    const shown = toWorkspaceFenceRelativePath(workspaceRootPath, target) ?? target
    return refuse(`Target path is internal or credential-like and cannot be accessed by the agent: ${shown}`)
  }
  // Some places, such as the managed outputs, may be read but not written, so only writes get this
  // last check.
  return writes ? getManagedWorkspaceWriteViolation(toolName, target, context) : undefined
}
