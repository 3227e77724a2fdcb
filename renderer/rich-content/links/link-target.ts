import { FILE_NAME_ENDING, FILE_PATH_TARGET_REGEX } from './file-extensions'

export type LinkTarget = { kind: 'file'; path: string } | { kind: 'url'; url: string }

/** Whether a whole link target is the path of a file. */
export function isFilePathTarget(target: string): boolean {
  const trimmed = target.trim()
  return !/^(?:https?:\/\/|mailto:|ftp:\/\/|data:)/i.test(trimmed) && FILE_PATH_TARGET_REGEX.test(trimmed)
}

/** The path of an address like "file:///C:/…" has a slash too many. */
export const normalizeFileUrlPath = (path: string) => (/^\/[a-z]:\//i.test(path) ? path.slice(1) : path)

export function resolveFileUrlPath(target: string): string | null {
  if (!/^file:/i.test(target)) return null
  try {
    const { protocol, host, pathname } = new URL(target)
    if (protocol !== 'file:' || (!host && !pathname)) return null
    const path = decodeURIComponent(pathname)
    return normalizeFileUrlPath(host ? `//${decodeURIComponent(host)}${path}` : path)
  } catch {
    return null
  }
}

/** Whether a clicked link opens a file or a web address. */
export function resolveMarkdownLinkTarget(target: string): LinkTarget {
  const trimmed = target.trim()
  const path = resolveFileUrlPath(trimmed) ?? (isFilePathTarget(trimmed) ? trimmed : writtenPath(trimmed))
  return path === null ? { kind: 'url', url: trimmed } : { kind: 'file', path }
}

/** A path in any script or with a drive letter. Markdown hands it on percent-encoded. */
function writtenPath(target: string): string | null {
  // One letter is a drive, more are a scheme. Two slashes lead to another machine.
  if (/^(?:[a-z][a-z\d+.-]+:|\/\/|[#?])/i.test(target)) return null
  try {
    const path = decodeURIComponent(target)
    return FILE_NAME_ENDING.test(path) ? path : null
  } catch {
    return null
  }
}

const PROGRAM_ENDING =
  /\.(?:exe|msi|msix|bat|cmd|com|scr|pif|cpl|ps1|vbs|vbe|js|jse|wsf|wsh|hta|lnk|url|reg|jar|app|command|tool|workflow|action|scpt|applescript|terminal|pkg|dmg|sh|bash|zsh|fish|run|desktop|appimage|deb|rpm|py|pyw|rb|pl)[\s.]*$/i

/** Whether the system would run the file instead of showing it. Such a file is shown in its folder. */
export const isProgramFile = (path: string) => PROGRAM_ENDING.test(path)
