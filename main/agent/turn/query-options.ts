/*
 * Gathers the settings of one attempt from the host, the turn and the chat options, and builds the
 * tool gate that goes with them. The order matters: folders exist before the sandbox opens them,
 * tool servers are filtered before the system prompt hears of their tools, and the gate comes last
 * because it needs the sandbox's room. The smaller functions choose model, working folder and
 * conversation to resume, or write audit entries. As each attempt calls this anew, a retry sees
 * the host's state as the recovery left it.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { isNativeFullAccess, type PermissionMode } from '../../../common/config/permission-modes'
import type { BashSandboxStatus, SecurityAuditInput } from '../../../common/config/permissions'
import { getModelContextWindow } from '../../../common/model-catalogue'
import type { ManagedSettings, QueryOptions } from '../../../platform/agent-sdk/types'
import { redactCredentialText } from '../../../platform/journal/redaction'
import { getDefaultOptions } from '../../config/agent-program/default-options'
import { getLlmConnection } from '../../config/llm/llm-connections'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { getKorvaneContentHome, getSessionPath } from '../../config/sessions/session-folders'
import { FIRST_CHANGING_SECTION } from '../../digital-humans/runtime/turn-prompt'
import { prepareCommandPackages } from '../../environments/command-packages'
import { log } from '../../logging/product-log'
import { listApplicationPrivateEnvironmentNames } from '../../permissions/checks/private-environment'
import { getPermissionMode } from '../../permissions/modes/mode-manager'
import {
  buildDisallowedTools,
  filterMcpServers,
  summarizeToolPolicy,
  type ToolPolicyOptions,
} from '../../permissions/policy/tool-policy'
import { buildManagedSandboxSettings, buildSandboxSettings } from '../../permissions/sandbox/settings'
import { getBashSandboxStatus, statusForTurn } from '../../permissions/sandbox/status'
import { getSystemPrompt } from '../../tools/prompts/system-prompt'
import type { ChatOptions } from '../backend/backend-types'
import { resolveClaudeThinkingOptions } from '../backend/thinking-options'
import type { RunningTurn } from './running-turn'
import { inputPathsOf, ToolCallGate } from './tool-call-gate'
import { buildToolServers, listOwnTools } from './tool-servers'
import { buildTurnEnvironment } from './turn-environment'
import { buildTurnHooks, createPermissionCallback } from './turn-hooks'
import type { PinnedPreferences, TurnHost } from './turn-host'

/** Everything that the agent program needs for one attempt. The permission mode of now holds to its end. */
export async function buildQueryOptions(
  host: TurnHost,
  turn: RunningTurn,
  chatOptions: ChatOptions,
  preferences: PinnedPreferences,
): Promise<{ options: QueryOptions; gate: ToolCallGate }> {
  const { config, modeSessionId: sessionId } = host
  const filePermissionMode = config.filePermissionMode ?? 'default'
  // Read once, before the first await, and handed to the policy, the audits, the sandbox and the
  // permission callback, so that these agree even if the user switches the mode while this
  // function waits.
  const mode = getPermissionMode(sessionId)
  const mini = host.getMiniAgentConfig()
  const policy: ToolPolicyOptions = {
    mode,
    surface: mini.enabled ? 'mini' : 'desktop',
    miniAllowedTools: mini.tools,
    miniMcpServerKeys: mini.mcpServerKeys,
    fileResourceOperation: chatOptions.fileResourceOperation,
  }
  const folders = resolveAgentSessionFolders({ workspaceId: host.runtimeWorkspaceId, sessionId })
  const { runFolderPath, plansFolderPath, dataFolderPath, outputsFolderPath, uploadsFolderPath, runtimeFolderPath } =
    folders
  // A sandbox can only open folders that exist, and a command could put a link in the place of a missing one.
  for (const folder of [plansFolderPath, dataFolderPath, outputsFolderPath, uploadsFolderPath, runtimeFolderPath]) {
    // The recursive option also accepts a folder that is already there, so a second attempt can
    // pass here again.
    mkdirSync(folder, { recursive: true })
  }
  // The audit gets this status as it is, while the gate gets it through statusForTurn, which also
  // takes the file permission mode into account.
  const sandboxStatus = getBashSandboxStatus()
  const managedSettings = buildManagedSandboxSettings()
  // Both audits are written before the tool servers are built, so they are on record even if a
  // later step throws. A retry writes them again.
  auditPolicy(host, policy)
  auditSandbox(host, mode, sandboxStatus, managedSettings)

  const { runtimeSkillPlugin } = host
  const hasSkills = runtimeSkillPlugin.skillSlugs.length > 0
  // The filter has to run before the tools are listed below. Otherwise the system prompt would be
  // built for tools whose servers the policy takes away.
  const mcpServers = filterMcpServers(await buildToolServers(host, chatOptions, folders, turn.temporaryFolder), policy)
  // Skill doesn't come from a tool server, so it is added by hand, and only when the plugin has at
  // least one skill. The same condition decides below whether the plugin is loaded.
  const offeredTools = new Set([...listOwnTools(mcpServers), ...(hasSkills ? ['Skill'] : [])])
  const systemPrompt = await buildSystemPrompt(host, offeredTools, preferences)
  const environment = buildTurnEnvironment(config, chatOptions)
  const cwd = chooseWorkingFolder(host)
  const launch = getDefaultOptions(environment)
  // Needed before the sandbox settings: the packages' folder is among the folders given to the
  // sandbox, and their variables go into its commandVariables.
  const packages = prepareCommandPackages(host.runtimeWorkspaceId, filePermissionMode, launch.env)
  const sandbox = buildSandboxSettings({
    mode,
    filePermissionMode,
    workspaceRootPath: config.workspace.rootPath,
    workingDirectory: host.workingDirectory,
    trustedDirectories: config.trustedDirectories,
    sessionFolderPaths: [
      runFolderPath,
      plansFolderPath,
      dataFolderPath,
      outputsFolderPath,
      uploadsFolderPath,
      packages.folder,
    ],
    // What the program puts into the run for itself, it later trusts.
    readOnlyPaths: [runtimeFolderPath, ...inputPathsOf(chatOptions)],
    sandboxStatus,
    temporaryFolder: turn.temporaryFolder,
    neededFolders: [
      process.execPath,
      launch.env.DRELLIS_APP_ROOT,
      launch.env.DRELLIS_RESOURCES_PATH,
      getKorvaneContentHome(),
    ],
  })
  // The gate gets the same working folder and the same sandbox room as the program, so that its
  // judgement of a call rests on what the call will meet.
  const gate = new ToolCallGate(host, turn, {
    chatOptions,
    environment,
    sandboxStatus: statusForTurn(sandboxStatus, filePermissionMode),
    toolCwd: cwd,
    room: sandbox.room,
  })
  // Later keys win in this literal. The launch defaults come first, so the thinking, resume and
  // permission options and the keys written out below replace defaults of the same name.
  const options: QueryOptions = {
    ...launch,
    ...resolveClaudeThinkingOptions(host.getThinkingLevel(), host.getModel(), mini.minimizeThinking),
    ...resumeOptions(host),
    ...permissionOptions(),
    model: chooseModel(host),
    cwd,
    systemPrompt,
    systemPromptChangesAt: FIRST_CHANGING_SECTION,
    includePartialMessages: true,
    tools: mini.enabled ? [...mini.tools] : { type: 'preset', preset: 'claude_code' },
    disallowedTools: buildDisallowedTools(policy),
    mcpServers,
    plugins: hasSkills ? [{ type: 'local', path: runtimeSkillPlugin.path }] : [],
    sandbox: {
      ...sandbox,
      privateVariables: listApplicationPrivateEnvironmentNames(environment, launch.env),
      commandVariables: packages.variables,
    },
    managedSettings,
    hooks: buildTurnHooks(host, gate),
    canUseTool: createPermissionCallback(host, mode),
    // A function rather than a list, so the gate is asked at the moment the program wants to know.
    readableFiles: paths => gate.readableFiles(paths),
    stderr: chunk => keepErrorOutput(host, turn, chunk),
    abortController: turn.abortController,
  }
  // The gate goes back together with the options because the hooks are bound to this very one, and
  // relayEvents later asks it which calls it refused.
  return { options, gate }
}

async function buildSystemPrompt(
  host: TurnHost,
  offeredTools: ReadonlySet<string>,
  preferences: PinnedPreferences,
): Promise<QueryOptions['systemPrompt']> {
  const { workspace, session, systemPromptPreset, systemPromptAppend } = host.config
  const text = await getSystemPrompt({
    pinnedPreferencesPrompt: preferences.prompt,
    workspaceRootPath: workspace.rootPath,
    workingDirectory: session?.workingDirectory,
    preset: systemPromptPreset,
    offeredTools,
    includeCoAuthoredBy: preferences.includeCoAuthoredBy,
    systemPromptAppend,
  })
  // These two presets replace the program's own prompt altogether. With another preset, or none,
  // the text is appended to the claude_code prompt.
  const isWholePrompt = systemPromptPreset === 'mini' || systemPromptPreset === 'runtime'
  return isWholePrompt ? text : { type: 'preset', preset: 'claude_code', append: text }
}

/**
 * The session's own conversation comes before the branch's parent. With no own id, parent p and
 * turn t, the result is resume p, forkSession true and resumeSessionAt t; without a turn the last
 * key is left out and the fork takes the whole parent. With neither, a new conversation begins.
 */
function resumeOptions({ sessionId, branchOrigin }: TurnHost) {
  if (sessionId) return { resume: sessionId }
  if (!branchOrigin) return {}
  const { sdkSessionId, sdkTurnId } = branchOrigin
  return { resume: sdkSessionId, forkSession: true, ...(sdkTurnId && { resumeSessionAt: sdkTurnId }) }
}

/** The agent program refuses to skip its questions for an administrator; the permission callback answers them then. */
const permissionOptions = () =>
  process.geteuid?.() === 0
    ? {}
    : { permissionMode: 'bypassPermissions' as const, allowDangerouslySkipPermissions: true }

/**
 * Compared for equality in chooseModel, so a model with any other window size, even a larger one,
 * gets no suffix.
 */
const MILLION_TOKENS = 1_000_000

/** The suffix asks for the long context window, which only the provider's own endpoint has. */
function chooseModel(host: TurnHost): string {
  const { enable1MContext, connectionSlug } = host.config
  // A suffix already in the name is taken off first, so the catalogue is asked for the bare name
  // and the suffix can't appear twice: "m [1M]" becomes "m", and leaves as "m[1m]" only if all
  // conditions hold.
  const model = host.getModel().replace(/\s*\[1m\]\s*$/i, '')
  // A base address of nothing but spaces counts as none, and so does a connection that can't be
  // found.
  const hasOwnEndpoint = Boolean(connectionSlug && getLlmConnection(connectionSlug)?.baseUrl?.trim())
  // The setting is on unless it is explicitly false; undefined leaves the long window allowed.
  const isLong = enable1MContext !== false && !hasOwnEndpoint && getModelContextWindow(model) === MILLION_TOKENS
  return isLong ? `${model}[1m]` : model
}

/** The user may have moved or removed the folder since; the program would not even start there. */
function chooseWorkingFolder({ config, modeSessionId, branchOrigin }: TurnHost): string {
  // While a fork is pending, the parent's folder goes before the session's own. An empty string is
  // passed over like a missing value.
  const chosen = branchOrigin?.sdkCwd || config.session?.sdkCwd
  if (chosen && existsSync(chosen)) return chosen
  const contentFolder = getSessionPath(config.workspace.rootPath, modeSessionId)
  // Created here if need be, so the returned folder exists on both paths.
  mkdirSync(contentFolder, { recursive: true })
  return contentFolder
}

/**
 * The turn keeps the chunk as it came, while the debug, stderr and log lines share one trimmed and
 * redacted text.
 */
function keepErrorOutput(host: TurnHost, turn: RunningTurn, chunk: string): void {
  turn.keepStderr(chunk)
  const line = `[SDK stderr] ${redactCredentialText(chunk.trim())}`
  host.debug(line)
  process.stderr.write(`${line}\n`)
  log.info(line)
}

/**
 * Writes one entry for both kinds of hidden things, or none if nothing is hidden. Tools A and B
 * with server s give "SDK tools: A, B | MCP servers: s"; a kind without names is filtered out, so
 * no label stands alone.
 */
function auditPolicy(host: TurnHost, policy: ToolPolicyOptions): void {
  const { surface, disallowedTools, hiddenMcpServers } = summarizeToolPolicy(policy)
  const hidden = [
    { label: 'SDK tools', names: disallowedTools },
    { label: 'MCP servers', names: hiddenMcpServers },
  ].filter(({ names }) => names.length > 0)
  if (hidden.length === 0) return
  host.emitSecurityAudit({
    sessionId: host.modeSessionId,
    category: 'visibility',
    action: 'tool_hidden',
    permissionMode: policy.mode,
    detail: hidden.map(({ label, names }) => `${label}: ${names.join(', ')}`).join(' | '),
    metadata: { surface, sdkToolCount: disallowedTools.length, mcpServerCount: hiddenMcpServers.length },
  })
}

/**
 * Can write two entries, since the managed domains and the state of the sandbox are judged
 * independently of each other.
 */
function auditSandbox(
  host: TurnHost,
  permissionMode: PermissionMode,
  { status, backend, platform, reason }: BashSandboxStatus,
  managedSettings: ManagedSettings | undefined,
): void {
  const audit = (entry: Pick<SecurityAuditInput, 'action' | 'reason' | 'detail' | 'metadata'>) =>
    host.emitSecurityAudit({ sessionId: host.modeSessionId, category: 'sandbox', permissionMode, ...entry })
  // Without managed settings the list is empty, and no policy entry is written.
  const domains = managedSettings?.sandbox.network.allowedDomains ?? []
  if (domains.length > 0) {
    audit({
      action: 'managed_policy_applied',
      detail: `Managed sandbox network domains: ${domains.join(', ')}`,
      metadata: { allowManagedDomainsOnly: true, domainCount: domains.length },
    })
  }
  const metadata = { backend, platform }
  // Asked before the status, so that a sandbox left out by choice is recorded as bypassed and not
  // as degraded. An enforced sandbox without full access leaves no entry from this branch.
  if (isNativeFullAccess(permissionMode, host.config.filePermissionMode ?? 'default')) {
    const detail = 'Execute + Full Access selected native host execution; hard Host guards remain.'
    audit({ action: 'sandbox_bypassed', detail, metadata })
  } else if (status !== 'enforced') {
    audit({ action: 'sandbox_degraded', reason, metadata })
  }
}
