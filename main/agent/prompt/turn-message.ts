import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { LoadedSkill } from '../../../common/config/skill'
import type { BackendConfig, ChatOptions } from '../backend/backend-types'
import {
  formatFileResourceContext,
  formatNativeFileInputIssues,
  formatNativeFileTextInputs,
} from './file-resource-context'
import {
  holdsOnlySkillMentions,
  parseMentions,
  resolveFileMentions,
  resolveSkillMentions,
  resolveSourceMentions,
} from './mentions'
import { buildBranchSeedContext, buildTransferredSessionContext } from './recovery-context'

/** The session that the message belongs to. */
export interface TurnMessageSession {
  config: BackendConfig
  skills: readonly LoadedSkill[]
  workingDirectory: string
  debug(text: string): void
}

export type TurnMessage = { text: string } | { missingSkills: string[] }

/**
 * Puts before the user's text what the turn has to know. What is told only once counts as told from here on, so a
 * failed turn is repeated with this very message. A message that names a missing skill uses up nothing.
 */
export function composeTurnMessage(message: string, options: ChatOptions, session: TurnMessageSession): TurnMessage {
  const selection = options.internal
    ? { text: message, skills: [] }
    : selectSkills(message, options.routingMessage ?? message, session)
  if ('missingSkills' in selection) return selection

  const { fileResources, fileResourceOperation, nativeFileInputs, nativeFileInputIssues } = options
  const parts = [
    takeBranchSeed(session.config),
    takeTransferSummary(session.config),
    formatSkillSelection(selection.skills),
    formatFileResourceContext(fileResources, nativeFileInputs, fileResourceOperation),
    formatNativeFileTextInputs(nativeFileInputs),
    formatNativeFileInputIssues(nativeFileInputIssues),
    selection.text,
  ]
  return { text: parts.filter(Boolean).join('\n\n') }
}

/** Only what the user wrote decides about skills; the message may hold text of the application as well. */
function selectSkills(
  message: string,
  routingMessage: string,
  { skills, workingDirectory, debug }: TurnMessageSession,
): { text: string; skills: string[] } | { missingSkills: string[] } {
  const mentions = parseMentions(
    routingMessage,
    skills.map(({ slug }) => slug),
  )
  debug(
    `Mentioned skills: ${mentions.skills.join(', ') || 'none'}; unknown: ${mentions.invalidSkills.join(', ') || 'none'}`,
  )
  if (mentions.invalidSkills.length > 0) return { missingSkills: mentions.invalidSkills }

  const selected = mentions.skills.filter(slug => {
    const folder = skills.find(skill => skill.slug === slug)?.path
    return folder !== undefined && existsSync(join(folder, 'SKILL.md'))
  })
  if (selected.length > 0 && holdsOnlySkillMentions(message)) {
    return { text: 'Follow the explicitly selected Skill instructions.', skills: selected }
  }
  const names = new Map(skills.map(({ slug, metadata }) => [slug, metadata.name]))
  const withoutTokens = resolveSourceMentions(resolveSkillMentions(message, names))
  return { text: resolveFileMentions(withoutTokens, workingDirectory).trim(), skills: selected }
}

function takeBranchSeed({ getBranchSeedMessages, markBranchSeedApplied }: BackendConfig): string | null {
  const seed = buildBranchSeedContext(getBranchSeedMessages?.())
  if (seed) markBranchSeedApplied?.()
  return seed
}

function takeTransferSummary(config: BackendConfig): string | null {
  const summary = config.getTransferredSessionSummary?.()
  if (!summary) return null
  config.markTransferredSessionSummaryApplied?.()
  return buildTransferredSessionContext(summary)
}

const formatSkillSelection = (slugs: readonly string[]): string =>
  slugs.length === 0
    ? ''
    : `<runtime-skill-selection>
The user explicitly selected: ${slugs.join(', ')}.
Invoke the Skill tool for each selected skill before any other task action; it loads the complete SKILL.md of the skill progressively.
</runtime-skill-selection>`
