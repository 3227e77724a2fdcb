/*
 * Checks the assembled system prompts as a model would get them, mostly by their second-level
 * headings. The first group covers the main prompt: its order of sections, its placeholders, the
 * tools it names and the examples it shows. The second covers the presets and how optional parts
 * are added to them. The real section texts are used, so an edit to their wording can break a test
 * here.
 */
import mermaid from 'mermaid'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { SESSION_TOOL_FLAGS } from '../../../common/session-tool-flags'
import { getDrellisAssistantPrompt, getPlatformShellGuidance } from './main-prompt'
import { getMiniAgentSystemPrompt, getSystemPrompt } from './system-prompt'

// Hoisted code runs before the imports, so a module that reads this variable while loading finds
// it set. A value that is already there is kept.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
/**
 * Sets the flag for one test; the hook below takes it back.
 */
const commandLine = (state: 'on' | 'off') => vi.stubEnv('DRELLIS_FEATURE_DRELLIS_AGENTS_CLI', state)
afterEach(() => {
  vi.unstubAllEnvs()
})

/**
 * Only lines with exactly two hash signs count, without the signs.
 */
const headings = (prompt: string) => [...prompt.matchAll(/^## (.+)$/gm)].map(([, heading]) => heading)

/** As if every service and skill were there. */
const offeredTools: ReadonlySet<string> = new Set([
  ...SESSION_TOOL_FLAGS.map(({ name }) => name),
  ...['Skill', 'present_files', 'app_catalog', 'workflow_plan', 'workflow_start', 'workflow_status'],
  ...['schedule_app_task', 'schedule_prompt_task', 'knowledge_query', 'knowledge_ingest', 'knowledge_lint'],
  ...['list', 'update', 'delete', 'run'].map(action => `scheduled_task_${action}`),
])
/** A step of a plan. */
const STEPS = new Set(['for_each_app_run'])

/**
 * The headings when neither the command line, nor commits, nor developer feedback have a section.
 * The test below cuts this list by position, so a new entry among the first six shifts its slices.
 */
const ALWAYS = [
  'External Sources',
  'Skills',
  'Runnable Agents',
  'Project Context',
  'User preferences',
  'Interaction Guidelines',
  'Permission Modes',
  'Web Search',
  'Code Diffs and Visualization',
  'Structured Data (Tables & Spreadsheets)',
  'LLM Tool (`call_llm`)',
  'Session Self-Management',
  'Diagrams and Visualization',
  'HTML Preview',
  'Source Templates',
  'PDF Preview',
  'Image Preview',
  'Multiple Items (Tabs)',
  'Document Tools',
  'Tool Metadata',
]

describe('the main prompt', () => {
  it('has its sections in order, with and without those that depend on something', () => {
    commandLine('off')
    const fewer = {
      includeCoAuthoredBy: false,
      offeredTools: new Set([...offeredTools].filter(name => name !== 'send_developer_feedback')),
    }
    expect(headings(getDrellisAssistantPrompt(fewer))).toEqual(ALWAYS)
    commandLine('on')
    // The command line belongs after the fourth entry, `Project Context`, and the Git conventions
    // after the sixth, `Interaction Guidelines`.
    const all = [
      ...ALWAYS.slice(0, 4),
      'Drellis Agent CLI',
      ...ALWAYS.slice(4, 6),
      'Git Conventions',
      ...ALWAYS.slice(6),
    ]
    expect(headings(getDrellisAssistantPrompt({ offeredTools }))).toEqual([...all, 'Developer Feedback'])
    expect(getPlatformShellGuidance('win32')).toMatch(/^## Windows Shell Guidance\n/)
  })

  it('names the folders of the workspace as they are', () => {
    // Each part would break a careless replacement: `$&` stands for the match in a replacement
    // string, `%YEAR%` would be filled by a second pass, and `{{name}}` would vanish if tags were
    // resolved after the path was put in.
    const root = '/home/ann/$& %YEAR% {{name}}'
    expect(getDrellisAssistantPrompt({ offeredTools, workspaceRootPath: root })).toContain(`\`${root}/agents/{slug}/\``)
    const prompt = getDrellisAssistantPrompt({ offeredTools })
    expect(prompt).toContain('`{workspace-root}/agents/{slug}/`')
    // No placeholder or tag may be left over, and no removed passage may leave a double blank
    // line.
    expect(prompt).not.toMatch(/%[A-Z_]+%|\{\{|\n\n\n/)
  })

  it('names only tools that the turn offers', () => {
    // Takes lower-case names with an underscore, directly before a backtick or an opening
    // parenthesis. Names such as `Skill` escape this pattern, so they are checked separately
    // below.
    const namesIn = (prompt: string) =>
      [...prompt.matchAll(/\b(?:[a-z]+_)+[a-z]+\b(?=[`(])/g)].map(([name]) => name).filter(name => !STEPS.has(name))
    const whole = namesIn(getDrellisAssistantPrompt({ offeredTools }))
    // Guards the next check, which would also pass if the pattern found nothing.
    expect(whole.length).toBeGreaterThan(50)
    expect(whole.filter(name => !offeredTools.has(name))).toEqual([])
    expect(whole).toContain('present_files')

    const bare = getDrellisAssistantPrompt({ offeredTools: new Set() })
    expect(namesIn(bare)).toEqual([])
    // Without `present_files` the other rule for finished files applies.
    expect(bare).toContain('into the working directory')
    expect(bare).not.toMatch(/\{\{|\n\n\n|SubmitPlan|`Skill`/)
  })

  it('shows examples that the conversation can render', async () => {
    // Finds fenced blocks that name a kind. The body may span lines and ends at the first closing
    // fence.
    const blocks = [...getDrellisAssistantPrompt({ offeredTools }).matchAll(/^```([a-z-]+)\n(.*?)\n```$/gms)]
    const kinds = new Set(blocks.map(([, kind]) => kind))
    expect([...kinds].sort()).toEqual([
      'datatable',
      'html-preview',
      'image-preview',
      'mermaid',
      'pdf-preview',
      'spreadsheet',
    ])
    for (const [, kind, body = ''] of blocks) {
      // Diagrams are checked by Mermaid's own parser; the bodies of the other kinds have to be
      // JSON.
      if (kind === 'mermaid') await expect(mermaid.parse(body)).resolves.toBeTruthy()
      else expect(JSON.parse(body)).toBeTypeOf('object')
    }
  })
})

describe('the presets', () => {
  const request = { workspaceRootPath: '/w', offeredTools: new Set<string>() }
  const append = '  You are a tax adviser.  '
  const pinnedPreferencesPrompt = '## User Preferences\n\n- Name: Ann\n'

  it('put the optional sections behind the main prompt', async () => {
    const prompt = await getSystemPrompt({
      ...request,
      pinnedPreferencesPrompt,
      systemPromptAppend: append,
    })
    expect(headings(prompt).slice(-3)).toEqual(['Tool Metadata', 'User Preferences', 'Current Agent Base Prompt'])
    // The spaces around the user's text are trimmed, and its section closes the prompt.
    expect(prompt).toMatch(/<agent_base_prompt>\nYou are a tax adviser\.\n<\/agent_base_prompt>$/)

    // An empty string is a pinned value too: only null or undefined make the prompt fall back to
    // the present preferences. The blank base prompt adds no section.
    const bare = { ...request, pinnedPreferencesPrompt: '', systemPromptAppend: ' \n' }
    const shortest = await getSystemPrompt(bare)
    expect(headings(shortest).at(-1)).toBe('Tool Metadata')
  })

  it('give digital humans the preferences, and keep projects away from them', async () => {
    const partner = { ...request, preset: 'runtime', workingDirectory: process.cwd() }
    const prompt = await getSystemPrompt({ ...partner, pinnedPreferencesPrompt, systemPromptAppend: append })
    expect(headings(prompt)).toEqual([
      'Digital Human Platform Kernel',
      'User Preferences',
      'Digital Human Runtime Assets',
    ])
    expect(prompt).toMatch(/<digital_human_runtime_assets>\nYou are a tax adviser\.\n<\/digital_human_runtime_assets>$/)
    // Without text from the owner the section for assets disappears, its heading included.
    expect(headings(await getSystemPrompt({ ...partner, pinnedPreferencesPrompt: '' }))).toEqual([
      'Digital Human Platform Kernel',
    ])
  })

  it('give the mini agent its workspace, if there is one', async () => {
    const prompt = await getSystemPrompt({ ...request, preset: 'mini', systemPromptAppend: append })
    // The mini preset returns before the user's base prompt is looked at, so the appended text has
    // no effect.
    expect(prompt).toBe(getMiniAgentSystemPrompt('/w'))
    expect(headings(prompt)).toEqual(['Your Role', 'Workspace', 'Guidelines', 'Available Tools'])
    expect(headings(getMiniAgentSystemPrompt())).not.toContain('Workspace')
  })
})
