/** Nothing for an answer beyond the limit. Some tell no size, and some never end. */
export async function readBody({ headers, body }: Response, limit: number): Promise<Buffer | undefined> {
  if (Number.parseInt(headers.get('content-length') ?? '', 10) > limit) {
    await body?.cancel()
    return undefined
  }
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of body ?? []) {
    size += piece.length
    // Leaving the loop hangs up.
    if (size > limit) return undefined
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}
