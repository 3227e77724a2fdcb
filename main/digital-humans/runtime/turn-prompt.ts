import { strangersText } from '../../../common/strangers-text'
import type { AgentContext } from './agent-context-assembler'
import type { BusinessContext } from './context-queries'

/** From here on a partner's prompt changes with its memories and its work. */
export const FIRST_CHANGING_SECTION = '<business_context source='

/** What a partner's turn adds to the system prompt. An unchanged state gives the same text, byte for byte. */
export const renderTurnPrompt = (context: AgentContext, extraSections: readonly string[]): string =>
  [
    renderSection('digital_human_system_policy', 'runtime_asset', context.systemPrompt.text),
    renderSection('digital_human_role_prompt', 'runtime_asset', context.rolePrompt.text),
    renderBusinessContextSection(context.business),
    ...extraSections,
  ]
    .map(section => section.trim())
    .filter(Boolean)
    .join('\n\n')

function renderBusinessContextSection(context: BusinessContext): string {
  const { activeTask, recentRuns, recentArtifacts, permissionState, memories } = context
  const { workspacePolicies, permissionRuleSets } = context
  const projection = {
    activeTask,
    recentRuns,
    recentArtifacts,
    permissionState,
    memories,
    workspacePolicies,
    permissionRuleSets,
  }
  return renderSection('business_context', 'sqlite_projection', JSON.stringify(projection, null, 2))
}

/** Empty without content: a partner may have no prompt of its own. */
const renderSection = (tag: string, source: string, content: string): string =>
  content.trim() && `<${tag} source="${source}">\n${strangersText(content.trim())}\n</${tag}>`
