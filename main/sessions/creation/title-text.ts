/** What the user wrote, without mentions and markup, as a title is made from it. */
export const sanitizeForTitle = (content: string): string =>
  content
    .replace(/<edit_request>[\s\S]*?<\/edit_request>/g, '')
    .replace(/<[^>]+>/g, '')
    .replace(/\[skill:(?:[\w .-]+:)?[\w.-]+\]/g, '')
    .replace(/\[source:[\w-]+\]/g, '')
    .replace(/\[(?:file|folder):[^\]]*\]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
