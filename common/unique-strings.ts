/** The texts without blanks around them, each once and in their first order. Blank ones are left out. */
export const uniqueStrings = (texts: readonly string[] | null | undefined): string[] => [
  ...new Set((texts ?? []).map(text => text.trim()).filter(Boolean)),
]
