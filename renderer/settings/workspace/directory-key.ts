/** Equal for two spellings of one folder. */
export const getTrustedDirectoryKey = (path: string): string =>
  path.trim().replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()

/** Any other text would name a folder below the one from which the program happened to be started. */
export const isFullPath = (path: string): boolean =>
  /^([/\\]|[a-z]:[/\\]|(~|\$HOME|\$\{HOME\})([/\\]|$))/i.test(path.trim()) && !path.includes('\0')
