/** A full disk in words that tell the user what to do. Every other failure stays as it is. */
export function explainFullDisk(error: unknown): unknown {
  const code = error instanceof Error && 'code' in error ? String(error.code) : ''
  if (!['SQLITE_FULL', 'ENOSPC', 'EDQUOT'].includes(code)) return error
  return new Error('磁盘空间不足，内容没有保存。请清理磁盘后重试。', { cause: error })
}
