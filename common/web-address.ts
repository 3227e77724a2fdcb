// Node and the pages both have it, and this folder is compiled without the types of either.
declare const URL: { canParse(text: string): boolean; new (text: string): { protocol: string } }

export const isWebAddress = (text: string): boolean => URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)

/** People leave out "http://", as a browser's address bar lets them. */
export function withScheme(typed: string): string {
  const address = typed.trim()
  return /^([a-z][a-z\d+.-]*:\/\/|about:|data:)/i.test(address) ? address : `http://${address}`
}
