import { host } from '../host'

// Not every Bash knows the document when a blank follows the mark.
const OPENING = /\$\([ \t]*cat[ \t]*<<(-?)[ \t]*(['"])([\w.-]+)\2\n/y
const CLOSING = /[ \t\n]*\)/y

/**
 * Whether Bash ends a here-document inside a substitution at this line, and runs the rest of it. It does so when a
 * parenthesis follows the mark.
 */
export const endsEarly = (line: string, mark: string): boolean =>
  line.startsWith(mark) && line.includes(')', mark.length)

/**
 * Reads "$(cat <<'EOF' … EOF)", in which agents write messages of several lines. Between double quotes it is nothing but
 * its text, since the quoted mark keeps the shell from expanding anything in it.
 */
export function readLiteralDocument(text: string, start: number): { value: string; end: number } | undefined {
  OPENING.lastIndex = start
  const [opening, dash, , mark] = OPENING.exec(text) ?? []
  if (opening === undefined || mark === undefined) return undefined
  const lines: string[] = []
  let at = start + opening.length
  for (;;) {
    const lineEnd = text.indexOf('\n', at)
    if (lineEnd === -1) return undefined
    const written = text.slice(at, lineEnd)
    const line = dash ? written.replace(/^\t+/, '') : written
    at = lineEnd + 1
    if (line === mark) break
    if (endsEarly(line, mark)) return undefined
    lines.push(line)
  }
  CLOSING.lastIndex = at - 1
  if (!CLOSING.test(text) || (host.platform === 'darwin' && !isPlainToOldBash(lines))) return undefined
  return { value: lines.join('\n').replace(/\n+$/, ''), end: CLOSING.lastIndex }
}

/**
 * The Bash of macOS (3.2) does not know the document while it looks for the parenthesis that closes the substitution. It
 * could take one in the text for it, and run what stands behind.
 */
function isPlainToOldBash(lines: readonly string[]): boolean {
  let open = 0
  for (const line of lines) {
    // Behind a "#" it overlooks parentheses.
    if (/['"`\\$]/.test(line) || /#.*[()]|[()].*#/.test(line)) return false
    for (const [parenthesis] of line.matchAll(/[()]/g)) {
      open += parenthesis === '(' ? 1 : -1
      if (open < 0) return false
    }
  }
  return open === 0
}
