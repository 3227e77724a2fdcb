export const normalizePath = (path: string): string => path.replaceAll('\\', '/')

export function pathStartsWith(filePath: string, folderPath: string): boolean {
  const [file, folder] = [normalizePath(filePath), normalizePath(folderPath)]
  return file === folder || file.startsWith(`${folder}/`)
}

/** The path from a folder on; unchanged when it is not inside. */
export function stripPathPrefix(filePath: string, folderPath: string): string {
  const inside = `${normalizePath(folderPath)}/`
  return normalizePath(filePath).startsWith(inside) ? normalizePath(filePath).slice(inside.length) : filePath
}

/** The path as somebody who works in the session knows it: from its folder on, else from that of the workspace. */
export function stripSessionFolderPath(filePath: string, sessionFolderPath?: string): string {
  if (!sessionFolderPath) return filePath
  if (pathStartsWith(filePath, sessionFolderPath)) return stripPathPrefix(filePath, sessionFolderPath)
  return stripPathPrefix(filePath, normalizePath(sessionFolderPath).replace(/\/sessions\/[^/]+$/, ''))
}

export const getFileName = (path: string): string => normalizePath(path).split('/').at(-1) ?? path
