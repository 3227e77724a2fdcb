/** Equal for two spellings of one folder. */
export const getTrustedDirectoryKey = (path: string): string =>
  path.trim().replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()
