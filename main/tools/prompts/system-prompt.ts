import { formatPartnerPreferences, formatPreferencesForPrompt } from '../../config/preferences'
import { DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET } from '../../config/sessions/session-fields'
import { debug } from '../../logging/debug-logger'
import { getDigitalHumanSystemPrompt } from './digital-human-prompt'
import { getDrellisAssistantPrompt } from './main-prompt'
import { getProjectContextFilesPrompt } from './project-context-files'
import { formatAgentBasePrompt } from './prompt-sections'
import { fillPlaceholders, joinSections } from './prompt-text'
import miniGuidelines from './text/mini-guidelines.md'
import miniRole from './text/mini-role.md'
import miniWorkspace from './text/mini-workspace.md'

export interface SystemPromptRequest {
  /** "mini" and "runtime" have prompts of their own; everything else gets the main assistant's. */
  preset?: string
  workspaceRootPath: string
  /** The application's tools of this turn, and `Skill` when there are skills. The prompt names no others. */
  offeredTools: ReadonlySet<string>
  workingDirectory?: string
  /** The preferences as the session's first turn found them. Without them, the present ones count. */
  pinnedPreferencesPrompt?: string | null
  /** Absent means yes. */
  includeCoAuthoredBy?: boolean
  /** The user's base prompt, or the role and policy of a digital human. */
  systemPromptAppend?: string
}

/** What an agent reads before everything else, made anew for each turn. */
export async function getSystemPrompt(request: SystemPromptRequest): Promise<string> {
  const { preset, workspaceRootPath, offeredTools, systemPromptAppend } = request
  if (preset === 'mini') {
    debug('[getSystemPrompt] 🤖 Generating MINI agent system prompt for workspace:', workspaceRootPath)
    return getMiniAgentSystemPrompt(workspaceRootPath)
  }
  if (preset === DEFAULT_RUNTIME_SYSTEM_PROMPT_PRESET) {
    const preferences = request.pinnedPreferencesPrompt ?? formatPartnerPreferences()
    return getDigitalHumanSystemPrompt({
      offeredTools,
      preferences,
      runtimePromptAssets: systemPromptAppend,
    })
  }

  const prompt = joinSections([
    getDrellisAssistantPrompt(request),
    request.pinnedPreferencesPrompt ?? formatPreferencesForPrompt(),
    await getProjectContextFilesPrompt(request.workingDirectory),
    formatAgentBasePrompt(systemPromptAppend),
  ])
  debug('[getSystemPrompt] full prompt length:', prompt.length)
  return prompt
}

/** For the agent behind quick edits of the configuration. */
export const getMiniAgentSystemPrompt = (workspaceRootPath?: string): string =>
  joinSections([
    miniRole,
    workspaceRootPath && fillPlaceholders(miniWorkspace, { WORKSPACE_ROOT: workspaceRootPath }),
    miniGuidelines,
  ])
