/*
 * Cuts a Markdown page into sections that each run from one heading to the next, and picks a
 * page's title. Front matter is measured first and skipped, yet every position counts from the
 * start of the whole page. A cursor then follows the lines, while a stack of headings gives each
 * section its path and a fence marker keeps code from being read as headings.
 */
import type { TextForm } from './text-form'

export interface MarkdownSection {
  /** With its heading line. */
  text: string
  /** In the page as it was read, front matter and carriage returns included. */
  charStart: number
  /** Such as "# Guide > ### Returns". */
  headingPath: string
}

export function stripFrontmatter(text: string): { body: string; offset: number } {
  const offset = frontmatterLength(text)
  return { body: text.slice(offset), offset }
}

/**
 * For "---\ntitle: A\n---\n\n# A" this gives 18, the place of "#": blank lines after the closing
 * marks belong to the front matter. Without closing marks it is 0, and the page is all body.
 */
function frontmatterLength(text: string): number {
  const opening = /^---\r?\n/.exec(text)
  if (!opening) return 0
  const closing = /\n---(\s*)/g
  closing.lastIndex = opening[0].length
  for (let found = closing.exec(text); found; found = closing.exec(text)) {
    if (closing.lastIndex === text.length) return text.length
    // Marks with more text on their line, such as "----", do not close it, so the search goes on.
    if (found[1]?.includes('\n')) return text.lastIndexOf('\n', closing.lastIndex - 1) + 1
  }
  return 0
}

/** In another form than Markdown, a page has no heading but its title. */
export function splitMarkdownSections(page: string, form: TextForm = 'markdown'): MarkdownSection[] {
  const { body, offset } = stripFrontmatter(page)
  const sections: MarkdownSection[] = []
  const headings: string[] = []
  let open = { charStart: offset, headingPath: '' }
  const close = (end: number) => {
    // A heading at the very start of a page closes with an end of -1, which `slice` would count
    // from the page's end.
    const text = page.slice(open.charStart, Math.max(open.charStart, end))
    if (text.trim()) sections.push({ text, ...open })
  }

  let cursor = offset
  let fence: string | undefined
  for (const line of body.split('\n')) {
    if (form !== 'markdown' && page.slice(offset, cursor).trim()) break
    if (fence) {
      if (line.startsWith(fence)) fence = undefined
    } else {
      fence = /^(`{3,}|~{3,})/.exec(line)?.[0]
      const [, marks, title] = /^(#{1,6})\s(.+)/s.exec(line) ?? []
      if (marks && title) {
        close(cursor - 1)
        // A "##" after "# Guide > ### Returns" keeps one entry, so deeper headings go. Skipped
        // levels leave holes, which the filter below drops.
        headings.length = marks.length - 1
        headings.push(`${marks} ${title.trim()}`)
        open = { charStart: cursor, headingPath: headings.filter(Boolean).join(' > ') }
      }
    }
    cursor += line.length + 1
  }
  close(page.length)
  return sections
}

export const hasTitleLine = (text: string): boolean => /^#\s/m.test(text)

export function titleFromMarkdown(text: string, fallback: string): string {
  const lines = text.split('\n')
  const marker = lines.findIndex(line => line.trimEnd() === '---')
  const field = lines.find((line, index) => marker >= 0 && index > marker && line.startsWith('title:'))
  const title = field
    ?.slice('title:'.length)
    .trim()
    .replace(/^"(.*)"$/, '$1')
  const heading = lines.find(hasTitleLine)?.slice(1)
  return title?.trim() || heading?.trim() || fallback
}
