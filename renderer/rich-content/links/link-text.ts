/** The words of a link, as React hands them over. */
export const childrenText = (children: unknown): string =>
  Array.isArray(children)
    ? children.map(childrenText).join('')
    : typeof children === 'string' || typeof children === 'number'
      ? String(children)
      : ''

export const startsWithEmoji = (text: string) =>
  /^(?:\p{Emoji_Presentation}|\p{Extended_Pictographic})/u.test(text.trim())
