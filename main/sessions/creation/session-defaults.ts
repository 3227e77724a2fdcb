import type { Workspace } from '../../../common/config/stored-config'
import type { CreateSessionOptions, SessionHeader } from '../../../common/sessions/session-types'
import {
  contextOfConnection,
  type ResolvedBackendContext,
  resolveSessionConnection,
} from '../../agent/creation/backend-context'
import { loadConfigDefaults } from '../../config/config-defaults'
import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET } from '../../config/sessions/session-fields'
import { getDefaultThinkingLevel } from '../../config/stored-config'
import { loadWorkspaceConfig } from '../../config/workspace-config'

type SessionSettings = Omit<CreateSessionOptions, 'branchFromSessionId' | 'branchFromMessageId'> &
  Pick<SessionHeader, 'thinkingLevel'>

/** What a new session begins with: the options, and where they say nothing, what the workspace or the program has. */
export function resolveSessionSettings(
  { rootPath }: Workspace,
  { branchFromSessionId: _session, branchFromMessageId: _message, ...options }: CreateSessionOptions,
): { settings: SessionSettings; context: ResolvedBackendContext } {
  const defaults = loadWorkspaceConfig(rootPath)?.defaults ?? {}
  const { permissionMode, workingDirectory = 'user_default', enabledSourceSlugs, allowedSkillSlugs = [] } = options
  const connection = resolveSessionConnection(options.llmConnection, defaults.defaultLlmConnection)
  const model =
    withoutAlias(options.model || defaults.model) ?? connection?.defaultModel ?? withoutAlias(defaults.model)
  const context = contextOfConnection(connection, model)
  const settings = {
    ...options,
    permissionMode: permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode,
    workingDirectory: resolveFolder(workingDirectory, defaults.workingDirectory),
    thinkingLevel: defaults.thinkingLevel ?? getDefaultThinkingLevel(),
    enabledSourceSlugs: enabledSourceSlugs ?? defaults.enabledSourceSlugs,
    allowedSkillSlugs,
    systemPromptPreset: options.systemPromptPreset?.trim() || DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET,
    model: context.resolvedModel,
  }
  return { settings, context }
}

function resolveFolder(choice: string, workspaceFolder: string | undefined): string | undefined {
  if (choice === 'none') return undefined
  return choice === 'user_default' ? workspaceFolder : choice
}

/** "fast" and "default" name no model, but leave the choice to the connection. */
export const withoutAlias = (model: string | undefined): string | undefined =>
  model && model !== 'fast' && model !== 'default' ? model : undefined
