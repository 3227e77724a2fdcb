/*
 * Replaces tokens such as "[skill:code]" inside a text by readable names; one pattern finds them,
 * and the token's type decides how its body is read.
 */
import { decodeTokenPart } from '../../common/mentions'

const CAPABILITY_TAG_PATTERN = /\[(skill|app|agent|artifact):([^\]]*)\]/g
const APP_BODY_PATTERN = /^[^|]*\|name=([^|]*)(?:\|icon=.*)?$/s

/** A text with each token as the name of what it stands for. */
export const formatMentionsForDisplay = (raw: string, skillNames: ReadonlyMap<string, string> = new Map()): string =>
  raw.replace(CAPABILITY_TAG_PATTERN, (_token, type: string, body: string) => {
    // The body "a1|name=Shop|icon=x" yields "Shop"; without a matching name field, the part before
    // the first bar is used.
    if (type === 'app') return decodeTokenPart(APP_BODY_PATTERN.exec(body)?.[1] ?? body.replace(/\|.*/s, ''))
    if (type === 'artifact') return getArtifactTitle(body)
    return (type === 'skill' && skillNames.get(body)) || decodeTokenPart(body)
  })

export function getArtifactTitle(body: string): string {
  const title = /(?:^|\|)title=([^|]*)/.exec(body)?.[1]
  return title === undefined ? '产物' : decodeTokenPart(title)
}
