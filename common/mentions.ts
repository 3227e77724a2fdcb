import { isWorkspaceContentPreviewKind, type WorkspaceContentPreviewKind } from './content/preview-kind'
import { decodeUriText } from './decode-uri-text'

// A prompt refers to things of the partner by tokens in its text: "[skill:pdf]", "[agent:weekly-report]",
// "[app:A1|name=Invoices]", "[artifact:id|title=Report|kind=pdf]". There is no other channel for them.

/** A delivered file, or one of the partner's material library. */
export interface ArtifactMention {
  artifactId: string
  title: string
  kind: WorkspaceContentPreviewKind
  source: 'artifact' | 'material'
}

export interface AppMention {
  code: string
  name: string
  /** The address of a picture, or a short text. */
  icon?: string
}

/** Finds candidates; what one really is, its reader tells. Use it with `matchAll`, which keeps no position in it. */
export const INPUT_MENTION_PATTERN =
  /\[artifact:[^\]]+\]|\[skill:[^\]]+\]|\[app:[^|\]]+\|name=[^\]]*\]|\[agent:[A-Za-z0-9_-]+\]/g

const ARTIFACT_TOKEN = /^\[artifact:([^|\]]+)\|title=([^|\]]*)\|kind=([^|\]]+)(?:\|source=(artifact|material))?\]$/
const APP_TOKEN = /^\[app:([^|\]]+)\|name=([^\]]*?)(?:\|icon=([^\]]*))?\]$/

/** Escapes everything that could end a part or the token. Half a surrogate pair can't be written, so it is replaced. */
export const encodeTokenPart = (value: string): string =>
  encodeURIComponent(value.replace(/\p{Surrogate}/gu, '\u{FFFD}'))

export const decodeTokenPart = decodeUriText

export function formatArtifactMention({ artifactId, title, kind, source }: ArtifactMention): string {
  const parts = [encodeTokenPart(artifactId), `title=${encodeTokenPart(title)}`, `kind=${encodeTokenPart(kind)}`]
  if (source === 'material') parts.push('source=material')
  return `[artifact:${parts.join('|')}]`
}

export function parseArtifactMentionToken(token: string): ArtifactMention | undefined {
  const [, artifactId, title = '', writtenKind = '', source] = ARTIFACT_TOKEN.exec(token) ?? []
  const kind = decodeTokenPart(writtenKind)
  if (!artifactId || !isWorkspaceContentPreviewKind(kind)) return undefined
  return {
    artifactId: decodeTokenPart(artifactId),
    title: decodeTokenPart(title),
    kind,
    source: source === 'material' ? 'material' : 'artifact',
  }
}

export function formatAppMentionToken(code: string, name: string, icon?: string): string {
  const parts = [encodeTokenPart(code), `name=${encodeTokenPart(name)}`]
  if (icon) parts.push(`icon=${encodeTokenPart(icon)}`)
  return `[app:${parts.join('|')}]`
}

export function parseAppMentionToken(token: string): AppMention | undefined {
  const [, code, name = '', icon] = APP_TOKEN.exec(token) ?? []
  if (!code) return undefined
  const mention = { code: decodeTokenPart(code), name: decodeTokenPart(name) }
  return icon ? { ...mention, icon: decodeTokenPart(icon) } : mention
}
