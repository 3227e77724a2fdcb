/*
 * Checks which disk errors get words for the user and which keep the system's message.
 */
import { expect, it } from 'vitest'
import { errorText } from './error-text'

it.each([
  ['ENOSPC', '/笔记/a.md', '磁盘空间不足'],
  ['EROFS', '/笔记/.korvane-1f.tmp', '“/笔记”是只读的'],
  ['EACCES', 'C:\\笔记\\a.md', '没有权限使用“C:\\笔记\\a.md”'],
  // Of a process or a port.
  ['EACCES', undefined, 'as the system says it'],
  ['EBUSY', '/a', 'as the system says it'],
])('says what a disk refuses: %s %s', (code, path, text) => {
  // The EROFS row expects only the folder, without the unfinished file's name.
  expect(errorText(Object.assign(new Error('as the system says it'), { code, path }))).toContain(text)
})
