import { ignoresCase } from '../../shell/host'

/** Equal for two spellings of one folder. */
export function getTrustedDirectoryKey(path: string): string {
  const key = path.trim().replaceAll('\\', '/').replace(/\/+$/, '')
  return ignoresCase || /^[a-z]:/i.test(key) ? key.toLowerCase() : key
}

/** Any other text would name a folder below the one from which the program happened to be started. */
export const isFullPath = (path: string): boolean =>
  /^([/\\]|[a-z]:[/\\]|(~|\$HOME|\$\{HOME\})([/\\]|$))/i.test(path.trim()) && !path.includes('\0')
