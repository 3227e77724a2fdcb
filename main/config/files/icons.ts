const EMOJI = String.raw`(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)`
const EMOJI_REGEX = new RegExp(`^${EMOJI}(?:\\u200D${EMOJI})*$`, 'u')
const MAX_EMOJI_LENGTH = 20

/** One emoji, or several that are joined into one picture. Flags and skin tones are not joined and don't count. */
export function isEmoji(text: string): boolean {
  return text.length <= MAX_EMOJI_LENGTH && EMOJI_REGEX.test(text)
}
