import mermaid from 'mermaid'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { BUILT_IN_TOOLS } from '../../../platform/agent-program/tools'
import { SESSION_TOOL_FLAGS } from '../session-server/session-tool-flags'
import { registerGlobalWorkspaceToolCallbacks } from '../workspace-server/workspace-tool-callbacks'
import { getWorkspaceMcpServers } from '../workspace-server/workspace-tool-server'
import { getDrellisAssistantPrompt, getPlatformShellGuidance } from './main-prompt'
import { getMiniAgentSystemPrompt, getSystemPrompt } from './system-prompt'

vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const featureFlags = (state: 'on' | 'off') => {
  vi.stubEnv('DRELLIS_FEATURE_DEVELOPER_FEEDBACK', state)
  vi.stubEnv('DRELLIS_FEATURE_DRELLIS_AGENTS_CLI', state)
}
afterEach(() => {
  vi.unstubAllEnvs()
  registerGlobalWorkspaceToolCallbacks({})
})

const headings = (prompt: string) => [...prompt.matchAll(/^## (.+)$/gm)].map(([, heading]) => heading)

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
    featureFlags('off')
    expect(headings(getDrellisAssistantPrompt({ includeCoAuthoredBy: false }))).toEqual(ALWAYS)
    featureFlags('on')
    const all = [
      ...ALWAYS.slice(0, 4),
      'Drellis Agent CLI',
      ...ALWAYS.slice(4, 6),
      'Git Conventions',
      ...ALWAYS.slice(6),
    ]
    expect(headings(getDrellisAssistantPrompt())).toEqual([...all, 'Developer Feedback'])
    expect(getPlatformShellGuidance('win32')).toMatch(/^## Windows Shell Guidance\n/)
  })

  it('names the folders of the workspace as they are', () => {
    const root = '/home/ann/$& %YEAR%'
    expect(getDrellisAssistantPrompt({ workspaceRootPath: root })).toContain(`\`${root}/agents/{slug}/\``)
    const prompt = getDrellisAssistantPrompt()
    expect(prompt).toContain('`{workspace-root}/knowledge/`')
    expect(prompt).not.toMatch(/%[A-Z_]+%/)
  })

  it('tells of changes to sessions only when they are offered', () => {
    const changes = /set_session_(labels|status)|SessionStatusChange/
    expect(getDrellisAssistantPrompt()).not.toMatch(changes)
    expect(getDrellisAssistantPrompt({ includeSessionMetadataMutators: true })).toMatch(changes)
  })

  it('sends finished files the way that there is', async () => {
    const prompts = async () => [
      getDrellisAssistantPrompt(),
      await getSystemPrompt({ preset: 'runtime', workspaceRootPath: '/w' }),
    ]
    for (const prompt of await prompts()) {
      expect(prompt).not.toContain('present_files')
      expect(prompt).toContain('into the working directory')
    }
    registerGlobalWorkspaceToolCallbacks({
      contentList: () => [],
      presentFiles: async () => ({ presented: true, files: [] }),
    })
    for (const prompt of await prompts()) {
      expect(prompt).toContain('`present_files`')
      expect(prompt).not.toContain('into the working directory')
    }
  })

  it('names only tools that exist', async () => {
    featureFlags('on')
    const service = () => null
    registerGlobalWorkspaceToolCallbacks({
      ...{ appCatalog: service, workflowPlan: service, workflowStart: service, workflowStatus: service },
      scheduleAppTask: service,
      schedulePromptTask: service,
      scheduledTaskList: service,
      scheduledTaskUpdate: service,
      scheduledTaskDelete: service,
      scheduledTaskRun: service,
    })
    const role = { apps: ['mail'], agents: [], sources: [], sessionId: 's', workspaceRoot: '/w', roleInstanceId: 'r' }
    const { workspace } = await getWorkspaceMcpServers({ sessionId: 's', workspaceRootPath: '/w', runtimeScope: role })
    const tools = [...SESSION_TOOL_FLAGS, ...BUILT_IN_TOOLS, ...(workspace?.instance.tools ?? [])]
    // The knowledge tools come with the knowledge base; the last one is a step of a plan.
    const others = ['knowledge_ingest', 'knowledge_query', 'knowledge_lint', 'for_each_app_run']
    const known = new Set([...tools.map(({ name }) => name), ...others])

    const prompt = getDrellisAssistantPrompt({ includeSessionMetadataMutators: true })
    const named = [...prompt.matchAll(/`([a-z]+(?:_[a-z]+)+)(?:\(.*?\))?`/g)].map(([, name = '']) => name)
    expect(named.length).toBeGreaterThan(50)
    expect(named.filter(name => !known.has(name))).toEqual([])
  })

  it('shows examples that the conversation can render', async () => {
    const blocks = [...getDrellisAssistantPrompt().matchAll(/^```([a-z-]+)\n(.*?)\n```$/gms)]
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
      if (kind === 'mermaid') await expect(mermaid.parse(body)).resolves.toBeTruthy()
      else expect(JSON.parse(body)).toBeTypeOf('object')
    }
  })
})

describe('the presets', () => {
  const append = '  You are a tax adviser.  '
  const pinnedPreferencesPrompt = '## User Preferences\n\n- Name: Ann\n'

  it('put the optional sections behind the main prompt', async () => {
    featureFlags('off')
    const prompt = await getSystemPrompt({
      workspaceRootPath: '/w',
      pinnedPreferencesPrompt,
      systemPromptAppend: append,
      debugMode: { enabled: true, logFilePath: '/logs/main.log' },
    })
    expect(headings(prompt).slice(-4)).toEqual([
      'Tool Metadata',
      'User Preferences',
      'Debug Mode',
      'Current Agent Base Prompt',
    ])
    expect(prompt).toMatch(/<agent_base_prompt>\nYou are a tax adviser\.\n<\/agent_base_prompt>$/)

    const bare = { workspaceRootPath: '/w', pinnedPreferencesPrompt: '', systemPromptAppend: ' \n' }
    const shortest = await getSystemPrompt({ ...bare, debugMode: { enabled: true } })
    expect(headings(shortest).at(-1)).toBe('Tool Metadata')
  })

  it('keep preferences and projects away from digital humans', async () => {
    const request = { preset: 'runtime', workspaceRootPath: '/w', workingDirectory: process.cwd() }
    const prompt = await getSystemPrompt({ ...request, pinnedPreferencesPrompt, systemPromptAppend: append })
    expect(headings(prompt)).toEqual(['Digital Human Platform Kernel', 'Digital Human Runtime Assets'])
    expect(prompt).toMatch(/<digital_human_runtime_assets>\nYou are a tax adviser\.\n<\/digital_human_runtime_assets>$/)
    expect(headings(await getSystemPrompt(request))).toEqual(['Digital Human Platform Kernel'])
  })

  it('give the mini agent its workspace, if there is one', async () => {
    const prompt = await getSystemPrompt({ preset: 'mini', workspaceRootPath: '/w', systemPromptAppend: append })
    expect(prompt).toBe(getMiniAgentSystemPrompt('/w'))
    expect(headings(prompt)).toEqual(['Your Role', 'Workspace', 'Guidelines', 'Available Tools'])
    expect(headings(getMiniAgentSystemPrompt())).not.toContain('Workspace')
  })
})
