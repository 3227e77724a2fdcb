/*
 * Assembles the main assistant's system prompt from Markdown sections in a fixed order. Some
 * sections depend on the tools of the turn, a feature flag, the platform or the commit setting.
 * The joined text then passes through two steps: passages about tools that are not offered are
 * removed, and after that the named placeholders get their values.
 */
import { PERMISSION_MODE_CONFIG } from '../../../common/config/permission-modes'
import { FEATURE_FLAGS, getEnv } from '../../config/feature-flags'
import { getDrellisAgentEnvironmentMarker } from './environment-marker'
import { finalFilesRule } from './final-files'
import { fillPlaceholders, joinSections, keepOfferedTools } from './prompt-text'
import identity from './text/02-identity.md'
import coreCapabilities from './text/03-core-capabilities.md'
import finalFiles from './text/04-final-files.md'
import finalFilesInPlace from './text/04-final-files-in-place.md'
import workingRules from './text/04-working-rules.md'
import externalSources from './text/05-external-sources.md'
import skills from './text/06-skills.md'
import runnableAgents from './text/07-runnable-agents.md'
import projectContext from './text/08-project-context.md'
import commandLine from './text/09-command-line.md'
import userPreferences from './text/10-user-preferences.md'
import interaction from './text/11-interaction.md'
import gitConventions from './text/12-git-conventions.md'
import permissionModes from './text/13-permission-modes.md'
import windowsShell from './text/14-windows-shell.md'
import webSearch from './text/15-web-search.md'
import codeDiffs from './text/16-code-diffs.md'
import structuredData from './text/17-structured-data.md'
import llmTool from './text/18-llm-tool.md'
import ownSession from './text/19-own-session.md'
import diagrams from './text/20-diagrams.md'
import htmlPreview from './text/21-html-preview.md'
import sourceTemplates from './text/22-source-templates.md'
import pdfPreview from './text/23-pdf-preview.md'
import imagePreview from './text/24-image-preview.md'
import previewTabs from './text/25-preview-tabs.md'
import documentTools from './text/26-document-tools.md'
import toolMetadata from './text/27-tool-metadata.md'
import developerFeedback from './text/28-developer-feedback.md'

/**
 * The same set of tools decides twice: here over whole sections, and in keepOfferedTools over
 * passages within the text.
 */
interface MainPromptOptions {
  /** The application's tools of this turn, and the agent program's `Skill`. The prompt names no others. */
  offeredTools: ReadonlySet<string>
  /**
   * When absent or empty, the prompt shows the literal `{workspace-root}` instead.
   */
  workspaceRootPath?: string
  /**
   * Absent means yes. With false the section on Git conventions is left out.
   */
  includeCoAuthoredBy?: boolean
}

/** What the main assistant knows of the program around it. */
export function getDrellisAssistantPrompt({
  offeredTools,
  workspaceRootPath,
  includeCoAuthoredBy = true,
}: MainPromptOptions): string {
  const offers = (tool: string) => offeredTools.has(tool)
  // A condition that fails yields false, which joinSections drops without leaving a blank gap.
  // Final files are the exception: one of two texts is put in, so the model learns in either case
  // how to hand over its results.
  const prompt = joinSections([
    getDrellisAgentEnvironmentMarker(),
    identity,
    coreCapabilities,
    offers('present_files') ? finalFiles : finalFilesInPlace,
    workingRules,
    externalSources,
    offers('Skill') && skills,
    offers('runnable_agent_list') && runnableAgents,
    projectContext,
    FEATURE_FLAGS.drellisAgentsCli && commandLine,
    offers('update_user_preferences') && userPreferences,
    interaction,
    includeCoAuthoredBy && gitConventions,
    permissionModes,
    getPlatformShellGuidance(),
    webSearch,
    codeDiffs,
    structuredData,
    offers('call_llm') && llmTool,
    offers('get_session_info') && ownSession,
    diagrams,
    htmlPreview,
    offers('render_template') && sourceTemplates,
    pdfPreview,
    imagePreview,
    previewTabs,
    documentTools,
    toolMetadata,
    offers('send_developer_feedback') && developerFeedback,
  ])
  // The order matters. Tool tags are resolved while the text still holds only placeholders, so a
  // workspace path with `{{name}}` in it is not taken for a template. fillPlaceholders comes last
  // and does not look at inserted values again, so `%YEAR%` in a path stays as it is.
  return fillPlaceholders(keepOfferedTools(prompt, offeredTools), {
    WORKSPACE_ROOT: workspaceRootPath || '{workspace-root}',
    EXPLORE_NAME: PERMISSION_MODE_CONFIG.safe.displayName,
    ASK_NAME: PERMISSION_MODE_CONFIG.ask.displayName,
    EXECUTE_NAME: PERMISSION_MODE_CONFIG['allow-all'].displayName,
    FINAL_FILES_RULE: finalFilesRule(offers('present_files')),
    CO_AUTHOR_ADDRESS: coAuthorAddress(),
    // A clock that was set back must not make the model feel younger than it is.
    YEAR: String(Math.max(2026, new Date().getFullYear())),
  })
}

/**
 * The platform is a parameter so that the Windows text can be asked for on other systems.
 * Elsewhere the result is empty and joinSections drops it.
 */
export const getPlatformShellGuidance = (platform: string = process.platform): string =>
  platform === 'win32' ? windowsShell.trim() : ''

/** KORVANE_CO_AUTHOR_EMAIL: the address in the trailer of commits. The fallback can belong to nobody. */
const coAuthorAddress = (): string => getEnv('KORVANE_CO_AUTHOR_EMAIL')?.trim() || 'noreply@korvane.invalid'
