// Node and the pages both have it, and this folder is compiled without the types of either.
declare const URL: { canParse(text: string): boolean; new (text: string): { protocol: string } }

export const isWebAddress = (text: string): boolean => URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)
