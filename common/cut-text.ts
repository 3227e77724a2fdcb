/** The first `length` code units of a text, or one less where the cut would part a character such as an emoji. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const partsPair = (text.codePointAt(length - 1) ?? 0) > 0xffff
  return text.slice(0, partsPair ? length - 1 : length)
}

// Node and the pages both have it, and this folder is compiled without the types of either.
declare const TextEncoder: new () => { encodeInto(text: string, bytes: Uint8Array): { read: number } }

/** As many whole characters as fit into these bytes of UTF-8. */
export function cutToBytes(text: string, maxBytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read)
}
