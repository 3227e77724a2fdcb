const BASE = '<base target="_top">'

/** Links of the document ask for the whole window, whose shell hands them to the user's browser. */
export function injectHtmlBaseTarget(html: string) {
  if (/<base\s/i.test(html)) return html
  const head = /<head(?:\s[^>]*)?>/i.exec(html)
  if (head) return insert(html, head.index + head[0].length, BASE)
  const root = /<html(?:\s[^>]*)?>/i.exec(html)
  return insert(html, root ? root.index + root[0].length : afterDoctype(html), `<head>${BASE}</head>`)
}

/**
 * Keeps the document from asking the network for anything: the sender of a mail learns so that it was opened, and a
 * misled answer carries data out in a picture's address. It stands before all else that the document says, since a
 * head element may lie in a comment.
 */
export const refuseNetwork = (html: string) =>
  insert(
    html,
    afterDoctype(html),
    `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src 'self' data: blob:; media-src data: blob:; font-src 'self' data:; style-src 'unsafe-inline'">`,
  )

/** The policy refuses frames too, but the browser has called their hosts by then. */
export const withoutFrames = (html: string) =>
  html.replace(/<(\/?)(?=(?:i?frame|frameset|fencedframe|portal|object|embed)\b)/gi, '<$1no-')

// In front of it a document would fall back to the layout rules of the nineties.
const afterDoctype = (html: string) => /^\s*<!doctype[^>]*>/i.exec(html)?.[0].length ?? 0

const insert = (text: string, place: number, part: string) => text.slice(0, place) + part + text.slice(place)

/** Whether the document would lack something that only the network can give. */
export const hasNetworkPictures = (html: string) =>
  /<(?:img|image|source|input|video)\b[^>]*?\s(?:src|srcset|href|poster)\s*=\s*["']?\s*(?:https?:)?\/\/|url\(\s*["']?\s*(?:https?:)?\/\//i.test(
    html,
  )
