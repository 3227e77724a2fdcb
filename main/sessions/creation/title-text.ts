import { withoutMarkup } from '../records/without-markup'

/** What the user wrote, without mentions and markup, as a title is made from it. */
export const sanitizeForTitle = (content: string): string =>
  withoutMarkup(content)
    .replace(/\[skill:(?:[\w .-]+:)?[\w.-]+\]/g, '')
    .replace(/\[source:[\w-]+\]/g, '')
    .replace(/\[(?:file|folder):[^\]]{0,1024}\]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
