import { join } from 'node:path'
import { setImmediate as nextLoop } from 'node:timers/promises'
import type { BashSandboxStatus, SecurityAuditInput } from '../../../common/config/permissions'
import type { ApprovedWrite, HookAnswer, HookContinue, PreToolUseInput, Room } from '../../../platform/agent-sdk/types'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import type { ToolInput } from '../../permissions/checks/check-types'
import { type PreToolUseContext, runPreToolUseChecks } from '../../permissions/checks/pre-tool-use-checks'
import { listApplicationPrivateEnvironmentNames } from '../../permissions/checks/private-environment'
import { getApprovedWritesOfBash } from '../../permissions/fence/default-scope-prompt'
import { getWorkspaceFileToolFenceViolation } from '../../permissions/fence/file-tool-fence'
import { inRoom, resolveRealFencePath, withRealPathsRemembered } from '../../permissions/fence/paths'
import { blockWithReason } from '../../permissions/modes/explore-rules'
import { getPermissionMode, getPermissionModeDiagnostics } from '../../permissions/modes/mode-manager'
import type { ChatOptions } from '../backend/backend-types'
import { withRealFiles } from './files-for-tools'
import { inputInRoom } from './input-in-room'
import { redirectOversizeImage } from './oversize-image'
import { requestPermission } from './permission-request'
import type { RunningTurn } from './running-turn'
import { answerInactiveSource } from './source-activation'
import type { TurnHost } from './turn-host'

/** What the calls of one attempt have in common. */
export interface AttemptSurroundings {
  chatOptions: ChatOptions
  /** What the agent program has on top of this process's environment. */
  environment: Readonly<Record<string, string>>
  sandboxStatus: BashSandboxStatus
  /** The agent program's working folder, where relative paths begin. */
  toolCwd: string
  /** Where the commands run. */
  room?: Room
}

/** How long a long list of files may hold the event loop. */
const HOLD_MS = 8
const MOVED = { type: 'block', reason: 'The path changed while it was checked. Make the call again.' } as const

/** Decides about every tool call of one attempt before it runs, and asks the user where needed. */
export class ToolCallGate {
  private readonly refusedCalls = new Set<string>()

  constructor(
    private readonly host: TurnHost,
    private readonly turn: RunningTurn,
    private readonly surroundings: AttemptSurroundings,
  ) {}

  /** Whether a failed call failed because of this gate. */
  hasRefused(toolUseId: string): boolean {
    return this.refusedCalls.has(toolUseId)
  }

  async check(given: PreToolUseInput): Promise<HookAnswer> {
    if (!given.tool_name || !given.tool_use_id) return { continue: true }
    const { room } = this.surroundings
    const placedInput = inputInRoom(given.tool_name, given.tool_input, room)
    const updatedInput = inRoom(room, () =>
      withRealFiles(given.tool_name, placedInput, this.host.config.workspace.rootPath),
    )
    const call = { ...given, tool_input: updatedInput }
    // Found before the user is asked: by the time of the answer a link could lead elsewhere.
    const approvedWrites = this.findApprovedPlaces(call)
    const answer = await this.decide(call)
    if (!answer.continue) this.refusedCalls.add(call.tool_use_id)
    if (!answer.continue) return answer
    const output = { hookEventName: 'PreToolUse' as const, updatedInput, ...answer.hookSpecificOutput, approvedWrites }
    return { ...answer, hookSpecificOutput: output }
  }

  /** A command that names places outside the partner's folders runs only when the user wants it, so it reaches them. */
  private findApprovedPlaces({ tool_name, tool_input }: PreToolUseInput): ApprovedWrite[] {
    const { command } = tool_input
    if (tool_name !== 'Bash' || typeof command !== 'string') return []
    const { workspaceRootPath, activeSourceSlugs, permissionMode, ...folders } = this.checkContext(
      tool_name,
      tool_input,
    )
    // Explore asks nobody, and its commands only read there.
    if (permissionMode === 'safe') return []
    const rules = { workspaceRootPath, activeSourceSlugs }
    return inRoom(this.surroundings.room, () =>
      getApprovedWritesOfBash(command, { workspaceRootPath, ...folders }, rules),
    )
  }

  /** Those that the Read tool may open: a search must not tell what is in the others. */
  async readableFiles(paths: string[]): Promise<string[]> {
    const context = this.checkContext('Read', {})
    const readable: string[] = []
    let heldSince = performance.now()
    for (const path of paths) {
      const violation = inRoom(this.surroundings.room, () =>
        getWorkspaceFileToolFenceViolation('Read', { file_path: path }, context),
      )
      if (!violation) readable.push(path)
      if (performance.now() - heldSince > HOLD_MS) {
        await nextLoop()
        heldSince = performance.now()
      }
    }
    return readable
  }

  private async decide(call: PreToolUseInput): Promise<HookAnswer> {
    const { host } = this
    const { tool_name: toolName, tool_input: input } = call
    if (toolName === 'Read') host.prerequisiteManager.trackReadTool(input)
    const context = this.checkContext(toolName, input)
    host.debug(`[PreToolUse] ${toolName} (mode=${context.permissionMode})`)

    // A link that a command keeps turning must not show the checks one place and the tool another.
    const check = () => {
      const isSame = (call.real_paths ?? []).every(({ path, realPath }) => resolveRealFencePath(path) === realPath)
      const checked = runPreToolUseChecks(context)
      return isSame || checked.type === 'block' ? checked : MOVED
    }
    const result = inRoom(this.surroundings.room, () => withRealPathsRemembered(check))
    switch (result.type) {
      case 'allow':
        return this.letRun(call, input)
      case 'modify':
        return this.letRun(call, result.input)
      case 'block':
        this.logBlock(toolName, result.reason)
        this.audit(call, { action: 'tool_blocked', reason: result.reason })
        return blockWithReason(result.reason)
      case 'prompt':
        return requestPermission(host, call, result)
      case 'source_activation_needed':
        return answerInactiveSource(host, result.sourceSlug, result.sourceExists)
      case 'call_llm_intercept':
      case 'spawn_session_intercept':
        return { continue: true }
    }
  }

  private async letRun(call: PreToolUseInput, approvedInput: ToolInput): Promise<HookAnswer> {
    const { tool_name: toolName, tool_input: givenInput } = call
    if (toolName === 'Read') {
      const imageAnswer = await redirectOversizeImage(this.host, approvedInput, call.real_paths?.[0]?.realPath)
      if (imageAnswer) return imageAnswer
    }
    if (toolName === 'Skill') this.noteSkillInstructions(approvedInput)

    const isRewritten = approvedInput !== givenInput
    this.audit(
      call,
      isRewritten
        ? { action: 'tool_modified', detail: 'Tool input was rewritten by policy before execution.' }
        : { action: 'tool_allowed' },
    )
    const output: HookContinue['hookSpecificOutput'] = { hookEventName: 'PreToolUse' }
    if (isRewritten) output.updatedInput = { ...approvedInput }
    // The user talks to the main conversation; a subagent would keep the message to itself.
    const steers = call.parent_tool_use_id === null ? this.turn.takeSteers() : undefined
    if (steers) {
      this.host.debug(`Injecting steer via additionalContext on ${toolName}`)
      output.additionalContext = `The user just sent a new message while you were working. Stop what you are currently doing and address their message instead:\n\n${steers.text}`
      output.promptIds = steers.ids
    }
    return isRewritten || steers ? { continue: true, hookSpecificOutput: output } : { continue: true }
  }

  /** The Skill tool gives the model the instructions, so it need not read the file first. */
  private noteSkillInstructions({ skill: name }: ToolInput): void {
    const { prerequisiteManager, runtimeSkillCatalog, runtimeSkillPlugin } = this.host
    const skill = runtimeSkillCatalog.resolve(typeof name === 'string' ? name : '')
    if (!skill) return
    const file = join(skill.path, 'SKILL.md')
    // The package's own place. The link to it in the run's folder is for the agent program.
    prerequisiteManager.registerSkillPrerequisites([file])
    prerequisiteManager.markSkillInstructionsLoaded([
      file,
      join(runtimeSkillPlugin.path, 'skills', skill.slug, 'SKILL.md'),
    ])
  }

  private checkContext(toolName: string, input: ToolInput) {
    const { host } = this
    const { config, modeSessionId: sessionId, sourceManager, prerequisiteManager } = host
    const { chatOptions, environment, sandboxStatus, toolCwd } = this.surroundings
    const folders = resolveAgentSessionFolders({ workspaceId: host.runtimeWorkspaceId, sessionId })
    return {
      toolName,
      input,
      sessionId,
      // The user may have changed the mode since the turn began.
      permissionMode: getPermissionMode(sessionId),
      filePermissionMode: config.filePermissionMode ?? 'default',
      workspaceRootPath: config.workspace.rootPath,
      workingDirectory: host.workingDirectory,
      toolCwd,
      plansFolderPath: folders.plansFolderPath,
      dataFolderPath: folders.dataFolderPath,
      outputsFolderPath: folders.outputsFolderPath,
      trustedDirectories: config.trustedDirectories,
      authorizedInputPaths: inputPathsOf(chatOptions),
      privateEnvironmentVariableNames: listApplicationPrivateEnvironmentNames(environment, process.env),
      allowedSkillSlugs: host.runtimeSkillCatalog.slugs,
      activeSourceSlugs: [...sourceManager.getActiveSlugs()],
      allSourceSlugs: sourceManager.getAllSources().map(source => source.config.slug),
      hasSourceActivation: host.onSourceActivationRequest !== null,
      permissionManager: host.permissionManager,
      prerequisiteManager,
      sandboxStatus,
      onDebug: (text: string) => host.debug(text),
      isAllowedSkillPackagePath: (path: string) => prerequisiteManager.isRegisteredSkillPackagePath(path),
      isBuiltinSkillPath: (path: string) => prerequisiteManager.isBuiltinSkillPath(path),
    } satisfies PreToolUseContext & Record<string, unknown>
  }

  private audit(
    { tool_name: toolName, tool_use_id: toolUseId }: PreToolUseInput,
    entry: Pick<SecurityAuditInput, 'action' | 'reason' | 'detail'>,
  ): void {
    const { modeSessionId: sessionId } = this.host
    const permissionMode = getPermissionMode(sessionId)
    this.host.emitSecurityAudit({ sessionId, category: 'permission', toolName, toolUseId, permissionMode, ...entry })
  }

  /** The session manager reads this line. */
  private logBlock(toolName: string, reason: string): void {
    const { modeSessionId: sessionId } = this.host
    const { permissionMode, modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(sessionId)
    const changed = { changedBy: lastChangedBy, changedAt: lastChangedAt }
    const block = { sessionId, toolName, effectiveMode: permissionMode, modeVersion, ...changed, reason }
    this.host.debug(`__PERMISSION_BLOCK__${JSON.stringify(block)}`)
  }
}

/** The files that the user gave the turn. */
export const inputPathsOf = ({ fileResources = [] }: ChatOptions): string[] =>
  fileResources.flatMap(({ inputPath }) => inputPath ?? [])
