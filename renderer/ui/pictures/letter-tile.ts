const HUES = [265, 200, 155, 75, 35, 320]

/** The first letter or character that people see, never half of one. */
export function letterOf(name: string) {
  const [first] = new Intl.Segmenter().segment(name.trim())
  return first?.segment.toLocaleUpperCase() ?? '?'
}

/** One of a few hues that go together, always the same for a name. */
export function tintOf(name: string) {
  let sum = 7
  for (const letter of name) sum = (sum * 31 + (letter.codePointAt(0) ?? 0)) % 65_521
  return HUES[sum % HUES.length] ?? 265
}
