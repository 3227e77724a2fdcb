/*
 * Takes a tool call through a fixed chain of checks and answers with allow, modify, block, prompt
 * or a special outcome for an inactive source or an intercepted session tool. The facts of the
 * call are gathered once, then the tool itself is judged, then its input; the first objection ends
 * the chain. Rewrites pass from step to step as a separate input, while the context keeps what the
 * model wrote. That original serves the questions to the user and, at the end, shows whether
 * anything was changed.
 */
import { normalize, resolve } from 'node:path'
import {
  isNativeFullAccess,
  PERMISSION_MODE_CONFIG,
  type PermissionMode,
} from '../../../common/config/permission-modes'
import { isRecord } from '../../../common/is-record'
import { isBuiltInMcpServer } from '../../../common/official-tools'
import { host } from '../../../platform/commands/host'
import { FEATURE_FLAGS } from '../../config/feature-flags'
import { type PermissionsContext, permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { withoutFolderSettings } from '../commands/folder-settings'
import { isReadOnlyByRules } from '../commands/rejection'
import { getNativeFullAccessBashHardFenceViolation, getWorkspaceBashFenceViolation } from '../fence/bash-fence'
import { getCatastrophicCommandViolation } from '../fence/catastrophic-guard'
import { shouldPromptForDefaultFileScopeWrite } from '../fence/default-scope-prompt'
import type { FenceContext } from '../fence/fence-types'
import { getWorkspaceFileToolFenceViolation } from '../fence/file-tool-fence'
import { resolveRealFencePath, withRealPathsRemembered } from '../fence/paths'
import { shouldAllowToolInMode } from '../modes/explore-rules'
import { getPermissionModeDiagnostics } from '../modes/mode-manager'
import { classifyAdminApproval, wrapCommandForMacAdminPrompt } from '../prompts/admin-approval'
import { shouldPromptForSandboxDegradedExecute, shouldPromptInAskMode } from '../prompts/prompt-decisions'
import { rewritePowerShellCommandForWindows } from '../prompts/windows-shell'
import type { PreToolUseCheckResult, PreToolUseContext, PromptDecision, ToolInput } from './check-types'
import { getConfigCliRedirect, getConfigDomainBashRedirect } from './cli-domain-policies'
import { getManagedStructuredStateBashBlock, getManagedStructuredStateBlock } from './managed-state'
import { wrapCommandWithApplicationPrivateEnvRemoved } from './private-environment'
import { authorizeRuntimeSkillName, expandToolPaths, stripToolMetadata, validateConfigWrite } from './tool-input-guards'

export type { PreToolUseCheckResult, PreToolUseContext }

/** A tool call with what every check needs to know about it. */
interface Call {
  /**
   * Its input stays as the model wrote it, and its permissionMode is what the caller believed; the
   * checks go by `mode` instead.
   */
  context: PreToolUseContext
  mode: PermissionMode
  /** The user lets commands run with his own rights. */
  isNativeFullAccess: boolean
  /**
   * Selects the permission rules that are merged for this workspace and its active sources.
   */
  permissionsContext: PermissionsContext
  /**
   * The folder from which relative paths in the input are understood.
   */
  toolCwd: string
  /** The command as written; undefined for other tools. */
  command?: string
}

/**
 * Decides about one tool call before it runs. The order of the checks is part of what they mean: the guard against
 * destructive commands comes before anything that could let them through, and the fences see expanded paths.
 */
export function runPreToolUseChecks(context: PreToolUseContext): PreToolUseCheckResult {
  // Undefined from checkAdmission means no objection, and only then is the input looked at.
  // checkInput always gives a decision.
  const call = readCall(context)
  // Several checks follow the same links, and nothing changes on the disk meanwhile.
  return withRealPathsRemembered(() => checkAdmission(call) ?? checkInput(call))
}

/**
 * Settles the facts once, so that the later checks agree on them. The mode stored for the session
 * wins over the one the caller passed; a difference is reported and changes nothing else.
 */
function readCall(context: PreToolUseContext): Call {
  const { toolName, input, sessionId, permissionMode, workspaceRootPath, workingDirectory } = context
  const { permissionMode: mode, modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(sessionId)
  if (permissionMode !== mode) {
    context.onDebug?.(
      `[ModeSync] sessionId=${sessionId} incomingMode=${permissionMode} effectiveMode=${mode} ` +
        `modeVersion=${modeVersion} changedBy=${lastChangedBy} changedAt=${lastChangedAt}`,
    )
  }
  // toolCwd falls back from the tool's own folder to the working directory and then to the
  // workspace root. A Bash call whose command is not a string has no `command`, and the checks
  // that need one pass it over.
  return {
    context,
    mode,
    isNativeFullAccess: isNativeFullAccess(mode, context.filePermissionMode),
    permissionsContext: { workspaceRootPath, activeSourceSlugs: context.activeSourceSlugs },
    toolCwd: context.toolCwd ?? workingDirectory ?? workspaceRootPath,
    command: toolName === 'Bash' && typeof input.command === 'string' ? input.command : undefined,
  }
}

const block = (reason: string): PreToolUseCheckResult => ({ type: 'block', reason })

/** Whether the call may be made at all, whatever its input names. */
function checkAdmission(call: Call): PreToolUseCheckResult | undefined {
  const { context, mode, command, permissionsContext, toolCwd } = call
  const { toolName, input, sessionId, prerequisiteManager, onDebug } = context
  // Depends on the flag alone, not on the command: even ls is refused with it. Native full access
  // is exempt.
  if (toolName === 'Bash' && input.dangerouslyDisableSandbox === true && !call.isNativeFullAccess) {
    return block(
      'Bash sandbox bypass was rejected.\n' +
        '`dangerouslyDisableSandbox` cannot be used from AI tool calls. Run the command in the normal sandboxed Bash path, or ask the user to perform the unsandboxed action outside Korvane.',
    )
  }
  // Unlike the refusal above, this one makes no exception for native full access.
  const catastrophe = command === undefined ? undefined : getCatastrophicCommandViolation(command, toolCwd)
  if (catastrophe) {
    onDebug?.('Hard safety fence blocked a machine-level destructive command.')
    return block(catastrophe.reason)
  }
  const { plansFolderPath, dataFolderPath } = context
  // Sees the input before its paths are expanded; that happens only in checkInput.
  const gate = shouldAllowToolInMode(toolName, input, mode, {
    plansFolderPath,
    dataFolderPath,
    toolCwd,
    permissionsContext,
  })
  if (!gate.allowed) {
    const reason = withPermissionModeContext(gate.reason, sessionId, mode)
    onDebug?.(`Permission mode ${mode}: blocking ${toolName} — ${reason}`)
    return block(reason)
  }
  // Must come before the prerequisites: these count each refusal, and a call to an inactive source
  // would use up the one demand to read its guide.
  const activation = findInactiveSource(context)
  if (activation) return activation
  // trackBashSkillRead does more than answer, it also marks the files named in the command as
  // read. If it finds one, this call skips the prerequisites: with two skills pending, a cat of
  // the first runs although the second is still unread.
  if (prerequisiteManager && !(toolName === 'Bash' && prerequisiteManager.trackBashSkillRead(input))) {
    const check = prerequisiteManager.checkPrerequisites(toolName)
    if (!check.allowed) return { type: 'block', reason: check.blockReason, source: 'prerequisite' }
  }
  // Both session tools end here and never reach checkInput, so their input goes back with its
  // metadata and without a question.
  if (toolName === 'mcp__session__call_llm') return { type: 'call_llm_intercept', input }
  if (toolName !== 'mcp__session__spawn_session') return undefined
  // The attachments have to be judged here for the same reason. Their paths are not expanded yet,
  // so findFenceViolation resolves them itself.
  const violation = findFenceViolation(call, input)
  return violation ? block(violation.message) : { type: 'spawn_session_intercept', input }
}

/** Tells the model with a refusal how the session came to its mode. */
export function withPermissionModeContext(reason: string, sessionId: string, effectiveMode: PermissionMode): string {
  // Keeps the lines from being added twice to a reason that already has them.
  if (reason.includes('Effective mode:')) return reason
  const { lastChangedBy, lastChangedAt, modeVersion } = getPermissionModeDiagnostics(sessionId)
  return [
    reason,
    '',
    `Effective mode: ${PERMISSION_MODE_CONFIG[effectiveMode].displayName}`,
    `Last mode change: ${lastChangedBy} at ${lastChangedAt} (modeVersion=${modeVersion})`,
  ].join('\n')
}

/**
 * Answers only for a tool of a source that is not active; undefined lets the call go on. An
 * unknown source is not blocked here but reported with sourceExists false.
 */
function findInactiveSource(context: PreToolUseContext): PreToolUseCheckResult | undefined {
  // mcp__wiki__list gives the source wiki and the tool list. mcp__odd leaves no tool name and is
  // not taken for a source's tool, while mcp__wiki__a__b still belongs to wiki.
  const [prefix, sourceSlug, ...tool] = context.toolName.split('__')
  if (prefix !== 'mcp' || !sourceSlug || tool.length === 0) return undefined
  if (isBuiltInMcpServer(sourceSlug) || context.activeSourceSlugs.includes(sourceSlug)) return undefined
  const sourceExists = context.allSourceSlugs.includes(sourceSlug)
  context.onDebug?.(
    `Source "${sourceSlug}" is not active (exists: ${sourceExists}, can be activated: ${context.hasSourceActivation})`,
  )
  return { type: 'source_activation_needed', sourceSlug, sourceExists }
}

/** Judges what the input names, rewrites it where needed, and finds out whether the user must be asked. */
function checkInput(call: Call): PreToolUseCheckResult {
  const { context, toolCwd } = call
  const { toolName, onDebug } = context
  // From here on `input` is what will run. context.input must stay untouched, since it is compared
  // with the result at the end.
  let { input } = expandToolPaths(toolName, context.input, toolCwd, onDebug)
  const fenceViolation = findFenceViolation(call, input)
  if (fenceViolation) return block(fenceViolation.message)
  // Asked only after the remaining checks: what they refuse needs no question, and what they rewrite must run.
  const fileScopeQuestion = askForFileScope(call, input)
  // The fences would take the rewritten command for a shell within the shell.
  if (toolName === 'Bash' && host.platform === 'win32') input = rewritePowerShellCommandForWindows(input).input

  const stateViolation = findStateViolation(call, input)
  if (stateViolation) return block(stateViolation.message)
  if (toolName === 'Skill') {
    // A missing list counts as an empty one. An allowed skill comes back under its full name:
    // notes becomes korvane-runtime:notes.
    const skill = authorizeRuntimeSkillName(input, context.allowedSkillSlugs ?? [], onDebug)
    if (!skill.allowed) return block(skill.reason)
    input = skill.input
  }
  // Fields such as _intent are dropped from what runs, but remain in context.input, which ask mode
  // looks at.
  input = stripToolMetadata(toolName, input, onDebug).input

  // The user gets one question at most: if there is one about the file scope, askForCall is not
  // consulted.
  const question = fileScopeQuestion ?? askForCall(call, input)
  if (!question) {
    // The folder settings come first, because removing the variables packs the whole command into
    // one quoted argument of bash -c.
    const ready = removePrivateEnvironment(call, ignoreFolderSettings(call, input))
    // Compares objects, not contents: it counts on each step handing back the object it got when
    // it has nothing to change. A needless copy would turn allow into modify.
    return ready === context.input ? { type: 'allow' } : { type: 'modify', input: ready }
  }
  // The administrator command is built from the text in the question and replaces the one in the
  // input. Done second, it would throw away the removal of the private variables.
  const ready = removePrivateEnvironment(call, wrapForAdministrator(question, input))
  return { type: 'prompt', ...question, ...(ready !== context.input && { modifiedInput: ready }) }
}

/**
 * Chooses the fence that fits the tool and gives its first violation, or undefined. The session
 * tools and the knowledge tool name their files in fields of their own, which are resolved here
 * and judged like a Read.
 */
function findFenceViolation(call: Call, input: ToolInput): { message: string } | undefined {
  const { context, toolCwd } = call
  const { toolName, prerequisiteManager } = context
  const fence: FenceContext = {
    workspaceRootPath: context.workspaceRootPath,
    toolCwd,
    workingDirectory: context.workingDirectory,
    plansFolderPath: context.plansFolderPath,
    dataFolderPath: context.dataFolderPath,
    outputsFolderPath: context.outputsFolderPath,
    trustedDirectories: context.trustedDirectories,
    filePermissionMode: context.filePermissionMode,
    authorizedInputPaths: context.authorizedInputPaths,
    // Without a prerequisite manager no path counts as part of a skill package.
    isAllowedSkillPackagePath: path => prerequisiteManager?.isRegisteredSkillPackagePath(path) ?? false,
    isBuiltinSkillPath: path => prerequisiteManager?.isBuiltinSkillPath(path) ?? false,
  }
  // Hands over the path as named and the place it really leads to, so that a link cannot stand for
  // its target.
  const judgeAsRead = (path: string) =>
    getWorkspaceFileToolFenceViolation('Read', { file_path: path, path: resolveRealFencePath(path) }, fence)
  // A relative planPath is resolved from the current folder of this process, not from toolCwd.
  if (toolName === 'mcp__session__SubmitPlan' && typeof input.planPath === 'string') {
    // The plan is read to be shown, and by this process.
    return judgeAsRead(resolve(input.planPath))
  }
  // With the workspace /w, the path " notes/a.md " is judged as /w/notes/a.md.
  if (toolName === 'mcp__workspace__knowledge_ingest' && typeof input.sourcePath === 'string') {
    // What is in the knowledge base, a search hands out.
    return judgeAsRead(resolve(fence.workspaceRootPath, input.sourcePath.trim()))
  }
  // Attachments may be a list, a single object or absent; flattening makes a list of each. Entries
  // that are not objects drop out, so a call without attachments has no violation.
  if (toolName === 'mcp__session__spawn_session' || toolName === 'mcp__session__send_agent_message') {
    // The other session gets a copy that it may read.
    const paths = [input.attachments].flat().flatMap(file => (isRecord(file) ? String(file.path) : []))
    // With the home folder /home/u, ~/a.txt is judged as /home/u/a.txt. So is ./~/a.txt, because
    // normalize takes off the leading ./ first. One attachment outside the fence refuses the whole
    // call.
    return paths.map(path => judgeAsRead(resolve(normalize(path).replace(/^~/, host.homeDir())))).find(Boolean)
  }
  if (toolName !== 'Bash') return getWorkspaceFileToolFenceViolation(toolName, input, fence)
  // Full access still has a fence, only a narrower set of rules behind another function.
  return call.isNativeFullAccess
    ? getNativeFullAccessBashHardFenceViolation(input, fence)
    : getWorkspaceBashFenceViolation(input, fence)
}

function askForFileScope(call: Call, input: ToolInput): PromptDecision | undefined {
  // An administrator command always names a place outside the workspace, and has a question of its own.
  if (call.mode === 'ask' && call.command !== undefined && classifyAdminApproval(call.command)) return undefined
  const { context, mode: permissionMode, permissionsContext, toolCwd } = call
  // The mode comes after the spread on purpose: it replaces the permissionMode of the caller.
  return shouldPromptForDefaultFileScopeWrite(context.toolName, input, {
    ...context,
    permissionMode,
    permissionsContext,
    toolCwd,
  })
}

/** Files of the workspace that belong to the program. */
function findStateViolation(call: Call, input: ToolInput): { message: string } | undefined {
  const { context, toolCwd } = call
  const { toolName, workspaceRootPath: root, onDebug } = context
  // Native full access lifts the checks on commands only; Write and Edit are held to the managed
  // files in any case.
  const isFencedCommand = toolName === 'Bash' && !call.isNativeFullAccess
  const prefersCli = FEATURE_FLAGS.drellisAgentsCli
  const managed =
    (isFencedCommand && getManagedStructuredStateBashBlock(input, root, toolCwd)) ||
    getManagedStructuredStateBlock(toolName, input, root, toolCwd) ||
    (isFencedCommand && prefersCli && getConfigDomainBashRedirect(input, root, toolCwd))
  if (managed) return managed
  // Looks only at what the managed files did not already settle.
  const write = validateConfigWrite(toolName, input, root, onDebug)
  if (!write.valid) return { message: write.error }
  // Comes last, so that an invalid write is answered with its error and not with a hint at the
  // command-line tool.
  return prefersCli ? getConfigCliRedirect(toolName, input, root) : undefined
}

function askForCall(call: Call, input: ToolInput): PromptDecision | undefined {
  const { context, mode: permissionMode, permissionsContext, toolCwd } = call
  const promptContext = { ...context, permissionMode, permissionsContext, toolCwd }
  // The user is asked about what the model wrote.
  if (permissionMode === 'ask') return shouldPromptInAskMode(context.toolName, context.input, promptContext)
  // By now `input` may hold the PowerShell form of a command, so Bash is judged by its original
  // text. Other tools are judged with their paths expanded.
  const asked = context.toolName === 'Bash' ? context.input : input
  return shouldPromptForSandboxDegradedExecute(context.toolName, asked, promptContext)
}

function wrapForAdministrator({ promptType, command }: PromptDecision, input: ToolInput): ToolInput {
  // On other platforms the question stays the same, but the approved command runs without this
  // wrapping.
  if (promptType !== 'admin_approval' || !command || host.platform !== 'darwin') return input
  return { ...input, command: wrapCommandForMacAdminPrompt(command) }
}

/** What runs unasked because it only reads must not start what a folder's settings name. The sandbox of Execute may. */
function ignoreFolderSettings(
  { context, mode, command, permissionsContext, ...call }: Call,
  input: ToolInput,
): ToolInput {
  if (command === undefined || typeof input.command !== 'string' || call.isNativeFullAccess) return input
  if (mode === 'allow-all' && context.sandboxStatus?.status === 'enforced') return input
  const plain = withoutFolderSettings(input.command)
  // With nothing to override, the permission rules need not be looked up.
  if (plain === input.command) return input
  // In safe mode the gate has already held back what may not run. Elsewhere the rules decide, and
  // they get the command as written, not its rewritten form. An approved git pull is no mere read
  // and keeps the folder's settings.
  const onlyReads =
    mode === 'safe' || isReadOnlyByRules(command, permissionsConfigCache.getMergedConfig(permissionsContext))
  return onlyReads ? { ...input, command: plain } : input
}

function removePrivateEnvironment({ context }: Call, input: ToolInput): ToolInput {
  if (context.toolName !== 'Bash' || typeof input.command !== 'string') return input
  const names = context.privateEnvironmentVariableNames ?? []
  // With the name KEY, ls becomes env -u KEY __KORVANE_APP_ENV_REMOVED=1 bash -c 'ls'.
  const command = wrapCommandWithApplicationPrivateEnvRemoved(input.command, names)
  // Hands back the same object when nothing changed, as the comparison in checkInput requires.
  return command === input.command ? input : { ...input, command }
}
