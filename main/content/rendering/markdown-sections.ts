export interface MarkdownSection {
  /** Follows from the heading, and is unique in its text. */
  key: string
  text: string
}

/** Each heading begins a section, so that an edit changes the pictures of that section alone. */
export function splitMarkdown(source: string): MarkdownSection[] {
  const intro: string[] = []
  const sections = [{ base: 'intro', lines: intro }]
  for (const line of source.split(/\r?\n/)) {
    const heading = /^#{1,6}\s/.test(line) && line.replace(/^#+/, '').trim()
    if (heading) sections.push({ base: slug(heading) || 'section', lines: [] })
    sections.at(-1)?.lines.push(line)
  }
  if (sections.length === 1) return [{ key: 'document', text: source }]
  if (intro.every(line => line.trim() === '')) sections.shift()

  const lastNumbers = new Map<string, number>()
  return sections.map(({ base, lines }) => {
    let key = base
    let number = lastNumbers.get(base) ?? 1
    while (lastNumbers.has(key)) key = `${base}-${++number}`
    lastNumbers.set(key, 1).set(base, number)
    return { key, text: lines.join('\n') }
  })
}

const slug = (heading: string): string =>
  heading
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9\u4e00-\u9fff]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 80)
