import {
  type ArtifactMention,
  formatAppMentionToken,
  formatArtifactMention,
  INPUT_MENTION_PATTERN,
  parseAppMentionToken,
  parseArtifactMentionToken,
} from '../../../../common/mentions'
import type { MentionItem } from '../pickers/mention-items'

/** What a chip stands for. It is written as the token that `chipToken` makes of it. */
export interface ChipFields {
  mentionType: MentionItem['type']
  /** The label. */
  mentionTitle: string
  mentionId?: string | null
  mentionKind?: ArtifactMention['kind'] | null
  mentionSource?: ArtifactMention['source'] | null
  mentionSlug?: string | null
  mentionCode?: string | null
  mentionIcon?: string | null
}

/** The partner's things, by the keys of their items. */
export type MentionIndex = ReadonlyMap<string, MentionItem>

/** Stands after each chip, so that there is a place to type. */
export const CHIP_SPACE = '\u00a0'

export const chipKey = ({ mentionType, mentionId, mentionSlug, mentionCode }: ChipFields): string =>
  `${mentionType}:${mentionId ?? mentionSlug ?? mentionCode}`

export function toChip(item: MentionItem): ChipFields {
  const shared = { mentionType: item.type, mentionTitle: item.label }
  switch (item.type) {
    case 'artifact': {
      const { artifactId, kind, source } = item.artifact
      return { ...shared, mentionId: artifactId, mentionKind: kind, mentionSource: source }
    }
    case 'skill':
      return { ...shared, mentionSlug: item.skill.slug }
    case 'agent': {
      const { icon } = item.agent.manifest
      return { ...shared, mentionSlug: item.agent.slug, mentionIcon: typeof icon === 'string' ? icon : null }
    }
    case 'app':
      return { ...shared, mentionCode: item.app.appCode, mentionIcon: item.app.appIcon }
  }
}

export function chipToken(chip: ChipFields): string {
  const title = chip.mentionTitle.trim()
  if (chip.mentionType === 'artifact') {
    return formatArtifactMention({
      artifactId: chip.mentionId?.trim() ?? '',
      title,
      kind: chip.mentionKind ?? 'file',
      source: chip.mentionSource ?? 'artifact',
    })
  }
  if (chip.mentionType === 'app') {
    return formatAppMentionToken(chip.mentionCode?.trim() ?? '', title, chip.mentionIcon?.trim())
  }
  return `[${chip.mentionType}:${chip.mentionSlug}]`
}

/** Nothing for what only looks like a token, and for an agent that the partner doesn't have. */
function readToken(token: string, items: MentionIndex): ChipFields | undefined {
  const artifact = parseArtifactMentionToken(token)
  if (artifact) {
    const known = items.get(`artifact:${artifact.artifactId}`)
    if (known) return toChip(known)
    const { artifactId, title, kind, source } = artifact
    return {
      mentionType: 'artifact',
      mentionTitle: title,
      mentionId: artifactId,
      mentionKind: kind,
      mentionSource: source,
    }
  }
  const app = parseAppMentionToken(token)
  if (app) {
    const known = items.get(`app:${app.code}`)
    if (known) return toChip(known)
    return {
      mentionType: 'app',
      mentionTitle: app.name || app.code,
      mentionCode: app.code,
      mentionIcon: app.icon,
    }
  }
  const [, type, slug = ''] = /^\[(skill|agent):(.+)\]$/s.exec(token) ?? []
  const known = items.get(`${type}:${slug}`)
  if (known) return toChip(known)
  return type === 'skill' ? { mentionType: 'skill', mentionTitle: slug, mentionSlug: slug } : undefined
}

/** Takes a prompt apart into text and chips, in order. */
export function readPrompt(text: string, items: MentionIndex): (string | ChipFields)[] {
  const parts: (string | ChipFields)[] = []
  let end = 0
  for (const { 0: token, index } of text.matchAll(INPUT_MENTION_PATTERN)) {
    const chip = readToken(token, items)
    if (!chip) continue
    parts.push(text.slice(end, index), chip)
    end = index + token.length
    // A draft that comes back has the space already; it must not get one more at each visit.
    if (text[end] !== CHIP_SPACE) parts.push(CHIP_SPACE)
  }
  parts.push(text.slice(end))
  return parts.filter(part => part !== '')
}

/**
 * Joins what somebody composed with what came from elsewhere meanwhile. Both started from `before`; text that came in
 * front or behind stays there.
 */
export function joinEdits(before: string, composed: string, outside: string): string {
  if (outside.endsWith(before)) return outside.slice(0, outside.length - before.length) + composed
  if (outside.startsWith(before)) return composed + outside.slice(before.length)
  return outside
}
