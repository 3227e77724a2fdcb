import { hasTitleLine } from './base/markdown-sections'

const titleLineOf = (title: string): string => `# ${title}\n\n`

/** A document as the page that is searched. */
export function toPublishedMarkdown(title: string, contentMarkdown: string): string {
  const body = contentMarkdown.trim()
  return `${(hasTitleLine(body) ? body : titleLineOf(title) + body).trim()}\n`
}

/** The document of such a page. Published again, it gives the same page. */
export function fromPublishedMarkdown(title: string, page: string): string {
  const body = page.startsWith(titleLineOf(title)) ? page.slice(titleLineOf(title).length) : page
  return (hasTitleLine(body) ? page : body).trim()
}
