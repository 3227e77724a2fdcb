const MASK = '***'
/** Shorter ones are settings such as "on", or words such as "Bearer", and a text without them could not be read. */
const SHORTEST_SECRET = 8

/** For what others say: servers like to quote the key that they refuse, and the text is stored, shown or logged. */
export function blankOut(text: string, secrets: readonly string[]): string {
  // Headers are quoted without the blanks around them, and a token without the word before it.
  const parts = secrets.flatMap(secret => [secret.trim(), ...secret.trim().split(/\s+/)])
  return parts.reduce((rest, part) => (part.length < SHORTEST_SECRET ? rest : rest.replaceAll(part, MASK)), text)
}
