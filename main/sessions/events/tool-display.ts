/*
 * Turns a tool name, and sometimes its input, into the name, description and icon shown for a
 * call. Official names are tried first, then names that begin with "mcp__", then the Skill tool,
 * then the table of built-in tools, and the first branch that applies decides, even when it finds
 * nothing. Sources and skills are loaded from the workspace, and their own configuration supplies
 * the text and icon. A failure on the way is logged and ends like an unknown name, in undefined.
 */
import { getOfficialMcpToolDisplayName } from '../../../common/sessions/official-tool-names'
import type { ToolDisplayMeta } from '../../../common/sessions/session-types'
import { isEmoji } from '../../config/files/icons'
import { loadSkillBySlug } from '../../config/skills/merged-skills'
import { loadSource } from '../../config/sources/sources'
import { encodeIconToDataUrlAsync, resizeIconBuffer } from '../../desktop/images'
import { sessionLog } from '../session-platform'
import { parseMcpToolName, toolBaseName } from './tool-names'

/**
 * The keys are the tool part of names such as "mcp__session__call_llm". Being a Map, it finds
 * nothing for a name like "constructor", which a plain object would inherit.
 */
const SESSION_TOOL_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    SubmitPlan: 'Submit Plan',
    call_llm: 'LLM Query',
    config_validate: 'Validate Config',
    skill_validate: 'Validate Skill',
    mermaid_validate: 'Validate Mermaid',
    source_test: 'Test Source',
    source_oauth_trigger: 'OAuth',
    source_google_oauth_trigger: 'Google Auth',
    source_slack_oauth_trigger: 'Slack Auth',
    source_microsoft_oauth_trigger: 'Microsoft Auth',
    source_credential_prompt: 'Enter Credentials',
    transform_data: 'Transform Data',
    render_template: 'Render Template',
    update_user_preferences: 'Update Preferences',
    send_developer_feedback: 'Send Feedback',
    browser_tool: 'Browser',
  }),
)

const BUILT_IN_TOOL_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    Read: 'Read',
    Write: 'Write',
    Edit: 'Edit',
    Bash: 'Terminal',
    Grep: 'Search',
    Glob: 'Find Files',
    Task: 'Agent',
    Agent: 'Agent',
    WebFetch: 'Fetch URL',
    WebSearch: 'Web Search',
    TodoWrite: 'Update Todos',
    NotebookEdit: 'Edit Notebook',
    KillShell: 'Kill Shell',
    TaskOutput: 'Task Output',
  }),
)

/**
 * Passes undefined through, so that a failed table lookup stays a miss and callers can go on to
 * the next choice.
 */
const native = (displayName: string | undefined): ToolDisplayMeta | undefined =>
  displayName === undefined ? undefined : { displayName, category: 'native' }

/** Only tools of the program's own remote servers have such a name. */
export const officialToolDisplayMeta = (toolName: string): ToolDisplayMeta | undefined =>
  native(getOfficialMcpToolDisplayName(toolName))

/** How the pages show a call of the tool. Nothing for a tool that nobody knows. */
export async function resolveToolDisplayMeta(
  toolName: string,
  toolInput: Record<string, unknown> | undefined,
  workspaceRootPath: string,
): Promise<ToolDisplayMeta | undefined> {
  const official = officialToolDisplayMeta(toolName)
  if (official) return official
  try {
    // The await matters in both returns: without it a rejected promise would leave the try block
    // and miss the catch below.
    if (toolName.startsWith('mcp__')) return await describeServerTool(toolName, workspaceRootPath)
    if (toolName === 'Skill') return await describeSkill(toolInput?.skill, workspaceRootPath)
  } catch (error) {
    // A damaged source or skill costs only the nicer name.
    sessionLog.warn(`Failed to describe the tool ${toolName}:`, error)
    return undefined
  }
  // The base name ignores case and prefix, but the table needs the exact spelling: "Bash" gives
  // "Terminal", "bash" gives nothing.
  return native(toolBaseName(toolName) === 'browser_tool' ? 'Browser Tool' : BUILT_IN_TOOL_NAMES.get(toolName))
}

async function describeServerTool(toolName: string, workspaceRootPath: string): Promise<ToolDisplayMeta | undefined> {
  const { server, tool } = parseMcpToolName(toolName) ?? {}
  if (server === undefined || tool === undefined) return undefined
  // A tool of this server that the table lacks isn't given up yet; it goes on to the source lookup
  // with "session" as the slug.
  const ownTool = server === 'session' ? native(SESSION_TOOL_NAMES.get(tool)) : undefined
  if (ownTool) return ownTool
  // All REST APIs can share one server, whose tools carry the source's name.
  const slug = server === 'api-bridge' && tool.startsWith('api_') ? tool.slice('api_'.length) : server
  // For "mcp__api-bridge__api_weather" the slug is "weather"; for "mcp__github__list_issues" it is
  // "github".
  const source = loadSource(workspaceRootPath, slug)
  if (!source) return undefined
  const { name, tagline, icon } = source.config
  const iconDataUrl = await iconOf(source.iconPath, icon)
  return { displayName: name, description: tagline, iconDataUrl, category: 'source' }
}

async function describeSkill(skillName: unknown, workspaceRootPath: string): Promise<ToolDisplayMeta | undefined> {
  if (typeof skillName !== 'string' || !skillName) return undefined
  // Drops a qualifier before the last colon: "team:review" loads "review". Without a colon
  // lastIndexOf gives -1, so the slice starts at 0 and keeps the whole name.
  const skill = loadSkillBySlug(workspaceRootPath, skillName.slice(skillName.lastIndexOf(':') + 1))
  if (!skill) return undefined
  const { name, description, icon } = skill.metadata
  return { displayName: name, description, iconDataUrl: await iconOf(skill.iconPath, icon), category: 'skill' }
}

/**
 * An icon file wins over the configured icon. An emoji is returned as it stands, so the
 * iconDataUrl of a caller can hold an emoji instead of a data URL; other icon text is dropped.
 */
async function iconOf(iconPath: string | undefined, icon: string | undefined): Promise<string | undefined> {
  if (iconPath) return encodeIconToDataUrlAsync(iconPath, { resize: resizeIconBuffer })
  return icon && isEmoji(icon) ? icon : undefined
}
