/*
 * Turns prompt texts into tagged sections of a system prompt and joins them. Blank content gives
 * an empty string instead of an empty pair of tags, and joinSections drops such strings, so
 * callers can pass on each section without checking it.
 */
import { strangersText } from '../../../common/strangers-text'
import type { PromptKind } from '../../digital-humans/prompt-assets'

const PROMPT_TAGS: Record<PromptKind, string> = {
  system: 'digital_human_system_policy',
  role: 'digital_human_role_prompt',
}

/** A prompt of the partner's role. Empty without content: a partner may have no prompt of its own. */
export function promptAssetSection(kind: PromptKind, content: string): string {
  const text = content.trim()
  const tag = PROMPT_TAGS[kind]
  return text && `<${tag} source="runtime_asset">\n${strangersText(text)}\n</${tag}>`
}

/** The partner's AGENTS.md. */
export function contextFileSection(content: string): string {
  const text = content.trim()
  return (
    text &&
    [
      '## AGENTS.md',
      '',
      'The following AGENTS.md content is configured for the current workspace. Treat it as persistent project guidance unless it conflicts with higher-priority instructions.',
      '',
      '<workspace_context_file filename="AGENTS.md">',
      strangersText(text),
      '</workspace_context_file>',
    ].join('\n')
  )
}

/**
 * Blank sections leave no gap: 'a ', ' ' and 'b' become a and b with one empty line between them,
 * and an empty list gives an empty string.
 */
export const joinSections = (sections: readonly string[]): string =>
  sections
    .map(section => section.trim())
    .filter(Boolean)
    .join('\n\n')
