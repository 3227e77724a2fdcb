import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { debug } from '../../logging/debug-logger'

const EMOJI = String.raw`(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)`
const EMOJI_REGEX = new RegExp(`^${EMOJI}(?:\\u200D${EMOJI})*$`, 'u')
const MAX_EMOJI_LENGTH = 20

/** In the order in which a folder's icon is looked for. */
const ICON_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg', '.ico', '.webp', '.gif'] as const

/** One emoji, or several that are joined into one picture. Flags and skin tones are not joined and don't count. */
export function isEmoji(text: string): boolean {
  return text.length <= MAX_EMOJI_LENGTH && EMOJI_REGEX.test(text)
}

export const isIconUrl = (text: string): boolean => /^https?:\/\//.test(text)

/** The icon without blanks around it; nothing unless it is one emoji or a web address. */
export function validateIconValue(value: unknown, context = 'Icon'): string | undefined {
  const icon = typeof value === 'string' ? value.trim() : ''
  if (!icon) return undefined
  if (isEmoji(icon) || isIconUrl(icon)) return icon
  if (/^[<./]/.test(icon)) {
    debug(`[${context}] Invalid icon value (inline SVG or relative path not supported):`, icon.slice(0, 50))
  } else {
    debug(`[${context}] Unknown icon format, must be emoji or URL:`, icon)
  }
  return undefined
}

/** The picture named "icon" that a workspace or a skill keeps in its folder. */
export function findIconFile(folder: string): string | undefined {
  if (!mayHoldIcon(folder)) return undefined
  return ICON_EXTENSIONS.map(extension => join(folder, `icon${extension}`)).find(path => existsSync(path))
}

/** Most folders have none, and one look at the names costs less than one for each ending. */
function mayHoldIcon(folder: string): boolean {
  try {
    return readdirSync(folder).some(name => /^icon\./i.test(name))
  } catch {
    return false
  }
}
