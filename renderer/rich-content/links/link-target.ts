import { FILE_PATH_TARGET_REGEX } from './file-extensions'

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

/** A file or a folder, in any script or with a drive letter. Markdown hands it on percent-encoded. */
function writtenPath(target: string): string | null {
  // One letter is a drive, more are a scheme. Two slashes lead to another machine.
  if (/^(?:[a-z][a-z\d+.-]+:|www\.|[#?]|$)/i.test(target)) return null
  try {
    const path = decodeURIComponent(target)
    return /^[/\\]{2}/.test(path) ? null : path
  } catch {
    return null
  }
}
