const policyFor = (hosts: string) =>
  `default-src 'none'; img-src 'self' data: blob: ${hosts}; media-src data: blob: ${hosts}; font-src 'self' data:; style-src 'unsafe-inline'`

/** The policy refuses what these would load, but the browser has called their hosts by then. */
const CALLING_ELEMENTS = ['link', 'iframe', 'frame', 'frameset', 'fencedframe', 'portal', 'object', 'embed']
const CALLING_TAG = new RegExp(`<(/?)(?=(?:${CALLING_ELEMENTS.join('|')})[\\s/>])`, 'gi')

/**
 * A stranger's document as a frame may show it. It asks only those hosts for pictures to which the user has agreed: the
 * sender of a mail learns so that it was opened, and a misled answer carries data out in a picture's address. Its links ask
 * for the whole window, whose shell hands them to the user's browser.
 */
export function prepareOutsideDocument(html: string, pictureHosts: string): string {
  const { documentElement } = new DOMParser().parseFromString(html, 'text/html')
  for (const element of documentElement.querySelectorAll(`${CALLING_ELEMENTS.join()}, meta[http-equiv]`))
    element.remove()
  // Templates hide elements from the search, and crafted markup is read differently the second time.
  const markup = documentElement.outerHTML.replace(CALLING_TAG, '<$1no-')
  const policy = `<meta http-equiv="Content-Security-Policy" content="${policyFor(pictureHosts)}">`
  // The parser opens the head for these two, and adds to it what the document's own holds.
  return `<!doctype html>${policy}<base target="_top">${markup}`
}

const PICTURE_TAG = /<(?:img|image|source|input|video)\b[^<>]*|url\([^()<>]*/gi
const HOST = /(?:https?:)?\/\/([\w.:[\]-]+)/gi

/** The hosts from which the document wants pictures. */
export function findPictureHosts(html: string): string[] {
  const tags = Array.from(html.matchAll(PICTURE_TAG), ([tag]) => tag)
  return [...new Set(tags.flatMap(tag => Array.from(tag.matchAll(HOST), ([, host = '']) => host.toLowerCase())))]
}
