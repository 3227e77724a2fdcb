import type { ArtifactMention } from '../../../common/mentions'
import { INPUT_MENTION_PATTERN, parseAppMentionToken, parseArtifactMentionToken } from '../../../common/mentions'
import type { MentionKind } from './mention-icons'

export interface MentionPart {
  kind: MentionKind
  label: string
  /** What the token names, where that says more than the label. */
  hint: string
  artifact?: ArtifactMention
}

/** A piece of a message: text as it was written, or a mention. `place` is where it begins. */
export type MessagePart = { place: number; text: string } | ({ place: number } & MentionPart)

/** Takes the mentions out of a user's message. What only looks like one stays text. */
export function splitMentions(content: string, skillNameBySlug: ReadonlyMap<string, string>): MessagePart[] {
  const parts: MessagePart[] = []
  let end = 0
  const addText = (until: number) => {
    if (until > end) parts.push({ place: end, text: content.slice(end, until) })
    end = until
  }
  for (const { index, 0: token } of content.matchAll(INPUT_MENTION_PATTERN)) {
    const mention = readMention(token, skillNameBySlug)
    if (!mention) continue
    addText(index)
    parts.push({ place: index, ...mention })
    end = index + token.length
  }
  addText(content.length)
  return parts
}

function readMention(token: string, skillNameBySlug: ReadonlyMap<string, string>): MentionPart | undefined {
  const artifact = parseArtifactMentionToken(token)
  if (artifact) {
    const { title, artifactId } = artifact
    return { kind: 'artifact', label: title || '产物', hint: title || artifactId, artifact }
  }
  const app = parseAppMentionToken(token)
  if (app) return { kind: 'app', label: app.name || app.code, hint: app.code }
  const [, kind, slug = ''] = /^\[(agent|skill):([^\]]+)\]$/.exec(token) ?? []
  if (kind === 'agent') return { kind, label: slug, hint: slug }
  if (kind !== 'skill') return undefined
  const label = skillNameBySlug.get(slug) || slug
  return { kind, label, hint: label }
}
