export const FULL_DISK = '磁盘空间不足，内容没有保存。请清理磁盘后重试。'

const FULL_DISK_CODES = ['SQLITE_FULL', 'ENOSPC', 'EDQUOT']

/** A full disk can strike any write, and the system's words for it tell a user nothing. */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  return 'code' in error && FULL_DISK_CODES.includes(String(error.code)) ? FULL_DISK : error.message
}
