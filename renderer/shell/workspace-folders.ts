const WINDOWS_ABSOLUTE_PATH_RE = /^[a-z]:[\\/]/i

export const isAbsoluteWorkspacePath = (path: string) =>
  path.startsWith('/') || path.startsWith('\\\\') || WINDOWS_ABSOLUTE_PATH_RE.test(path)

const withoutEndSeparators = (path: string) => path.replace(/[\\/]+$/, '')

/** Joins with "/" on every system: a Windows root keeps its backslashes, and Windows takes both. */
export const joinPath = (...segments: string[]) =>
  segments
    .map((segment, place) => withoutEndSeparators(place === 0 ? segment.trim() : segment.trim().replace(/^[\\/]+/, '')))
    .filter(Boolean)
    .join('/')

/** Where a partner's folder lies on this machine; empty for a partner without one. */
export function resolveWorkspaceLocalPath(ownerDir: string | null | undefined, rootPath: string | null | undefined) {
  const folder = ownerDir?.trim()
  if (!folder) return ''
  return isAbsoluteWorkspacePath(folder) || !rootPath?.trim()
    ? withoutEndSeparators(folder)
    : joinPath(rootPath, folder)
}

/** The partner's Chrome profile, which holds its logins. */
export function resolveWorkspaceChromeUserDataPath(
  ownerDir: string | null | undefined,
  rootPath: string | null | undefined,
) {
  const folder = resolveWorkspaceLocalPath(ownerDir, rootPath)
  return folder && joinPath(folder, 'chromeUserData')
}
