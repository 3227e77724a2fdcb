const EDIT_START = '<edit_request>'
const EDIT_END = '</edit_request>'

/** A message without its edit requests and tags, in a time that grows no faster than its length. */
export function withoutMarkup(content: string): string {
  const pieces = content.split(EDIT_END)
  const kept = pieces.map((piece, index) => {
    const start = index < pieces.length - 1 ? piece.indexOf(EDIT_START) : -1
    return start < 0 ? piece : piece.slice(0, start)
  })
  return kept.join('').replace(/<[^<>]+>/g, '')
}
