import type { Redirect } from '../../../platform/commands/shell/parser'
import { isOutputDevice } from '../../../platform/commands/shell/write-targets'
import type { ValidationReason, WriteScope } from './command-validation'
import { checkWordForExpansions } from './word-expansions'
import { isPathWithinDirectory } from './write-paths'

const SAFE_INPUT_REDIRECTS: ReadonlySet<string> = new Set(['<', '<&'])
const OUTPUT_REDIRECTS: ReadonlySet<string> = new Set(['>', '>>', '>|', '>&', '&>', '&>>'])

const EXPLANATIONS: Readonly<Record<string, string>> = {
  '>': 'overwrites file contents',
  '>>': 'appends to file',
  '>&': 'redirects file descriptors',
  '>|': 'forces overwrite (clobber)',
  '<<': 'here-document could inject arbitrary content',
}

export const getRedirectExplanation = (operator: string): string =>
  EXPLANATIONS[operator] ?? `redirect operator "${operator}" modifies file I/O`

export function isRedirectSafe({ op, file }: Redirect): boolean {
  // Bash opens a network connection under these names.
  if (SAFE_INPUT_REDIRECTS.has(op.text)) return !/^\/dev\/(?:tcp|udp)\//.test(file.text)
  if (!OUTPUT_REDIRECTS.has(op.text)) return false
  return isOutputDevice(file.text) || (op.text === '>&' && /^\d+$/.test(file.text))
}

/** The first redirect that could change something outside the folders of the write scope. */
export function findUnsafeRedirect(
  redirects: readonly Redirect[],
  writeScope: WriteScope | undefined,
): ValidationReason | undefined {
  const writesIntoScope = redirects.some(redirect => isWithinScope(redirect, writeScope))
  for (const redirect of redirects) {
    const { op, file, isLiteral } = redirect
    if (isRedirectSafe(redirect)) {
      const reason = checkWordForExpansions(file)
      if (reason) return reason
      continue
    }
    if (isWithinScope(redirect, writeScope)) continue
    // The text for a new file of the session. Without expansions it can't do anything else.
    if (writesIntoScope && redirect.hereDocumentExpands === false) continue
    return {
      type: 'redirect',
      op: op.text,
      explanation: getRedirectExplanation(op.text),
      ...(isLiteral && OUTPUT_REDIRECTS.has(op.text) && { target: file.text }),
    }
  }
  return undefined
}

/** A relative target depends on where the command runs, and ".." behind a link leads elsewhere than it seems. */
function isWithinScope({ op, file, isLiteral }: Redirect, writeScope: WriteScope | undefined): boolean {
  const { text } = file
  if (!writeScope || !isLiteral || op.text === '>&' || !OUTPUT_REDIRECTS.has(op.text)) return false
  if (!/^(?:~?\/|[A-Za-z]:[\\/])/.test(text) || /(?:^|[\\/])\.\.(?:[\\/]|$)/.test(text)) return false
  return writeScope.folders.some(folder => isPathWithinDirectory(text, folder))
}
