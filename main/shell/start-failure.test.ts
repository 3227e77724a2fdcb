/*
 * Feeds `startFailureText` one error of each kind and looks for the decisive part of the message,
 * not the whole text.
 */
import { expect, it } from 'vitest'
import { NewerSchemaError } from '../store/newer-schema-error'
import { startFailureText } from './start-failure'

/**
 * Imitates a system or SQLite error. Without a path, as in the SQLite rows, the message names the
 * user data folder, here `/data`; with one, also on a nested cause, it names that path.
 */
const failure = (message: string, code: string, path?: string) => Object.assign(new Error(message), { code, path })

it.each([
  ['a folder of root', failure('mkdir', 'EACCES', '/home/a/Korvane'), '没有权限使用“/home/a/Korvane”'],
  [
    'one that was named more clearly',
    new Error('Failed', { cause: failure('mkdir', 'EROFS', '/home/a/Korvane') }),
    '没有权限使用“/home/a/Korvane”',
  ],
  ['a database of root', failure('readonly database', 'SQLITE_READONLY'), '没有权限使用“/data”'],
  ['a database in a folder of root', failure('unable to open database file', 'SQLITE_CANTOPEN'), '没有权限使用“/data”'],
  ['a full disk', failure('write', 'ENOSPC', '/data/x'), '磁盘空间不足'],
  ['data of a newer version', new NewerSchemaError(99, 16), '请安装最新版本的 Korvane'],
  ['anything else', new Error('no tray'), 'no tray'],
  ['nothing', new Error(''), '应用无法完成启动初始化。'],
])('says what keeps the program from starting: %s', (_, error, text) => {
  expect(startFailureText(error, '/data')).toContain(text)
})
