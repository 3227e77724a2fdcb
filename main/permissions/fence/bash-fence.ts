/*
 * Decides from the text of a Bash command whether it may run, and answers with a violation or
 * undefined. Both fences take the path candidates out of the command, expand their braces, resolve
 * them to absolute paths and judge each path until the first refusal. The workspace fence also
 * refuses what it can't resolve and, with default access, credentials; the native one lets
 * unresolved paths go and guards what is internal. Redirect targets are judged a second time as
 * writes, because a path that may be read can still be closed for writing. Patterns with wildcards
 * draw on one budget per command.
 */
import { changesShellGlobSemantics, usesNestedShellEvaluation } from '../../../platform/commands/shell/segments'
import { MAX_PATH_LENGTH } from '../../../platform/real-path'
import type { ToolInput } from '../checks/check-types'
import { extractBashPathCandidates, type PathCandidate } from './bash-candidates'
import { expandCandidate, resolveCandidate } from './candidate-paths'
import type { FenceContext, FenceViolation, SessionFolders } from './fence-types'
import { hasFullFileAccess, toWorkspaceFenceRelativePath, withRealPathsRemembered } from './paths'
import {
  getWorkspaceViews,
  isAllowedInternalSessionToolPath,
  isApplicationWorkspaceControlPath,
  isAroundInjectedRoot,
  isAuthorizedInputWriteTarget,
  isSensitiveAbsolutePath,
  textDirectlyReferencesSensitivePath,
} from './sensitive-paths'
import {
  createEntryBudget,
  type EntryBudget,
  findForbiddenMatch,
  shellPatternReferencesForbiddenInjectedRoot,
} from './shell-path-patterns'
import {
  formatSensitiveFenceMessage,
  formatWorkspaceFenceOutsideRootMessage,
  getManagedWorkspaceWriteViolation,
} from './texts'

const refuse = (detail: string): FenceViolation => ({ message: formatSensitiveFenceMessage('Bash', detail) })

const READ_ONLY_INPUTS = 'Current-turn File Resource inputs are read-only.'
const READ_ONLY_SKILLS = 'Built-in Skill packages are read-only and cannot be modified.'
const FOREIGN_SKILL = 'Only the currently registered Built-in Skill package can be read or executed.'
/**
 * Meant for a path that `isAroundInjectedRoot` reports: it is refused as a whole, though folders
 * in it may be open.
 */
const wholeFolder = (path: string): string =>
  `The command goes through a folder that also holds files of the application: ${path}. Name the folders in it that you need.`
/** What works in the place of a refused command: it saves the model its tries. */
const WRITE_NAMES = 'Write the names out, or put the steps into a short Python script in the working folder and run it.'
const NAME_FILES = 'Name the files that you need instead.'
const ATTACH_FILE =
  'Files with such a name stay closed. If the user wants this one read, ask them to attach it. A word that names no file can stand in a script.'
const TOO_MANY_PATHS = 'The command names more paths than can be checked at once. Split it into smaller commands.'

/** The command of a Bash call, or what is wrong with the session. */
function readCommand({ command }: ToolInput, { workspaceRootPath }: SessionFolders): string | FenceViolation {
  // Input that is no string counts as blank, and a blank command passes before the workspace is
  // asked for. Callers tell the two results apart by `typeof`.
  const text = typeof command === 'string' ? command.trim() : ''
  if (text === '' || workspaceRootPath.trim()) return text
  return { message: 'Bash blocked: workspace root is not configured.' }
}

/**
 * Refuses a command whose paths only the shell can know, and one that names a folder of the application or, with default
 * file access, credentials. It does not confine commands to the workspace.
 */
export function getWorkspaceBashFenceViolation(input: ToolInput, context: FenceContext): FenceViolation | undefined {
  const command = readCommand(input, context)
  if (typeof command !== 'string') return command
  if (command === '') return undefined
  // This check and the next come before any path is read: in a nested shell, or after a change of
  // the glob rules, the words no longer say which files are reached.
  if (usesNestedShellEvaluation(command)) {
    return refuse(
      'Nested shell evaluation (`shell -c`, PowerShell `-Command`, cmd `/c`, or `eval`) cannot be safely resolved by the workspace file fence.' +
        `\n${WRITE_NAMES}`,
    )
  }
  if (changesShellGlobSemantics(command)) {
    return refuse(
      `Changing shell glob semantics cannot be safely resolved by the workspace file fence.\n${WRITE_NAMES}`,
    )
  }
  return withRealPathsRemembered(() => {
    const { candidates, isExcessive } = extractBashPathCandidates(command, context)
    if (isExcessive) return refuse(TOO_MANY_PATHS)
    const written = resolveRedirectTargets(candidates, context)
    // Has to come before the candidates are judged. `judgeTarget` lets the registered package pass
    // for reading, so `ls > /skills/mine/a.md` would get through the loop below.
    if (written.some(target => context.isBuiltinSkillPath?.(target))) return refuse(READ_ONLY_SKILLS)
    // All patterns of the command share this budget, so splitting a costly pattern into many
    // doesn't buy more lookups.
    const budget = createEntryBudget()
    for (const candidate of candidates) {
      const violation = judgeCandidate(candidate, context, budget)
      if (violation) return violation
    }
    // Redirect targets are candidates too and have passed the loop above by now. What is left are
    // paths that may be read but not written, such as an authorized input.
    for (const target of written) {
      if (isAuthorizedInputWriteTarget(target, context.authorizedInputPaths)) return refuse(READ_ONLY_INPUTS)
      const violation = getManagedWorkspaceWriteViolation('Bash', target, context)
      if (violation) return violation
    }
    return undefined
  })
}

/**
 * Judges every path that one candidate can become; a single refused path is enough to refuse the
 * command.
 */
function judgeCandidate(
  candidate: PathCandidate,
  context: FenceContext,
  budget: EntryBudget,
): FenceViolation | undefined {
  const { workspaceRootPath } = context
  const countCredentials = !hasFullFileAccess(context.filePermissionMode)
  const refuseOutside = (label: string): FenceViolation => ({
    message: formatWorkspaceFenceOutsideRootMessage('Bash', `${label}\n${WRITE_NAMES}`, workspaceRootPath),
  })
  const { text, kind } = candidate
  // A text of this length is not resolved, only searched for sensitive names, and passes if it
  // holds none.
  if (text.length > MAX_PATH_LENGTH) {
    const isSensitive = textDirectlyReferencesSensitivePath(text, countCredentials)
    return isSensitive ? refuse('Command references an internal or credential-like path in a long text') : undefined
  }

  const paths = expandCandidate(candidate)
  if (!paths) {
    // With full access, braces that can't be expanded matter only if the text itself points to
    // something internal. With default access they are refused in any case.
    if (!countCredentials && !textDirectlyReferencesSensitivePath(text, false)) return undefined
    return refuseOutside(`Path uses unsupported or excessive brace expansion: ${text}`)
  }
  for (const path of paths) {
    const resolution = resolveCandidate(path, candidate, workspaceRootPath)
    if (!resolution.ok) {
      // A plain word that can't be resolved is refused, since nobody knows which file it means.
      // Candidates of other kinds may be no paths at all, so only their text is searched and the
      // loop goes on.
      if (kind === 'word') return refuseOutside(resolution.message)
      if (!textDirectlyReferencesSensitivePath(path, countCredentials)) continue
      return refuse(`Command references an internal or credential-like path: ${path}`)
    }
    // There are two paths if ".." follows a link: the one as written and the one that the system
    // really reaches. Both have to pass.
    for (const target of resolution.paths) {
      const violation = judgeTarget(target, candidate, context, budget)
      if (violation) return violation
    }
  }
  return undefined
}

function judgeTarget(
  target: string,
  { kind, hasWildcard, isWholeFolder }: PathCandidate,
  context: FenceContext,
  budget: EntryBudget,
): FenceViolation | undefined {
  const { workspaceRootPath, authorizedInputPaths } = context
  // Credentials don't count in a mere mention, whatever the access; the application's own paths
  // still do.
  const countCredentials = kind !== 'mention' && !hasFullFileAccess(context.filePermissionMode)
  // Must stay before the next test, which the registered package matches as well.
  if (context.isAllowedSkillPackagePath?.(target)) return undefined
  if (context.isBuiltinSkillPath?.(target)) return refuse(FOREIGN_SKILL)

  const shown = toWorkspaceFenceRelativePath(workspaceRootPath, target) ?? target
  if (isWholeFolder && isAroundInjectedRoot(target)) return refuse(wholeFolder(target))
  // A function, so that the exception is looked up only after a path has been found sensitive.
  const isAllowed = () => isAllowedInternalSessionToolPath(target, context, authorizedInputPaths)
  const reached = hasWildcard
    ? findForbiddenMatch(target, context, { budget, includeUserCredentials: countCredentials })
    : undefined
  if (reached !== undefined) {
    // The pattern can reach a forbidden path that its text doesn't show, so the message names that
    // path if it differs.
    const match = reached === target ? '' : ` (it also matches ${reached})`
    return refuse(`Command references an internal or credential-like path: ${shown}${match}\n${NAME_FILES}`)
  }
  if (isSensitiveAbsolutePath(target, countCredentials, workspaceRootPath) && !isAllowed()) {
    // Without credentials counted, only internal paths remain sensitive. If the target is still
    // one of them, attaching the file is no way out and the advice is left out.
    const advice = isSensitiveAbsolutePath(target, false) ? '' : `\n${ATTACH_FILE}`
    return refuse(`Command references an internal or credential-like path: ${shown}${advice}`)
  }
  // Doesn't depend on the access: `.ai/sources/x/guide.md` is refused with full access too.
  if (getWorkspaceViews(workspaceRootPath, target).some(isApplicationWorkspaceControlPath) && !isAllowed()) {
    return refuse(`Command references an internal or credential-like workspace path: ${shown}`)
  }
  return undefined
}

/** Here a pattern that takes longer to follow passes. */
const HARD_FENCE_ENTRIES = 16_384

/**
 * The last fence for commands that run with the user's own rights: only what belongs to the application stays closed.
 */
export function getNativeFullAccessBashHardFenceViolation(
  input: ToolInput,
  context: Omit<FenceContext, 'filePermissionMode'>,
): FenceViolation | undefined {
  // Nested shells and changed glob rules are not refused here, so `bash -lc ls` passes.
  const command = readCommand(input, context)
  if (typeof command !== 'string') return command
  if (command === '') return undefined
  return withRealPathsRemembered(() => {
    const { candidates, isExcessive } = extractBashPathCandidates(command, context)
    if (isExcessive) return refuse(TOO_MANY_PATHS)
    // Writes come first, because `judgeInternalTarget` lets the registered package and allowed
    // session paths pass.
    for (const target of resolveRedirectTargets(candidates, context)) {
      if (isAuthorizedInputWriteTarget(target, context.authorizedInputPaths)) return refuse(READ_ONLY_INPUTS)
      if (context.isBuiltinSkillPath?.(target)) return refuse(READ_ONLY_SKILLS)
    }
    const budget = createEntryBudget(HARD_FENCE_ENTRIES)
    for (const candidate of candidates) {
      // A candidate that can't be resolved yields no targets and so passes, as `cat $DATA/x.txt`
      // does.
      for (const target of resolveCandidates(candidate, context)) {
        const violation = judgeInternalTarget(target, candidate, context, budget)
        if (violation) return violation
      }
    }
    return undefined
  })
}

function judgeInternalTarget(
  target: string,
  { hasWildcard, isWholeFolder }: PathCandidate,
  context: Omit<FenceContext, 'filePermissionMode'>,
  budget: EntryBudget,
): FenceViolation | undefined {
  const { workspaceRootPath, authorizedInputPaths } = context
  if (context.isAllowedSkillPackagePath?.(target)) return undefined
  if (context.isBuiltinSkillPath?.(target)) return refuse(FOREIGN_SKILL)
  if (isWholeFolder && isAroundInjectedRoot(target)) return refuse(wholeFolder(target))
  // The order saves budget: the pattern is followed only if the path itself isn't sensitive
  // already.
  const isInternal =
    isSensitiveAbsolutePath(target, false) ||
    (hasWildcard && shellPatternReferencesForbiddenInjectedRoot(target, context, { budget, onlyInside: true })) ||
    getWorkspaceViews(workspaceRootPath, target).some(isApplicationWorkspaceControlPath)
  if (!isInternal || isAllowedInternalSessionToolPath(target, context, authorizedInputPaths)) return undefined
  const shown = toWorkspaceFenceRelativePath(workspaceRootPath, target) ?? target
  return refuse(`Command directly references an application-owned internal or credential-like path: ${shown}`)
}

/**
 * One redirect can give several targets through braces or links. Those that can't be resolved are
 * missing here, but the workspace fence still meets them among its candidates.
 */
const resolveRedirectTargets = (candidates: readonly PathCandidate[], context: SessionFolders): string[] =>
  candidates.filter(candidate => candidate.isRedirectTarget).flatMap(candidate => resolveCandidates(candidate, context))

/** The paths that a candidate can become; those that only the shell knows are left out. */
function resolveCandidates(candidate: PathCandidate, { workspaceRootPath }: SessionFolders): string[] {
  if (candidate.text.length > MAX_PATH_LENGTH) return []
  // Braces that can't be expanded are taken literally, so the folder in front of them is still
  // judged.
  return (expandCandidate(candidate) ?? [candidate.text]).flatMap(path => {
    const resolution = resolveCandidate(path, candidate, workspaceRootPath)
    return resolution.ok ? resolution.paths : []
  })
}
