const NO_NETWORK =
  "default-src 'none'; img-src 'self' data: blob:; media-src data: blob:; font-src 'self' data:; style-src 'unsafe-inline'"

/** The policy refuses what these would load, but the browser has called their hosts by then. */
const CALLING_ELEMENTS = ['link', 'iframe', 'frame', 'frameset', 'fencedframe', 'portal', 'object', 'embed']
const CALLING_TAG = new RegExp(`<(/?)(?=(?:${CALLING_ELEMENTS.join('|')})[\\s/>])`, 'gi')

/**
 * A stranger's document as a frame may show it. Unless the user has agreed, it asks the network for nothing: the sender
 * of a mail learns so that it was opened, and a misled answer carries data out in a picture's address. Its links ask
 * for the whole window, whose shell hands them to the user's browser.
 */
export function prepareOutsideDocument(html: string, networkPictures: boolean): string {
  const { documentElement } = new DOMParser().parseFromString(html, 'text/html')
  for (const element of documentElement.querySelectorAll(`${CALLING_ELEMENTS.join()}, meta[http-equiv]`))
    element.remove()
  // Templates hide elements from the search, and crafted markup is read differently the second time.
  const markup = documentElement.outerHTML.replace(CALLING_TAG, '<$1no-')
  const policy = networkPictures ? '' : `<meta http-equiv="Content-Security-Policy" content="${NO_NETWORK}">`
  // The parser opens the head for these two, and adds to it what the document's own holds.
  return `<!doctype html>${policy}<base target="_top">${markup}`
}

/** Whether the document would lack something that only the network can give. */
export const hasNetworkPictures = (html: string) =>
  /<(?:img|image|source|input|video)\b[^<>]*?\s(?:src|srcset|href|poster)\s*=[\s"']*(?:https?:)?\/\/|url\([\s"']*(?:https?:)?\/\//i.test(
    html,
  )
