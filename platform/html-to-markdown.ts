const MOST_JOINED_COLUMNS = 50

/** The text of a web page with its headings, lists, tables and links. */
export async function htmlToMarkdown(html: string): Promise<string> {
  // Loaded only when a page is read: it would hold up the start of every turn.
  const { default: TurndownService } = await import('turndown')
  const converter = new TurndownService({ headingStyle: 'atx', codeBlockStyle: 'fenced', bulletListMarker: '-' })
  // A text such as "a_b" is read and searched as it stands.
  converter.escape = text => text
  converter.remove(['script', 'style', 'noscript', 'iframe', 'template'])
  // Pictures inside the page are long and say nothing.
  converter.addRule('images', {
    filter: 'img',
    replacement: (_content, node) => ('getAttribute' in node && node.getAttribute('alt')) || '',
  })
  // A value is known by its column, so an empty cell keeps its place.
  converter.addRule('cells', {
    filter: ['td', 'th'],
    replacement(content, cell) {
      const columns = Math.min(Math.max(Number(cell.getAttribute('colspan')) || 1, 1), MOST_JOINED_COLUMNS)
      const text = content.trim().replace(/\s+/g, ' ')
      return ` ${cell.querySelector?.('table') ? text : text.replaceAll('|', '\\|')}${' |'.repeat(columns)}`
    },
  })
  converter.addRule('rows', {
    filter: 'tr',
    replacement(content, row) {
      // Below the first row stands a rule, by which readers of Markdown know a table.
      const table = row.closest?.('table')
      const rule = table?.querySelector('tr') === row ? `|${' --- |'.repeat(content.split(' |').length - 1)}\n` : ''
      return `\n|${content}\n${rule}`
    },
  })
  converter.addRule('rowGroups', { filter: ['thead', 'tbody', 'tfoot'], replacement: content => content })
  return converter.turndown(html).replace(/\n{3,}/g, '\n\n')
}
