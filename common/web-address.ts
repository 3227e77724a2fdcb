// Node and the pages both have it, and this folder is compiled without the types of either.
declare const URL: { canParse(text: string): boolean; new (text: string): { protocol: string } }

export const isWebAddress = (text: string): boolean => URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)

/**
 * People leave out "http://", as a browser's address bar lets them. "javascript://" counts as no scheme: opening it
 * would run the rest inside the page that is shown, with its login.
 */
export function withScheme(typed: string): string {
  const address = typed.trim()
  return /^(?!javascript:)([a-z][a-z\d+.-]*:\/\/|about:|data:)/i.test(address) ? address : `http://${address}`
}
