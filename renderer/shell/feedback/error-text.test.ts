/*
 * Checks which text a failure shows to the user, for error objects, cloud replies, plain texts and
 * nothing at all.
 */
import { expect, it } from 'vitest'
import { failureText, safeWorkspaceBridgeErrorMessage } from './error-text'

it.each([
  [new Error(' 磁盘已满 '), '磁盘已满'],
  [{ code: 'refused', msg: '名称已被使用' }, '名称已被使用'],
  [{ code: 'refused', msg: '' }, '保存失败'],
  ['连接已断开', '连接已断开'],
  [undefined, '保存失败'],
])('tells people what %j says', (failure, text) => {
  expect(failureText(failure, '保存失败')).toBe(text)
})

it('keeps the inside of the program out of notices', () => {
  const shown = (message: string) => safeWorkspaceBridgeErrorMessage(new Error(message), '稍后重试', '发布失败')
  // The first two contain internal words, matched in any case. The empty message takes the last
  // fallback, and the fourth passes as it is.
  expect(['No IPC handler', 'Runtime stopped', '', '模板已存在'].map(shown)).toEqual([
    '稍后重试',
    '稍后重试',
    '发布失败',
    '模板已存在',
  ])
})
