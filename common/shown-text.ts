import { cutText } from './cut-text'

// A text that somebody else wrote, where a user decides by it. It must not word the question.

/** Direction marks and invisible characters as escapes, or the user would approve another text than runs. */
export const showHiddenCharacters = (text: string): string =>
  text.replace(/(?![ \t\n])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu, character => {
    const code = character.codePointAt(0) ?? 0
    return `\\u{${code.toString(16).toUpperCase().padStart(4, '0')}}`
  })

/** For a place within a line of ours: after a line break the text could go on as if it were the program. */
export const showInOneLine = (text: string): string => showHiddenCharacters(text.trim().replace(/\s+/g, ' '))

/** The beginning and the end, since what a long command does may stand in either. */
export function cutMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text
  const head = cutText(text, Math.floor(limit / 2))
  const rest = text.slice(head.length)
  const left = cutText(rest, text.length - limit)
  return `${head}\n…（省略 ${left.length} 个字符）…\n${rest.slice(left.length)}`
}
