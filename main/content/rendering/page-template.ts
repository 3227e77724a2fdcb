export const VIEWPORT_WIDTH = 1280
export const VIEWPORT_HEIGHT = 1600

const POLICY =
  "default-src 'none'; script-src 'none'; connect-src 'none'; frame-src 'none'; object-src 'none'; " +
  "img-src data: blob:; media-src data:; font-src data:; style-src 'unsafe-inline'"

const STYLES = `
* { box-sizing: border-box }
html, body { margin: 0; padding: 0; background: #fff; color: #111827 }
body { width: ${VIEWPORT_WIDTH}px; padding: 48px; font: 16px/1.55 Arial, "Noto Sans CJK SC", sans-serif }
img, svg, video, canvas { display: block; max-width: 100%; height: auto }
table { border-collapse: collapse; max-width: 100% }
th, td { border: 1px solid #d1d5db; padding: 6px 10px }
pre { white-space: pre-wrap; overflow-wrap: anywhere }
code { font-family: "Courier New", monospace }`

/** The page on which a candidate is drawn. None of its scripts runs there. */
export const page = (body: string): string =>
  `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${POLICY}">` +
  `<style>${STYLES}</style></head><body>${body}</body></html>`

/** What is shown of a whole HTML document: its styles, then its body. */
export function stylesAndBody(html: string): string {
  const styles = [...elementsOf(html, 'style')].map(({ start, end }) => html.slice(start, end))
  const [body] = elementsOf(html, 'body')
  return styles.join('\n') + withoutOpenTag(body?.content ?? withoutFrame(html))
}

/** A tag that the text never ends shows nothing, and would take the end of our page for its attributes. */
function withoutOpenTag(html: string): string {
  const lastEnd = html.lastIndexOf('>') + 1
  const start = html.slice(lastEnd).search(/<[a-z/!?]/i)
  return start < 0 ? html : html.slice(0, lastEnd + start)
}

function withoutFrame(html: string): string {
  let rest = ''
  let from = 0
  for (const { start, end } of elementsOf(html, 'head')) {
    rest += html.slice(from, start)
    from = end
  }
  return (rest + html.slice(from)).replace(/<(?:!doctype|\/?html|\/?body)\b[^>]*>?/gi, '')
}

/** Walks the text once. One pattern for the whole element would start over at every start tag that finds no end. */
function* elementsOf(html: string, name: string) {
  const startTag = new RegExp(`<${name}\\b[^>]*>?`, 'gi')
  const endTag = new RegExp(`</${name}\\s*>`, 'gi')
  for (let opening = startTag.exec(html); opening; opening = startTag.exec(html)) {
    endTag.lastIndex = startTag.lastIndex
    const closing = endTag.exec(html)
    if (!closing) return
    yield { start: opening.index, end: endTag.lastIndex, content: html.slice(startTag.lastIndex, closing.index) }
    startTag.lastIndex = endTag.lastIndex
  }
}
