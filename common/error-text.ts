export const FULL_DISK = '磁盘空间不足，内容没有保存。请清理磁盘后重试。'

const FULL_DISK_CODES = ['SQLITE_FULL', 'ENOSPC', 'EDQUOT']
/** Of a file that is still being written the user knows only the folder. */
const UNFINISHED_FILE = /[\\/]\.[^\\/]+\.tmp(\.part)?$/

/** A disk can refuse any file, and the system's words for it tell a user nothing. */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const { message, code, path }: { message: string; code?: unknown; path?: unknown } = error
  if (FULL_DISK_CODES.includes(String(code))) return FULL_DISK
  const place = typeof path === 'string' ? path.replace(UNFINISHED_FILE, '') : ''
  if (place && code === 'EROFS') return `“${place}”是只读的，内容没有保存。请换一个能写入的文件夹。`
  if (place && (code === 'EACCES' || code === 'EPERM')) return `没有权限使用“${place}”。请检查它的所有者和权限。`
  return message
}
