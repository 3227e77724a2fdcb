import type { PermissionMode } from '../../../common/config/permission-modes'
import { showInOneLine } from '../../../common/shown-text'
import type { ApprovedWrite } from '../../../platform/agent-sdk/types'
import { MAX_PATH_LENGTH } from '../../../platform/real-path'
import { type PermissionsContext, permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import type { ApprovalLookup, PromptDecision, ToolInput } from '../checks/check-types'
import { isApproval } from '../commands/bash-validator'
import { isReadOnlyByRules } from '../commands/rejection'
import { FILE_WRITE_TOOLS_FOR_FENCE, getToolTargetPaths } from '../modes/tool-names'
import { extractBashPathCandidates } from './bash-candidates'
import { expandCandidate, resolveCandidate } from './candidate-paths'
import type { FenceContext, SessionFolders } from './fence-types'
import { findOpenedPlaces, findWrittenPaths, listOpenedFolders, type NamedPath } from './opened-places'
import {
  findContainingRoot,
  getEffectiveWriteRoots,
  hasFullFileAccess,
  resolveRealFencePath,
  resolveWorkspaceFencePath,
  withRealPathsRemembered,
} from './paths'
import { READING_PROGRAMS } from './reading-programs'

export interface DefaultScopeContext extends SessionFolders, Pick<FenceContext, 'filePermissionMode'> {
  /** The session's own mode. */
  permissionMode: PermissionMode
  permissionsContext: PermissionsContext
  permissionManager: Pick<ApprovalLookup, 'isCommandWhitelisted'>
}

/** With default file access, the question that a call must ask because it would write outside the write roots. */
export function shouldPromptForDefaultFileScopeWrite(
  toolName: string,
  input: ToolInput,
  context: DefaultScopeContext,
): PromptDecision | undefined {
  const { permissionMode, filePermissionMode, permissionManager, permissionsContext } = context
  if (hasFullFileAccess(filePermissionMode) || permissionMode === 'safe') return undefined

  if (FILE_WRITE_TOOLS_FOR_FENCE.has(toolName)) {
    const isApproved = (path: string) => permissionManager.isCommandWhitelisted(path, 'path')
    const target = getOutsideTrustedWriteRootTargetForFileTool(toolName, input, context, isApproved)
    if (target === undefined) return undefined
    return {
      promptType: 'file_write',
      description: `${toolName}: ${target}`,
      command: target,
      reason: formatDefaultFileScopePromptReason(target),
      impact: '可能会在当前工作区写入范围之外创建、修改或删除文件。',
    }
  }

  const command = toolName === 'Bash' && typeof input.command === 'string' ? input.command.trim() : ''
  if (command === '') return undefined
  const outside = withRealPathsRemembered(() => [...findOutsideTargets(command, context, permissionsContext)])
  if (outside.length === 0 || permissionManager.isCommandWhitelisted(command, 'command')) return undefined
  // Only the whole command counts: what stands beside an approved one would be opened with it.
  const { readOnlyBashPatterns } = permissionsConfigCache.getMergedConfig(permissionsContext)
  if (readOnlyBashPatterns.some(pattern => isApproval(pattern) && pattern.regex.test(command))) return undefined
  const target = withRealPathsRemembered(() => getOutsideTrustedWriteRootTargetForBash(command, outside))
  const folders = listOpenedFolders(withRealPathsRemembered(() => findOpenedPlaces(command, outside.flatMap(toNamed))))
  const opened =
    folders.length > 0
      ? `为此会向这条命令开放整个文件夹，其中的其他文件也可能被创建、改动或删除：${folders.map(showInOneLine).join('、')}`
      : ''
  return {
    promptType: 'bash',
    description: `Execute outside default write roots: ${command}`,
    command,
    reason: formatDefaultFileScopePromptReason(target),
    impact: `可能会在当前工作区写入范围之外创建、修改、删除、移动或重命名文件。${opened}`,
  }
}

/** The conversation page knows these prompts by the first words and reads the target from the second line. */
const formatDefaultFileScopePromptReason = (target: string): string =>
  `默认文件访问允许只读查看工作区外的普通文件；写入、删除或移动受信任写入目录外的文件需要审批。\n目标：${target}`

const getWriteRoots = (folders: SessionFolders): string[] =>
  getEffectiveWriteRoots(folders.workspaceRootPath, folders.workingDirectory, folders.trustedDirectories, [
    folders.plansFolderPath,
    folders.dataFolderPath,
  ])

/**
 * The file outside the write roots that a tool would write. When a call names several, it is all of them, since the tool
 * decides which one it writes.
 */
export function getOutsideTrustedWriteRootTargetForFileTool(
  toolName: string,
  input: ToolInput,
  folders: SessionFolders,
  isApproved: (path: string) => boolean = () => false,
): string | undefined {
  if (!FILE_WRITE_TOOLS_FOR_FENCE.has(toolName)) return undefined
  const { workspaceRootPath, toolCwd, workingDirectory } = folders
  const roots = getWriteRoots(folders)
  const outside = withRealPathsRemembered(() =>
    getToolTargetPaths(input).flatMap(path => {
      const resolution = resolveWorkspaceFencePath(path, workspaceRootPath, toolCwd ?? workingDirectory)
      if (!resolution.ok) return path
      const isOutside = findContainingRoot(roots, resolution.path) === undefined
      return isOutside ? (resolveRealFencePath(resolution.path) ?? resolution.path) : []
    }),
  )
  const unapproved = new Set(outside.filter(path => !isApproved(path)))
  return unapproved.size > 0 ? [...unapproved].join(', ') : undefined
}

/** A path outside the write roots that a command names; without one when it can't be told from the text. */
interface OutsideTarget {
  text: string
  path?: string
}

const toNamed = ({ text, path }: OutsideTarget): NamedPath[] => (path === undefined ? [] : [{ text, path }])

const LONGEST_LIST = 10

/** The first place, as the system finds it, and all those to which the command's words lead only through links. */
function getOutsideTrustedWriteRootTargetForBash(command: string, targets: readonly OutsideTarget[]): string {
  const named = targets.flatMap(toNamed)
  const places = findWrittenPaths(command, named)
  const behindLinks = places.filter((place, index) => place !== named[index]?.path)
  const first = targets[0]?.path === undefined ? (targets[0]?.text ?? '') : (places[0] ?? '')
  return [...new Set([first, ...behindLinks])].slice(0, LONGEST_LIST).join(', ')
}

/**
 * The places outside the write roots that a command may write once the user has approved it. What can't be known before
 * it runs stays closed.
 */
export function getApprovedWritesOfBash(
  command: string,
  folders: SessionFolders,
  permissionsContext: PermissionsContext,
): ApprovedWrite[] {
  return withRealPathsRemembered(() => {
    const targets = [...findOutsideTargets(command, folders, permissionsContext)]
    return findOpenedPlaces(command, targets.flatMap(toNamed))
  })
}

function* findOutsideTargets(
  command: string,
  folders: SessionFolders,
  permissionsContext: PermissionsContext,
): Generator<OutsideTarget> {
  const rules = permissionsConfigCache.getMergedConfig(permissionsContext)
  const readOnlyBashPatterns = [...rules.readOnlyBashPatterns, ...READING_PROGRAMS]
  if (isReadOnlyByRules(command, { ...rules, readOnlyBashPatterns })) return
  const roots = getWriteRoots(folders)
  const { candidates, isExcessive } = extractBashPathCandidates(command, folders)
  if (isExcessive) {
    yield { text: command }
    return
  }
  for (const candidate of candidates) {
    // What other options are given is mostly read: else every call of a compiler would ask.
    if ((candidate.kind !== 'word' && !candidate.isOutputOption) || candidate.text.length > MAX_PATH_LENGTH) continue
    const paths = expandCandidate(candidate)
    if (!paths) yield { text: candidate.text }
    for (const text of paths ?? []) {
      const resolution = resolveCandidate(text, candidate, folders.workspaceRootPath)
      if (!resolution.ok) yield { text }
      else
        for (const path of resolution.paths)
          if (findContainingRoot(roots, path) === undefined) yield { text: candidate.text, path }
    }
  }
}
