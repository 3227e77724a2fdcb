/*
 * Builds the text that goes to the model for one user message: current context first, the user's
 * own words last. The permission mode, the session's folders and the writable roots are resolved
 * into effective capabilities, these into a permissions context, and the prompt builder turns
 * that, the folder paths and the state of the sources into parts. Everything is read again on each
 * call, so a mode or source that changed between turns shows up in the next prompt.
 */
import type { FileResourceOperation } from '../../../common/knowledge/file-resources'
import { permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { resolveEffectiveCapabilities } from '../../permissions/context/effective-capabilities'
import { buildPermissionsContext } from '../../permissions/context/permissions-context'
import { getEffectiveWriteRoots } from '../../permissions/fence/paths'
import { getPermissionModeDiagnostics } from '../../permissions/modes/mode-manager'
import { getBashSandboxStatus } from '../../permissions/sandbox/status'
import { canDeliverFiles } from '../../tools/workspace-server/workspace-tool-callbacks'
import { toolProfileOf } from './tool-servers'
import type { TurnHost } from './turn-host'

/** A partner knows who it is from its system prompt, and would else look for files that say it. */
const DIGITAL_HUMAN_RUNTIME_REMINDER = `<system-reminder data-role="digital-human-runtime">
Digital-human system policy and role prompt assets are already injected into the system prompt for this session.
Do not use Glob, Read, Bash, or filesystem search to locate role.md, system.md, identity files, prompt files, or configuration files for identity, role, profession, self-introduction, or runtime policy questions.
Answer those questions from the injected digital-human role prompt and system policy only. If the injected role prompt is empty or insufficient, say the digital-human identity is not configured.
</system-reminder>`

/** The user's text behind everything that changes from turn to turn. A "query" turn learns no paths of the run. */
export function buildTextPrompt(host: TurnHost, text: string, operation?: FileResourceOperation): string {
  const { config, modeSessionId: sessionId, sourceManager } = host
  const isQuery = operation === 'query'
  const diagnostics = getPermissionModeDiagnostics(sessionId)
  // The log line and the capabilities below take the mode from this one reading, so the log names
  // the mode that the prompt was built with.
  const { permissionMode, modeVersion, lastChangedBy, lastChangedAt } = diagnostics
  host.debug(
    `[ModeSnapshot] sessionId=${sessionId} buildTextPrompt mode=${permissionMode} modeVersion=${modeVersion}` +
      ` changedBy=${lastChangedBy} changedAt=${lastChangedAt}`,
  )
  const folders = resolveAgentSessionFolders({ workspaceId: host.runtimeWorkspaceId, sessionId })
  const { plansFolderPath: plans, dataFolderPath: data } = folders
  const { rootPath } = config.workspace
  const writableRoots = collectWritableRoots(host)
  // The allowed write patterns are merged for this workspace and the sources active right now.
  const rules = { workspaceRootPath: rootPath, activeSourceSlugs: [...sourceManager.getActiveSlugs()] }
  // The user's roots go in twice: alone as candidates, and together with the plans and data
  // folders for the sandbox. With the single root /w the sandbox list is /w, plans, data.
  const capabilities = resolveEffectiveCapabilities({
    permissionMode,
    filePermissionMode: config.filePermissionMode ?? 'default',
    sandbox: getBashSandboxStatus(),
    candidateWriteRoots: writableRoots,
    sandboxWriteRoots: [...writableRoots, plans, data],
    allowedWritePatterns: permissionsConfigCache.getMergedConfig(rules).allowedWritePaths,
    sessionFolders: { plans, data },
    runtimeHome: isQuery ? undefined : process.env.KORVANE_RUNTIME_HOME?.trim(),
  })
  const permissionsContext = buildPermissionsContext(capabilities, {
    hideRuntimePaths: isQuery,
    hasFileDelivery: canDeliverFiles(config.systemPromptPreset),
  })
  // Picked by name, so that nothing else from the resolved folders gets into the context parts.
  const { runFolderPath, plansFolderPath, dataFolderPath, outputsFolderPath, uploadsFolderPath } = folders
  const sessionFolders = { runFolderPath, plansFolderPath, dataFolderPath, outputsFolderPath, uploadsFolderPath }
  // Sign-in tools are announced for the 'default' profile only. A "query" turn and the 'runtime'
  // preset have other profiles, so there the flag is false.
  const parts = host.promptBuilder.buildContextParts(
    { ...sessionFolders, permissionsContext, exposeRuntimePaths: !isQuery },
    sourceManager.formatSourceState({ hasSignInTools: toolProfileOf(config, operation) === 'default' }),
  )
  // Added last, so the reminder stands directly before the user's text.
  if (config.systemPromptPreset === 'runtime') parts.push(DIGITAL_HUMAN_RUNTIME_REMINDER)
  // Empty parts are dropped before joining, so they leave no extra blank lines: "a", "", "b"
  // becomes "a", one blank line, "b".
  return [...parts, text].filter(Boolean).join('\n\n')
}

/** The folders that the user opened to the agent. */
const collectWritableRoots = ({ config, workingDirectory }: TurnHost): string[] =>
  getEffectiveWriteRoots(config.workspace.rootPath, workingDirectory, config.trustedDirectories)
