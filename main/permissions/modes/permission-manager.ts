/*
 * Keeps what a session's user allowed for good and answers whether a command, path, tool, endpoint
 * or domain is among it. An answered prompt enters through recordAlwaysAllow, which picks the kind
 * of approval by the prompt's type. The manager notes it in memory first and then, where kind and
 * scope permit, adds a rule to the workspace. Tool calls are judged apart from these sets, by the
 * session's mode and the permission rules. The mode isn't stored here: it is looked up by session
 * id whenever it is needed.
 */
import { resolve } from 'node:path'
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { ApprovalScope, PermissionPromptType } from '../../../common/sessions/session-requests'
import { redactCommandText } from '../../../platform/journal/command-credentials'
import { type PermissionsContext, permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import {
  addWorkspaceAllowedApiEndpoint,
  addWorkspaceAllowedBashCommand,
  addWorkspaceAllowedMcpTool,
  addWorkspaceAllowedWritePath,
  normalizeApiEndpointMethod,
} from '../../config/permission-rules/workspace-rules'
import { createLogger } from '../../logging/debug-logger'
import type { ApprovalKind, ApprovalLookup, ToolInput } from '../checks/check-types'
import { getBashRejectionReason } from '../commands/rejection'
import { formatBashRejectionMessage } from '../commands/rejection-text'
import { expandHome } from '../commands/write-paths'
import { getNetworkCommandHost } from '../prompts/network-command'
import { isApiEndpointAllowed, shouldAllowToolInMode } from './explore-rules'
import { cyclePermissionMode, getPermissionMode, setPermissionMode } from './mode-manager'
import type { ToolPermissionResult } from './mode-types'

const log = createLogger('permissions')

/** Never remembered, since the same words can do harm the next time. */
const DANGEROUS_COMMANDS: ReadonlySet<string> = new Set(
  ['rm', 'rmdir', 'sudo', 'su', 'chmod', 'chown', 'chgrp', 'mv', 'cp', 'dd', 'mkfs', 'fdisk', 'parted', 'kill'].concat(
    ['killall', 'pkill', 'reboot', 'shutdown', 'halt', 'poweroff', 'curl', 'wget', 'ssh', 'scp', 'rsync'],
    ['git push', 'git reset', 'git rebase', 'git checkout'],
  ),
)

export interface PermissionManagerConfig {
  workspaceId: string
  sessionId: string
  /** Approvals are kept for later sessions in the rules of this workspace. */
  workspaceRootPath?: string
  /**
   * Stands in for a missing workspace root when rules are looked up, but no approval is ever
   * written to it.
   */
  workingDirectory?: string
  plansFolderPath?: string
  dataFolderPath?: string
}

/** One session's mode and what its user allowed always. */
export class PermissionManager implements ApprovalLookup {
  private readonly config: PermissionManagerConfig
  /** What was approved as each kind. */
  private readonly approvals: Readonly<Record<ApprovalKind, Set<string>>> = {
    command: new Set(),
    path: new Set(),
    tool: new Set(),
    endpoint: new Set(),
  }
  /** All of it together, in lower case. */
  private readonly allowedTexts = new Set<string>()
  private readonly allowedDomains = new Set<string>()

  constructor(config: PermissionManagerConfig) {
    // The copy lets the update methods change folders without touching the caller's object.
    this.config = { ...config }
  }

  getPermissionMode(): PermissionMode {
    return getPermissionMode(this.config.sessionId)
  }

  setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.config.sessionId, mode)
  }

  cyclePermissionMode(enabledModes?: readonly PermissionMode[]): PermissionMode {
    return cyclePermissionMode(this.config.sessionId, enabledModes)
  }

  getSessionId(): string {
    return this.config.sessionId
  }

  /** Without active sources: their rules play no part here. */
  getPermissionsContext(): PermissionsContext {
    return { workspaceRootPath: this.config.workspaceRootPath ?? this.config.workingDirectory ?? '' }
  }

  updateWorkingDirectory(path: string): void {
    this.config.workingDirectory = path
  }

  updatePlansFolderPath(path: string): void {
    this.config.plansFolderPath = path
  }

  /** The first word of a command, behind "sudo". */
  getBaseCommand(command: string): string {
    return getCommandWords(command)[0] ?? ''
  }

  /** Takes a whole command too: some commands are dangerous only with their second word. */
  isDangerousCommand(baseCommand: string): boolean {
    // In lower case "RM" matches too. "git push origin" gives "git" and "push": "git" alone isn't
    // listed, but "git push" is.
    const [name = '', second = ''] = getCommandWords(baseCommand.toLowerCase())
    return DANGEROUS_COMMANDS.has(name) || DANGEROUS_COMMANDS.has(`${name} ${second}`)
  }

  extractDomainFromNetworkCommand(command: string): string | undefined {
    return getNetworkCommandHost(command)
  }

  /**
   * With a kind, only approvals of that kind count, and all but paths must match in case. Without
   * one, the text is sought among all kinds in lower case: once the command "npm test" is
   * approved, "NPM test" is found without a kind, but not as a "command".
   */
  isCommandWhitelisted(text: string, kind?: ApprovalKind): boolean {
    if (!kind) return this.allowedTexts.has(text.trim().toLowerCase())
    return this.approvals[kind].has(kind === 'path' ? comparablePath(text) : text.trim())
  }

  /**
   * The whole name must match: an approval of "example.com" doesn't cover "api.example.com".
   */
  isDomainWhitelisted(domain: string): boolean {
    return this.allowedDomains.has(domain.toLowerCase())
  }

  whitelistCommand(text: string, scope?: ApprovalScope): void {
    const command = text.trim()
    if (!command) return
    // Comes before the look for keys, so that a command with a key in it is still remembered for
    // this session.
    this.remember('command', command)
    // A rule stands in clear for as long as the workspace lives. With a key in it, the next session asks again.
    if (redactCommandText(command) !== command) return
    this.addWorkspaceRule(scope, root => addWorkspaceAllowedBashCommand(root, command))
  }

  /** Only the tools of servers have rules in a workspace. */
  whitelistTool(text: string, scope?: ApprovalScope): void {
    const toolName = text.trim()
    if (!toolName) return
    this.remember('tool', toolName)
    if (toolName.startsWith('mcp__')) this.addWorkspaceRule(scope, root => addWorkspaceAllowedMcpTool(root, toolName))
  }

  /**
   * A lookup of kind "endpoint" must spell its text as the key is built here: the normalized
   * method, one space, the trimmed path. If either part is missing, nothing is remembered.
   */
  whitelistApiEndpoint(methodText: string, pathText: string, scope?: ApprovalScope): void {
    const method = normalizeApiEndpointMethod(methodText)
    const path = pathText.trim()
    if (!method || !path) return
    this.remember('endpoint', `${method} ${path}`)
    this.addWorkspaceRule(scope, root => addWorkspaceAllowedApiEndpoint(root, method, path))
  }

  whitelistWritePath(text: string, scope?: ApprovalScope): void {
    if (!text.trim()) return
    const path = resolvePath(text)
    // Two forms are kept: the text as given for lookups without a kind, and the resolved path in
    // lower case for those with one. So "/tmp/a/../B" is found as the path "/tmp/b".
    this.remember('path', text.trim(), comparablePath(text))
    // The workspace keeps patterns, and the user allowed one file.
    if (!/[*?]/.test(path)) this.addWorkspaceRule(scope, root => addWorkspaceAllowedWritePath(root, path))
  }

  /** For this session only. */
  whitelistDomain(domain: string): void {
    this.allowedDomains.add(domain.toLowerCase())
  }

  /**
   * Empties the session's memory only. Rules already added to the workspace stay, and so does the
   * mode.
   */
  clearWhitelists(): void {
    for (const approved of [...Object.values(this.approvals), this.allowedTexts, this.allowedDomains]) approved.clear()
  }

  /**
   * Holds approved texts of every kind, not just commands, in lower case. It is a copy, so
   * changing it approves nothing.
   */
  getWhitelistedCommands(): Set<string> {
    return new Set(this.allowedTexts)
  }

  getWhitelistedDomains(): Set<string> {
    return new Set(this.allowedDomains)
  }

  /**
   * The approvals held in memory play no part in this result, which rests on the mode, the folders
   * and the permission rules.
   */
  evaluateToolCall(toolName: string, input: ToolInput): ToolPermissionResult {
    const { sessionId, plansFolderPath, dataFolderPath } = this.config
    const mode = this.getPermissionMode()
    const permissionsContext = this.getPermissionsContext()
    const result = shouldAllowToolInMode(toolName, input, mode, { plansFolderPath, dataFolderPath, permissionsContext })
    if (result.allowed) log.debug('Tool allowed', { sessionId, mode, toolName })
    else log.warn('Tool blocked', { sessionId, mode, toolName, reason: result.reason, input })
    return result
  }

  /** Why Explore refuses a command. */
  checkBashCommand(command: string): string | undefined {
    // No text therefore means either that the command passes in Explore or that the session is in
    // another mode.
    if (this.getPermissionMode() !== 'safe') return undefined
    const rules = permissionsConfigCache.getMergedConfig(this.getPermissionsContext())
    const rejection = getBashRejectionReason(command, rules)
    return rejection ? formatBashRejectionMessage(rejection, rules) : undefined
  }

  /**
   * Looks at the mode and the command's first two words, not at earlier approvals. In Explore the
   * answer is false as well, since checkBashCommand speaks for that mode.
   */
  requiresBashPermission(command: string): boolean {
    return this.getPermissionMode() === 'ask' && this.isDangerousCommand(command)
  }

  isApiEndpointAllowed(method: string, path: string): boolean {
    return isApiEndpointAllowed(method, path, this.getPermissionsContext())
  }

  private remember(kind: ApprovalKind, text: string, key = text): void {
    this.approvals[kind].add(key)
    this.allowedTexts.add(text.toLowerCase())
  }

  /**
   * A missing scope counts as lasting: only "session" holds the rule back. Without a workspace
   * root there is nowhere to keep one, and the approval lives in memory alone.
   */
  private addWorkspaceRule(scope: ApprovalScope | undefined, add: (workspaceRootPath: string) => void): void {
    if (scope !== 'session' && this.config.workspaceRootPath) add(this.config.workspaceRootPath)
  }
}

/**
 * "sudo rm -rf x" gives "rm" and "-rf". A bare "sudo" stays, because the pattern needs a space
 * behind it, and so it still counts as dangerous. Blank text gives one empty word.
 */
const getCommandWords = (command: string): string[] =>
  command
    .trim()
    .replace(/^sudo\s+/, '')
    .split(/\s+/, 2)

const resolvePath = (path: string): string => resolve(expandHome(path.trim()))

const comparablePath = (path: string): string => resolvePath(path).toLowerCase()

/** What the user was asked. */
export interface AnsweredPrompt {
  toolName: string
  /** The command, path, tool or endpoint that was approved. */
  command: string
  promptType?: PermissionPromptType
}

/** Remembers that the user allowed always what a prompt asked for. */
export function recordAlwaysAllow(
  manager: PermissionManager,
  { toolName, command, promptType }: AnsweredPrompt,
  scope?: ApprovalScope,
): void {
  if (promptType === 'file_write') manager.whitelistWritePath(command, scope)
  else if (promptType === 'mcp_mutation') manager.whitelistTool(command || toolName, scope)
  else if (promptType === 'api_mutation') {
    // "PUT /items/1" gives "PUT" and "/items/1". A single word is taken for the method and leaves
    // the path empty, so whitelistApiEndpoint remembers nothing.
    const [method = '', ...path] = command.trim().split(/\s+/)
    manager.whitelistApiEndpoint(method || 'POST', path.join(' '), scope)
  } else if (promptType !== 'admin_approval') {
    // Administrator approvals go through the broker, which remembers them for minutes at most.
    recordCommand(manager, command, scope)
  }
}

/**
 * Downloads come first because "curl" and "wget" are also on the dangerous list and would
 * otherwise never be remembered. They are kept together with their host, and not at all if no host
 * is found. Other dangerous commands are dropped silently, so the user is asked again.
 */
function recordCommand(manager: PermissionManager, command: string, scope?: ApprovalScope): void {
  if (['curl', 'wget'].includes(manager.getBaseCommand(command))) {
    const domain = manager.extractDomainFromNetworkCommand(command)
    if (!domain) return
    manager.whitelistDomain(domain)
    manager.whitelistCommand(command, scope)
  } else if (!manager.isDangerousCommand(command)) {
    manager.whitelistCommand(command, scope)
  }
}
