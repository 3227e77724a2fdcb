/*
 * Judges in Explore what shell commands and file tools may write, with the session's plans and
 * data folders as the places open to them. A command goes to the shell validator first, and its
 * targets are looked up after a rejection, to give a clearer reason. A file tool is judged by its
 * target paths, each of which must lie in a session folder or match an allowed pattern. Both ways
 * end in the same refusal text, which tells the model where it may write instead.
 */
import { dirname, resolve, sep } from 'node:path'
import { extractBashWriteTargets, looksLikePotentialWrite } from '../../../platform/commands/shell/write-targets'
import type { MergedPermissionsConfig } from '../../config/permission-rules/safe-mode-config'
import { debug } from '../../logging/debug-logger'
import type { ToolInput } from '../checks/check-types'
import { extractPowerShellWriteTarget } from '../commands/powershell-validator'
import { getBashRejectionReason } from '../commands/rejection'
import { formatBashRejectionMessage, getPathHint } from '../commands/rejection-text'
import { expandHome, isPathWithinDirectory, matchesAllowedWritePath } from '../commands/write-paths'
import type { ToolPermissionOptions, ToolPermissionResult } from './mode-types'
import { getToolTargetPaths } from './tool-names'

/**
 * Missing and empty folders drop out. The plans folder comes first, and the file check relies on
 * this order when it derives the run folder.
 */
const sessionFolders = ({ plansFolderPath, dataFolderPath }: ToolPermissionOptions): string[] =>
  [plansFolderPath, dataFolderPath].flatMap(folder => folder || [])

const isInSessionFolder = (target: string, options: ToolPermissionOptions): boolean =>
  sessionFolders(options).some(folder => isPathWithinDirectory(target, folder))

/** Explore runs commands that only read, and lets their output go into the session's plans and data folders. */
export function judgeExploreCommand(
  command: unknown,
  config: MergedPermissionsConfig,
  options: ToolPermissionOptions,
): ToolPermissionResult {
  // The input comes from the model, so the command can be absent or, for example, the number 5.
  if (typeof command !== 'string') {
    const reason = `Bash command is missing or invalid. Switch to Ask or Allow All mode (${config.shortcutHint}) to run it.`
    return { allowed: false, reason }
  }
  const folders = sessionFolders(options)
  const rejection = getBashRejectionReason(command, config, { folders })
  if (!rejection) return { allowed: true }
  // From here on the command is refused in any case; what follows only chooses the text.
  const isRefusedRedirect = rejection.type === 'dangerous_operator' && rejection.operatorType === 'redirect'
  if (folders.length > 0 && (isRefusedRedirect || looksLikePotentialWrite(command))) {
    const bashTargets = extractBashWriteTargets(command)
    // The PowerShell reading is a fallback for commands in which the Bash reading finds no target.
    // It may find none either, hence the test for an empty target below.
    const targets = bashTargets.length > 0 ? bashTargets : [extractPowerShellWriteTarget(command)]
    // For a command that writes to plans/b and then to /work/w/c, the first target is skipped and
    // the second is named in the refusal.
    const outside = targets.find(target => target && !isInSessionFolder(target, options))
    if (outside) return refuseWrite('Write', outside, config, options)
  }
  return { allowed: false, reason: formatBashRejectionMessage(rejection, config) }
}

/** Undefined when the tool names no file, or when there are no folders that it could write to. */
export function judgeExploreFileTool(
  toolName: string,
  input: ToolInput,
  config: MergedPermissionsConfig,
  options: ToolPermissionOptions,
): ToolPermissionResult | undefined {
  const targets = getToolTargetPaths(input)
  if (targets.length === 0) return undefined
  const [firstFolder] = sessionFolders(options)
  // Relative patterns such as "plans/**" start at the folder that holds the session's own folders.
  const runFolder = firstFolder && dirname(firstFolder)
  // One target outside is enough to refuse the call, since a tool may fill several path fields and
  // use just one of them.
  const outside = targets.find(target => {
    // The home folder is expanded first, as "~/x" would otherwise become a folder called "~" below
    // the working folder. Resolving also folds "..", so plans/../a.md is judged as a file beside
    // the plans folder.
    const path = resolve(options.toolCwd ?? '', expandHome(target))
    if (isInSessionFolder(path, options)) return false
    return leavesThroughLink(path, runFolder) || !matchesAllowedWritePath(path, config.allowedWritePaths, runFolder)
  })
  if (outside === undefined) {
    debug(`[Mode] Allowing ${toolName} to an allowed folder: ${targets.join(', ')}`)
    return { allowed: true }
  }
  // Without session folders there is no place to suggest, so the caller's other rules decide.
  return firstFolder === undefined ? undefined : refuseWrite(toolName, outside, config, options)
}

/** Patterns compare names only, and the agent may have made a link in its own folders. */
const leavesThroughLink = (path: string, runFolder: string | undefined): boolean =>
  runFolder !== undefined && path.startsWith(`${runFolder}${sep}`) && !isPathWithinDirectory(path, runFolder)

/**
 * Builds the reason line by line and leaves out the lines of a folder that isn't set, so the model
 * is not sent to an empty path.
 */
function refuseWrite(
  actor: string,
  target: string,
  config: MergedPermissionsConfig,
  options: ToolPermissionOptions,
): ToolPermissionResult {
  const { plansFolderPath: plans, dataFolderPath: data } = options
  debug(`[Mode] Write target is outside the allowed folders: ${target}`)
  const hint = plans && getPathHint(target, plans, data)
  const lines = [
    `${actor} blocked (Explore mode) - target not in allowed folders:`,
    '',
    `  Target: ${target}`,
    ...(plans ? [`  Plans:  ${plans}`] : []),
    ...(data ? [`  Data:   ${data}`] : []),
    ...(hint ? ['', hint] : []),
    '',
    'Allowed paths in Explore mode:',
    ...(plans ? [`• For plans, write to: ${plans}`] : []),
    ...(data ? [`• For data output, write to: ${data}`] : []),
    `• Or ask the user to switch to Ask or Auto mode (${config.shortcutHint}) to enable writes anywhere`,
  ]
  return { allowed: false, reason: lines.join('\n') }
}
