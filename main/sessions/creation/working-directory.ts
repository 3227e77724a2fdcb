import { statSync } from 'node:fs'

/** The reason is a sentence for the user. */
export type PathCheck = { valid: true } | { valid: false; reason: string }

const invalid = (reason: string): PathCheck => ({ valid: false, reason })

/** Whether a path is absolute on this platform. Pages on another machine may send paths of theirs. */
export function validatePathFormat(path: string, platform: NodeJS.Platform = process.platform): PathCheck {
  const trimmed = path.trim()
  const isNetworkPath = trimmed.startsWith('\\\\')
  if (!trimmed) return invalid('Path is required.')
  if (platform === 'win32') {
    if (trimmed.startsWith('/'))
      return invalid('Unix path is not valid on this server. Use a Windows path (e.g., C:\\...).')
    if (isNetworkPath || /^[A-Za-z]:[\\/]/.test(trimmed)) return { valid: true }
    return invalid('Path must be an absolute Windows path (e.g., C:\\... or \\\\server\\share\\...).')
  }
  if (/^[A-Za-z]:(?:[\\/]|$)/.test(trimmed)) {
    return invalid('Windows drive path is not valid on this server. Use a server-side path.')
  }
  if (isNetworkPath) return invalid('UNC path is not valid on this server. Use a server-side path.')
  return trimmed.startsWith('/') ? { valid: true } : invalid('Path must be absolute (start with /).')
}

export function isValidWorkingDirectory(path: string): PathCheck {
  const format = validatePathFormat(path)
  if (!format.valid) return format
  try {
    return statSync(path).isDirectory() ? { valid: true } : invalid(`Not a directory: ${path}`)
  } catch {
    return invalid(`Directory not found: ${path}`)
  }
}
