const TOKENS =
  /"[^"]*"|'[^']*'|(?:@|\$|\battribute\s*::)\s*[\p{L}_][\p{L}\p{N}_.:-]*|[\p{L}_][\p{L}\p{N}_.-]*(?::(?!:)[\p{L}\p{N}_.*-]+)?|::|\d[\d.]*|\S/gu
const PLAIN_NAME = /^[\p{L}_][^:]*$/u
/** What a name follows when it stands for an element. After anything else it is an operator such as "and". */
const BEFORE_ELEMENT = ['', '::', ...'([,/|+-=<>']

/** The same path for pages that are sent as XML. Their elements have a namespace, and a plain name means one without. */
export function byLocalNames(xpath: string): string {
  let before = ''
  return xpath.replace(TOKENS, (token, offset) => {
    const mayBeElement = BEFORE_ELEMENT.includes(before)
    const isName = PLAIN_NAME.test(token)
    before = isName && !mayBeElement ? '' : token
    const isCall = /^\s*(\(|::)/.test(xpath.slice(offset + token.length))
    return isName && mayBeElement && !isCall ? `*[local-name()="${token}"]` : token
  })
}

/** A script's expression for the path as the page's own document needs it. */
export const pathInPage = (xpath: string): string =>
  `(document.contentType === "text/html" ? ${JSON.stringify(xpath)} : ${JSON.stringify(byLocalNames(xpath))})`
